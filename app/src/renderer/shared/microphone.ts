// The microphone, for voice notes, recordings and calls.

export interface Microphone {
  stream: MediaStream;
  /** The current loudness from 0 to 1, as the root mean square of the latest samples. */
  level(): number;
  /** The current loudness of each frequency, from low to high: 128 numbers from 0 to 255. */
  pitches(): Uint8Array;
  /** Passes on the sound as one channel, in blocks of a tenth of a second. Resolves when this has started. */
  capture(heard: (block: Float32Array, samplesPerSecond: number) => void): Promise<void>;
  /** Called when the microphone was unplugged or access was withdrawn. */
  whenGone(hear: () => void): void;
  /** Stops everything and releases the microphone. */
  release(): void;
}

/** Settings of the microphone for speech, in a room where the app may also be playing sound. */
export const forSpeech: MediaTrackConstraints = {
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: true,
};

export const hasMicrophoneAccess = () => Boolean(navigator.mediaDevices?.getUserMedia);

/** Opens the microphone. Throws if there is none or access was denied; `microphoneProblem` tells which. */
export async function openMicrophone(sound: MediaTrackConstraints | true = true): Promise<Microphone> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: sound });
  let meter: ReturnType<typeof makeMeter> | undefined;
  let capturing: AudioContext | undefined;
  let isReleased = false;
  return {
    stream,
    level: () => (meter ??= makeMeter(stream)).level(),
    pitches: () => (meter ??= makeMeter(stream)).pitches(),
    async capture(heard) {
      const context = (capturing = new AudioContext());
      await context.audioWorklet.addModule(new URL('../capture-worklet.js', document.baseURI).href);
      if (isReleased) return;
      const tap = new AudioWorkletNode(context, 'capture');
      tap.port.onmessage = ({ data }: MessageEvent<Float32Array>) =>
        isReleased || heard(data, context.sampleRate);
      context.createMediaStreamSource(stream).connect(tap).connect(context.destination);
      void context.resume();
    },
    whenGone(hear) {
      for (const track of stream.getAudioTracks()) track.addEventListener('ended', hear, { once: true });
    },
    release() {
      isReleased = true;
      for (const track of stream.getTracks()) track.stop();
      meter?.end();
      // a failure is ignored: the context is closed already
      void capturing?.close().catch(() => {});
    },
  };
}

export function microphoneProblem(failure: unknown): 'missing' | 'refused' {
  const { name, message } = Object(failure) as Partial<Error>;
  return /NotFound|Overconstrained|DevicesNotFound/i.test(name || message || '') ? 'missing' : 'refused';
}

function makeMeter(stream: MediaStream) {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 2048 });
  const spectrum = new AnalyserNode(context, { fftSize: 256, smoothingTimeConstant: 0.7 });
  const source = context.createMediaStreamSource(stream);
  source.connect(analyser);
  source.connect(spectrum);
  const samples = new Float32Array(analyser.fftSize);
  const pitches = new Uint8Array(spectrum.frequencyBinCount);
  return {
    level() {
      if (context.state === 'closed') return 0;
      analyser.getFloatTimeDomainData(samples);
      return rootMeanSquare(samples);
    },
    pitches() {
      spectrum.getByteFrequencyData(pitches);
      return pitches;
    },
    end: () => void (context.state !== 'closed' && context.close()),
  };
}

export function rootMeanSquare(samples: Float32Array): number {
  let sum = 0;
  for (const sample of samples) sum += sample * sample;
  return samples.length ? Math.sqrt(sum / samples.length) : 0;
}

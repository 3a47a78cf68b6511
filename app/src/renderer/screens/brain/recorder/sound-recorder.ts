// Records the microphone in pieces of one second. A recording can be paused. Keeps the display on until it ends.
import { forSpeech, openMicrophone, type Microphone } from '../../../shared/microphone.ts';

const TYPES = ['audio/webm', 'audio/mp4', 'audio/mpeg', 'audio/ogg;codecs=opus'];
export const PIECE_MS = 1000;

export interface Sound {
  /** A piece is added each second during the recording, and a last one shortly after its end. */
  pieces: Blob[];
  type: string;
}

interface Listeners {
  onState(): void;
  /** Called when a piece was added to `sound`. */
  onPiece(sound: Sound): void;
  /** Called when the recording has ended, by `stop` or because the microphone was lost. Not called after `discard`. */
  onEnd(): void;
}

export const canRecord = () => typeof MediaRecorder === 'function' && !!navigator.mediaDevices?.getUserMedia;

export function soundRecorder({ onState, onPiece, onEnd }: Listeners) {
  let recorder: MediaRecorder | undefined;
  let microphone: Microphone | undefined;
  let awake: Promise<WakeLockSentinel | undefined> | undefined;
  let begunAt = 0;
  let pausedMs = 0;
  let pausedAt = 0;

  function release() {
    microphone?.release();
    void awake?.then((lock) => lock?.release());
    microphone = awake = undefined;
  }

  const elapsed = () => (begunAt ? Math.max(0, (pausedAt || performance.now()) - begunAt - pausedMs) : 0);

  return {
    state: () => recorder?.state ?? 'inactive',
    elapsed,
    level: () => microphone?.level() ?? 0,
    /** Throws if no microphone may be used. Returns nothing if `isWanted()` is false once the microphone is open. */
    async start(isWanted: () => boolean): Promise<Sound | undefined> {
      const opened = await openMicrophone({ ...forSpeech, channelCount: 1 });
      if (!isWanted()) return void opened.release();
      microphone = opened;
      const mimeType = TYPES.find((type) => MediaRecorder.isTypeSupported(type));
      const own = (recorder = new MediaRecorder(opened.stream, { mimeType, audioBitsPerSecond: 64_000 }));
      const sound: Sound = { pieces: [], type: mimeType ?? 'audio/webm' };
      own.ondataavailable = ({ data }) => {
        if (!data.size) return;
        sound.pieces.push(data);
        onPiece(sound);
      };
      own.onstop = () => {
        pausedAt ||= performance.now(); // stops the clock of the recording
        release();
        onState();
        onEnd();
      };
      // refused while the page is hidden; the recording goes on, but the screen may then turn off
      awake = navigator.wakeLock?.request('screen').catch(() => undefined);
      begunAt = performance.now();
      pausedMs = pausedAt = 0;
      own.start(PIECE_MS);
      onState();
      return sound;
    },
    pause() {
      recorder?.pause();
      pausedAt = performance.now();
      onState();
    },
    resume() {
      recorder?.resume();
      pausedMs += performance.now() - pausedAt;
      pausedAt = 0;
      onState();
    },
    stop: () => recorder?.stop(),
    /** Stops without calling `onEnd`; the last piece still arrives. */
    discard() {
      if (!recorder || recorder.state === 'inactive') return;
      recorder.onstop = null;
      recorder.stop();
      release();
      pausedAt ||= performance.now();
      onState();
    },
  };
}

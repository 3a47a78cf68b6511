// Records the microphone in pieces of a second, with pauses. The screen stays awake meanwhile.
import { forSpeech, openMicrophone, type Microphone } from '../../../shared/microphone.ts';

const TYPES = ['audio/webm', 'audio/mp4', 'audio/mpeg', 'audio/ogg;codecs=opus'];
export const PIECE_MS = 1000;

export interface Sound {
  /** It grows while the recording runs, and for a moment after its stop. */
  pieces: Blob[];
  type: string;
}

interface Listeners {
  onState(): void;
  /** The newest of its pieces has come. */
  onPiece(sound: Sound): void;
  /** However it came to its end: by `stop`, or because the microphone is gone. Not after `discard`. */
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
    /** Fails when there is no microphone, or it is refused. Ends at once when `isWanted` no longer holds by then. */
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
        pausedAt ||= performance.now(); // the clock stands
        release();
        onState();
        onEnd();
      };
      // refused where the system can't, or in a profile from before this was asked for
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
    /** The last piece still arrives, but nobody is told of the end. */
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

// Plays a complete speech recording.
import type { SpokenAudio } from '../../shared/records/screen.ts';

export interface Spoken {
  /** Resolves when the speech has ended or was stopped. */
  ended: Promise<void>;
  pause(): void;
  resume(): void;
  stop(): void;
}

export function playSpeech({ bytes, type }: SpokenAudio): Spoken {
  const address = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }));
  const sound = new Audio(address);
  let settle = () => {};
  const ended = new Promise<void>((resolve) => (settle = resolve));
  function stop() {
    sound.onended = sound.onerror = null;
    sound.pause();
    URL.revokeObjectURL(address);
    settle();
  }
  sound.onended = sound.onerror = stop;
  const resume = () => void sound.play().catch(stop);
  resume();
  return { ended, pause: () => sound.pause(), resume, stop };
}

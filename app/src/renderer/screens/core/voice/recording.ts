// Records what the owner says until they fall silent. Used where no live conversation is possible.
import type { Microphone } from '../../../shared/microphone.ts';
import type { ScreenContext } from '../../host/index.ts';

const MEASURE_MS = 80;
const VOICE = 0.035;
const SILENCE_ENDS_MS = 1200;
const NOTHING_ENDS_MS = 8000;
const LONGEST_MS = 60_000;
const FEWEST_BYTES = 2000;

interface Events {
  level(level: number): void;
  hearing(): void;
}

export function recordUtterance(ctx: ScreenContext, microphone: Microphone, events: Events) {
  const recorder = new MediaRecorder(microphone.stream);
  const pieces: Blob[] = [];
  const began = Date.now();
  let lastVoice = 0;

  function measure() {
    const level = microphone.level();
    events.level(level);
    const now = Date.now();
    if (level > VOICE) {
      if (!lastVoice) events.hearing();
      lastVoice = now;
    }
    const isOver = lastVoice ? now - lastVoice > SILENCE_ENDS_MS : now - began > NOTHING_ENDS_MS;
    if (isOver || now - began > LONGEST_MS) stop();
  }

  const stop = () => recorder.state !== 'inactive' && recorder.stop();
  const stopMeasuring = ctx.every(MEASURE_MS, measure, { whileHidden: true });
  recorder.ondataavailable = ({ data }) => data.size && pieces.push(data);
  /** The recorded sound; undefined if nobody spoke. */
  const sound = new Promise<Blob | undefined>((resolve) => {
    recorder.onstop = () => {
      stopMeasuring();
      microphone.release();
      const whole = new Blob(pieces, { type: recorder.mimeType || 'audio/webm' });
      resolve(lastVoice && whole.size >= FEWEST_BYTES ? whole : undefined);
    };
  });
  recorder.start(250);
  return { sound, stop };
}

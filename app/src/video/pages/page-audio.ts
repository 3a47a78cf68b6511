/** Reads which sounds a page's video should have. The numbers are checked, since they go into a filter graph. */
import { asFields, asList, textOrJson } from '../../foundation/outside-values.ts';
import { clamp, num } from '../plan/values.ts';

/** A sound of a page. Times are in seconds of the scene, `media_start` in seconds of the file. */
export interface PageAudio {
  src: string;
  start: number;
  media_start: number;
  /** The length in seconds; 0 means up to the file's end. */
  duration: number;
  volume: number;
}

const MOST_SOUNDS = 200;
const LOUDEST = 4;

export function readPageAudio(answer: unknown): PageAudio[] {
  const notNegative = (value: unknown) => Math.max(0, num(value, 0));
  return asList(answer)
    .slice(0, MOST_SOUNDS)
    .map(asFields)
    .map(({ src, start, media_start, duration, volume }) => ({
      src: textOrJson(src),
      start: notNegative(start),
      media_start: notNegative(media_start),
      duration: notNegative(duration),
      volume: clamp(num(volume, 1), 0, LOUDEST),
    }));
}

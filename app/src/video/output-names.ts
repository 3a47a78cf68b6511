import { numberedName } from '../foundation/numbered-name.ts';

/** Possible file names for a video, the preferred one first. The list never ends. */
export function outputNames(base: string, aspect: string, isOneOfSeveral: boolean): Iterable<string> {
  const stem = isOneOfSeveral ? `${base} ${aspect.replace(':', 'x')}` : base;
  return {
    *[Symbol.iterator]() {
      for (let count = 1; ; count++) yield numberedName(`${stem}.mp4`, count);
    },
  };
}

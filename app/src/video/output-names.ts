/** Possible file names for a video, the preferred one first. The list never ends. */
export function outputNames(base: string, aspect: string, isOneOfSeveral: boolean): Iterable<string> {
  const stem = isOneOfSeveral ? `${base} ${aspect.replace(':', 'x')}` : base;
  return {
    *[Symbol.iterator]() {
      yield `${stem}.mp4`;
      for (let count = 2; ; count++) yield `${stem} (${count}).mp4`;
    },
  };
}

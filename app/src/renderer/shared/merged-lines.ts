// Two people have changed one text since both had it.

interface Change {
  /** The lines of the text before that it replaces. */
  from: number;
  to: number;
  lines: string[];
}

/** One change from the first line that differs to the last: a text with two is never taken for more than it is. */
function changeIn(before: string[], after: string[]): Change {
  const most = Math.min(before.length, after.length);
  let from = 0;
  while (from < most && before[from] === after[from]) from++;
  let same = 0;
  while (same < most - from && before.at(-1 - same) === after.at(-1 - same)) same++;
  return { from, to: before.length - same, lines: after.slice(from, after.length - same) };
}

/** Both changes in one text; nothing where they touch. */
export function mergedLines(base: string, mine: string, theirs: string): string | undefined {
  if (mine === theirs || theirs === base) return mine;
  if (mine === base) return theirs;
  const lines = base.split('\n');
  const own = changeIn(lines, mine.split('\n'));
  const other = changeIn(lines, theirs.split('\n'));
  const [first, last] = own.from <= other.from ? [own, other] : [other, own];
  // a line between them stays as it was, so that neither has built on the other's
  if (first.to >= last.from) return undefined;
  return [
    ...lines.slice(0, first.from),
    ...first.lines,
    ...lines.slice(first.to, last.from),
    ...last.lines,
    ...lines.slice(last.to),
  ].join('\n');
}

/** The lines of `text` that `base` lacks, to be shown. */
export const changedLines = (base: string, text: string): string =>
  changeIn(base.split('\n'), text.split('\n')).lines.join('\n');

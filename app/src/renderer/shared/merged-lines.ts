// Merges the changes that two people have made to the same text.
import { commonEnds } from '../../shared/line-diff.ts';

interface Change {
  /** The range of lines in the old text that is replaced. */
  from: number;
  to: number;
  lines: string[];
}

/** The difference as a single change, which reaches from the first to the last line that differs. */
function changeIn(before: string[], after: string[]): Change {
  const { head, tail } = commonEnds(before, after);
  return { from: head, to: before.length - tail, lines: after.slice(head, after.length - tail) };
}

/** The text with both changes; undefined if the changes overlap or touch. */
export function mergedLines(base: string, mine: string, theirs: string): string | undefined {
  if (mine === theirs || theirs === base) return mine;
  if (mine === base) return theirs;
  const lines = base.split('\n');
  const own = changeIn(lines, mine.split('\n'));
  const other = changeIn(lines, theirs.split('\n'));
  const [first, last] = own.from <= other.from ? [own, other] : [other, own];
  // requires an unchanged line between the two changes, so that neither change depends on the other's text
  if (first.to >= last.from) return undefined;
  return [
    ...lines.slice(0, first.from),
    ...first.lines,
    ...lines.slice(first.to, last.from),
    ...last.lines,
    ...lines.slice(last.to),
  ].join('\n');
}

/** The lines of `text` from the first to the last one that differs from `base`. */
export const changedLines = (base: string, text: string): string =>
  changeIn(base.split('\n'), text.split('\n')).lines.join('\n');

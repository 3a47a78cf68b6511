// What a line-by-line difference between two texts consists of.

export interface LineDiff {
  added: number;
  removed: number;
  /** In the order of the text. */
  hunks: DiffHunk[];
}

/** Changed lines that are close together, with the unchanged lines around them. */
export interface DiffHunk {
  /** Where `lines` begin in the old text, as a line number from 1; 0 if all of them were added. */
  old_start: number;
  new_start: number;
  lines: DiffLine[];
}

export interface DiffLine {
  /** Whether the line is unchanged, added or removed. */
  t: ' ' | '+' | '-';
  /** The line without its line end. */
  text: string;
  /** The line's number in the old text, counted from 1. Missing for an added line. */
  o?: number;
  /** The line's number in the new text. Missing for a removed line. */
  n?: number;
}

/** The number of equal lines at the start (`head`) and at the end (`tail`). The two parts never overlap. */
export function commonEnds(a: readonly string[], b: readonly string[]) {
  const shorter = Math.min(a.length, b.length);
  let head = 0;
  while (head < shorter && a[head] === b[head]) head++;
  let tail = 0;
  while (tail < shorter - head && a[a.length - 1 - tail] === b[b.length - 1 - tail]) tail++;
  return { head, tail };
}

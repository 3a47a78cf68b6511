// The types of a line-by-line difference between two texts.

export interface LineDiff {
  added: number;
  removed: number;
  /** In the order of the text. */
  hunks: DiffHunk[];
}

/** Changed lines that are close together, with the unchanged lines around them. */
export interface DiffHunk {
  /** The old text's number for the first of `lines` that it has; 0 if all of `lines` were added. */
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

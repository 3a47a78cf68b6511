// The type of a line-by-line difference of two texts.

export interface LineDiff {
  added: number;
  removed: number;
  /** In the order of the text. */
  hunks: DiffHunk[];
}

/** Changed lines that lie close together, with the unchanged ones around them. */
export interface DiffHunk {
  /** The number of its first line in the old text; 0 if all lines are new. */
  old_start: number;
  new_start: number;
  lines: DiffLine[];
}

export interface DiffLine {
  /** Unchanged, added or removed. */
  t: ' ' | '+' | '-';
  /** Without its line end. */
  text: string;
  /** Its number in the old text, counted from 1; an added line has none. */
  o?: number;
  /** Its number in the new text; a removed line has none. */
  n?: number;
}

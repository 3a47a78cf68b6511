// The difference of two texts, line by line: what an edit would change, or has changed.

export interface LineDiff {
  added: number;
  removed: number;
  /** In text order. */
  hunks: DiffHunk[];
}

/** Changed lines that lie close together, with the unchanged ones around them. */
export interface DiffHunk {
  /** The old number of its first line that has one, else 0. */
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

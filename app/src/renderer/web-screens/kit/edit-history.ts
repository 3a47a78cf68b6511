// Undo and redo for an editor whose work is one value that is never changed in place.

export interface EditHistory<Work> {
  /** Earlier values, the oldest first. */
  past: Work[];
  present: Work;
  /** Undone values, the latest undone first. */
  future: Work[];
}

const MOST_STEPS = 80;

export const startHistory = <Work>(present: Work): EditHistory<Work> => ({ past: [], present, future: [] });

/** Adds an edit. `continues` joins it with the last one into one undo step, as for letters in one field. */
export function addEdit<Work>(
  { past, present }: EditHistory<Work>,
  next: Work,
  continues = false,
): EditHistory<Work> {
  const before = continues && past.length ? past : [...past, present].slice(-MOST_STEPS);
  return { past: before, present: next, future: [] };
}

export function undoEdit<Work>(history: EditHistory<Work>): EditHistory<Work> {
  const { past, present, future } = history;
  if (!past.length) return history;
  return { past: past.slice(0, -1), present: past.at(-1)!, future: [present, ...future] };
}

export function redoEdit<Work>(history: EditHistory<Work>): EditHistory<Work> {
  const { past, present, future } = history;
  if (!future.length) return history;
  return { past: [...past, present], present: future[0]!, future: future.slice(1) };
}

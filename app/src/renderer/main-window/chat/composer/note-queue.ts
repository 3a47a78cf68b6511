// What becomes of words that the run can't take now. Without a queue they stay where they were written.
import type { DraftPlace } from './draft-keeper.ts';

interface NoteQueue {
  /** Whether it keeps the note for later, for the agent of that business. */
  takes(writtenIn: DraftPlace, note: string, business: string): boolean;
  /** Whether something written earlier still waits for its turn there. */
  isAhead(place: DraftPlace): boolean;
}

export const noteQueue: NoteQueue = { takes: () => false, isAhead: () => false };

// Offers the queue (`queue/`) a message that the running agent can't take now. The queue fills in these functions when
// it starts. If it doesn't take the message, the text stays where it was written.
import type { DraftPlace } from './draft-keeper.ts';

interface NoteQueue {
  /** Offers the message `note` to the queue. True if the queue took it, to send it later to this business's agent. */
  takes(writtenIn: DraftPlace, note: string, business: string): boolean;
  /** Whether an earlier message is still queued in the conversation. */
  isAhead(place: DraftPlace): boolean;
}

export const noteQueue: NoteQueue = { takes: () => false, isAhead: () => false };

/**
 * The versions of files that agents know: those that they have last read or written. So an agent that writes a whole file
 * anew doesn't wipe out what somebody has saved there since.
 */
import type { OutboxAction } from '../outbox-action.ts';

const MOST_KNOWN = 2000;

/** Maps a conversation and a file to the digest of the known version. The longest unused come first. */
const known = new Map<string, string>();

const keyOf = ({ agent_id, conversation_id, run_id }: OutboxAction, place: string) =>
  [agent_id, conversation_id || run_id, place].join('\0');

/** `place` is the file's real path. Undefined if the agent hasn't read the file in this conversation. */
export const knownVersion = (action: OutboxAction, place: string) => known.get(keyOf(action, place));

export function noteKnown(action: OutboxAction, place: string, digest: string) {
  const key = keyOf(action, place);
  known.delete(key);
  known.set(key, digest);
  const [oldest = ''] = known.keys();
  if (known.size > MOST_KNOWN) known.delete(oldest);
}

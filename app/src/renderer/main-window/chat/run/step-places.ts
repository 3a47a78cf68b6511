// Finds the reply that a run led to, and where above that reply its steps are shown.
import type { ActivityLogRun, ChatMessage } from '../../../../shared/records/chat.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import type { StepGroup } from './step-groups.ts';

/**
 * Finds the reply of a run in `messages`, which are all messages read so far: the last message that the run wrote, else
 * the first one that an agent wrote after the run's start. Undefined if the reply hasn't been read yet.
 */
export function answersOfRuns(
  messages: readonly ChatMessage[],
): (run: ActivityLogRun) => ChatMessage | undefined {
  const oldest = serverMs(messages[0]?.created_at);
  const replies = messages
    .filter(({ id, role }) => id !== undefined && role !== 'user')
    .map((message) => ({ message, at: serverMs(message.created_at) }))
    .sort((one, other) => one.at - other.at);
  const lastOfRun = new Map(replies.map(({ message }) => [message.run_id, message]));
  return (run) => {
    const [began, ended] = [serverMs(run.created_at), serverMs(run.finished_at)];
    if (!began || (ended && ended < oldest)) return undefined;
    const id = run.run_id || run.id;
    return (id && lastOfRun.get(id)) || replies.find(({ at }) => at >= began)?.message;
  };
}

/** Whether a message can be the reply to these steps: stored, not the owner's, and not from an earlier run. */
export function canAnswer(
  { id, role, run_id, created_at }: ChatMessage,
  { runId, startedAt }: StepGroup,
): boolean {
  const writtenAt = serverMs(created_at);
  const isOlder = Boolean(run_id && writtenAt) && run_id !== runId && writtenAt < startedAt;
  return id !== undefined && role !== 'user' && !isOlder;
}

export interface RowAbove {
  /**
   * `interim`: a streamed text that isn't stored. `joined`: written by the owner while the agent worked. `note`:
   * written by the agent before its answer.
   */
  kind: 'interim' | 'joined' | 'note' | 'question' | 'message';
  at: number;
}

/**
 * Finds the row above which a group of steps belongs; undefined if the group belongs right above its answer. `above`
 * lists the rows above that answer, nearest first.
 * Messages that the owner wrote during the work stay between the steps. A stopped run has no answer of its own, so its
 * steps stay above what was asked later.
 */
export function rowAfterGroup<Row extends RowAbove>(
  above: Iterable<Row>,
  { startedAt, ms }: Pick<StepGroup, 'startedAt' | 'ms'>,
): Row | undefined {
  const endedAt = startedAt ? startedAt + ms : Infinity;
  let found: Row | undefined;
  let touchesAnswer = true;
  for (const row of above) {
    const isAskedLater = row.kind === 'question' && row.at > endedAt;
    if (row.kind === 'message' || (row.kind === 'question' && !isAskedLater)) break;
    touchesAnswer = isAskedLater || (touchesAnswer && row.kind === 'interim');
    if (touchesAnswer || (row.kind === 'joined' && row.at > startedAt)) found = row;
  }
  return found;
}

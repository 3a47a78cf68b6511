// Which answer a run led to, and where above that answer its steps stand.
import type { ActivityLogRun, ChatMessage } from '../../../../shared/records/chat.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import type { StepGroup } from './step-groups.ts';

/**
 * Takes the messages on screen, and gives for a run the last reply that it wrote, else the first one written at or after
 * its start. A run that was over before the oldest of them has none: its answer is on an earlier page.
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

/** Whether the last message of a settle is what these steps led to. A run that wrote none leaves an older one there. */
export function canAnswer(
  { id, role, run_id, created_at }: ChatMessage,
  { runId, startedAt }: StepGroup,
): boolean {
  const writtenAt = serverMs(created_at);
  const isOlder = Boolean(run_id && writtenAt) && run_id !== runId && writtenAt < startedAt;
  return id !== undefined && role !== 'user' && !isOlder;
}

export interface RowAbove {
  /** `interim`: streamed and not stored. `joined`: the owner wrote it while the agent worked. `note`: no answer yet. */
  kind: 'interim' | 'joined' | 'note' | 'question' | 'message';
  at: number;
}

/**
 * The row that a group stands before, of those above its answer (nearest first); none when it is the answer itself.
 * What the owner wrote during the work stays between the steps before it and the steps after it. A run that was stopped
 * has led to no answer of its own, and its steps stay above what was asked later.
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

// Work that waits for the owner, read from the platform's records of an agent.
import { serverMs } from '../../shared/platform-time.ts';
import { clip, str } from '../page/text.ts';
import { fieldsOf, type Fields } from './records.ts';
import { S } from './store.ts';

export interface WaitItem {
  kind: 'ask' | 'credits' | 'stop';
  key: string;
  taskId: string;
  /** Id of the work's conversation; empty if there is none. */
  convId: string;
  at: number;
  words: string;
}

/**
 * A key that all items about the same work share: the item for its task, the item for its run, and the item for a
 * question that this page lists before the platform does.
 */
export const matterOf = ({ kind, key, convId }: WaitItem) => (convId ? `${kind} ${convId}` : key);

/** How long stopped work is shown, in milliseconds. */
const WAIT_STOP_MS = 3 * 24 * 3600_000;

/** Matches titles of tasks that the owner requested. Other stopped tasks, such as reviews, aren't shown. */
const ownRequest = /^\s*chat run\s*:/i;
const marker = /^\s*(chat run|continue)\s*:\s*/i;
const stops = ['error', 'blocked', 'stale_execution'];

/** An agent's work that waits for the owner, newest first and without duplicates. */
export function waitItems(agentId: string): WaitItem[] {
  const ops = S.ops.get(agentId);
  if (!ops) return [];
  const items = [
    ...ops.tasks.flatMap(ofTask),
    ...ops.delegations.flatMap(ofDelegation),
    ...ops.runs
      .filter(({ status }) => status === 'awaiting_user_input')
      .map((run): WaitItem => {
        const at = serverMs(run.updated_at || run.created_at);
        return { kind: 'ask', key: `r:${run.id}`, taskId: '', convId: run.conversation_id, at, words: '' };
      }),
  ];
  const known = new Set<string>();
  const once = items.filter((item) => {
    const matter = matterOf(item);
    return !known.has(matter) && known.add(matter);
  });
  return once.sort((one, other) => other.at - one.at);
}

function ofTask(task: Fields): WaitItem[] {
  if (str(task.activity_state) !== 'needs_attention') return [];
  const reason = str(task.attention_reason);
  const title = str(task.title);
  const at = serverMs(task.updated_at as string);
  const item = {
    key: `t:${str(task.id)}`,
    taskId: str(task.id),
    convId: str(fieldsOf(task.metadata).conversation_id),
    at,
    words: clip(title.replace(marker, ''), 160),
  };
  if (reason === 'user_input_required') return [{ ...item, kind: 'ask' }];
  if (reason === 'agent_credits_used_up') return [{ ...item, kind: 'credits', convId: '' }];
  const counts = stops.includes(reason) && ownRequest.test(title) && at > 0 && Date.now() - at < WAIT_STOP_MS;
  return counts ? [{ ...item, kind: 'stop' }] : [];
}

function ofDelegation(row: Fields): WaitItem[] {
  if (str(row.attention_reason) !== 'user_input_required') return [];
  const { parent_conversation_id, conversation_id } = fieldsOf(row.metadata);
  return [
    {
      kind: 'ask',
      key: `d:${str(row.id)}`,
      taskId: '',
      convId: str(parent_conversation_id ?? conversation_id),
      at: serverMs(row.updated_at as string),
      words: clip(row.goal, 160),
    },
  ];
}

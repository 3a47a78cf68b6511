// One agent's part of the activity feed: work, events and state. A state is only shown if a record proves it.
import { serverMs } from '../../../shared/platform-time.ts';
import { count, fields, idOf, list, text, type Fields } from './reading.ts';

export type WorkState =
  'working' | 'waiting' | 'error' | 'stopped' | 'paused' | 'queued' | 'ongoing' | 'completed' | 'unknown';
export type NodeState = WorkState | 'idle';

const WORK_KINDS = ['run', 'task', 'goal', 'flow', 'approval'] as const;
type WorkKind = (typeof WORK_KINDS)[number];

export interface WorkRow {
  id: string;
  agentId: string;
  kind: WorkKind;
  title: string;
  detail: string;
  state: WorkState;
  at: string;
  next: string;
  conversationId: string;
}

export interface OverviewEvent {
  id: string;
  agentId: string;
  at: string;
  type: string;
  summary: string;
}

const DONE = ['completed', 'complete', 'done', 'succeeded', 'success'];
const WAITING = [
  'awaiting_user_input',
  'awaiting_input',
  'waiting_for_user_input',
  'awaiting_approval',
  'blocked',
  'review_incomplete',
];
const BOOKKEEPING = ['agent_heartbeat', 'agent_goal_runner', 'agent_task_flow_runner'];

export function workState(item: Fields, kind: WorkKind | 'delegation', now = Date.now()): WorkState {
  const status = text(item.status).toLowerCase();
  const last = text(item.last_status).toLowerCase();
  if (DONE.includes(status)) return 'completed';
  if (['error', 'failed'].includes(status)) return 'error';
  const waits = WAITING.includes(status) || WAITING.includes(last);
  if (waits || fields(item.metadata).waiting_for_user_input || kind === 'approval') return 'waiting';
  if (['cancelled', 'canceled', 'rejected', 'stopped'].includes(status)) return 'stopped';
  if (status === 'paused') return 'paused';
  if (['queued', 'pending'].includes(status)) return 'queued';
  const isLocked = serverMs(text(item.locked_until_at)) > now;
  if ((status === 'running' && !item.finished_at) || isLocked || status === 'synthesizing') return 'working';
  // `last_status` may be old: it doesn't prove that the task's last run is still going on
  if (kind === 'task' && last === 'running') return 'unknown';
  return ['ongoing', 'active', 'scheduled'].includes(status) ? 'ongoing' : 'unknown';
}

export const namesAnother = (named: unknown, agentId: string) => ![agentId, ''].includes(idOf(named));

const isBookkeeping = ({ metadata, title }: Fields) =>
  BOOKKEEPING.includes(text(fields(metadata).source)) ||
  /^(agent heartbeat|continue after approval\b)/i.test(text(title));

export function workRows(agentId: string, summary: Fields, now: number): WorkRow[] {
  return WORK_KINDS.flatMap((kind) => list(summary[`${kind}s`]).map((item) => ({ kind, item })))
    .filter(({ item }) => !namesAnother(item.agent_id, agentId) && !isBookkeeping(item))
    .map(({ kind, item }, gathered) => ({
      id: `${agentId}:${kind}:${idOf(item.id) || gathered}`,
      agentId,
      kind,
      title: (text(item.title) || text(item.objective) || text(fields(item.action).tool)).replace(
        /^chat run:\s*/i,
        '',
      ),
      detail: text(item.current_step, 500) || text(item.last_error, 500) || text(item.error, 500),
      state: workState(item, kind, now),
      at: text(item.updated_at) || text(item.created_at),
      next: text(item.next_run_at),
      conversationId: text(item.conversation_id),
    }));
}

/** Sorts events, newest first. Events of the same time keep their order. */
export const newestFirst = (events: OverviewEvent[]) =>
  events.toSorted((one, other) => serverMs(other.at) - serverMs(one.at));

export function eventsOf(agentId: string, summary: Fields): OverviewEvent[] {
  const events = new Map<string, OverviewEvent>();
  for (const event of [
    ...list(summary.events),
    ...(summary.last_event ? [fields(summary.last_event)] : []),
  ]) {
    const type = text(event.event_type);
    const id = `${agentId}:${idOf(event.id) || `${type}:${text(event.created_at)}`}`;
    if (namesAnother(event.agent_id, agentId) || events.has(id)) continue;
    const at = text(event.created_at) || text(event.at);
    events.set(id, { id, agentId, at, type, summary: text(event.summary, 500) || text(event.text, 500) });
  }
  return newestFirst([...events.values()]);
}

export function agentState(agent: Fields, summary: Fields | undefined, work: WorkRow[]): NodeState {
  if (!summary) return 'unknown';
  const has = (state: WorkState) => work.some((row) => row.state === state);
  if (count(summary.errors) || has('error')) return 'error';
  if (count(summary.needs_attention_count) || count(summary.pending_approvals) || has('waiting'))
    return 'waiting';
  if (agent.status === 'paused' || fields(agent.metadata).admin_disabled) return 'paused';
  if (has('working')) return 'working';
  if (has('queued')) return 'queued';
  // the count includes work that is due but hasn't begun, so the count doesn't prove that the agent is working
  if (count(summary.working_now_count)) return 'unknown';
  if (count(summary.ongoing_count) || count(summary.active_count) || has('ongoing')) return 'ongoing';
  return agent.status === 'active' ? 'idle' : 'unknown';
}

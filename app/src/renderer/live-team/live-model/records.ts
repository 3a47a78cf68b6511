// Records of agents and their work, and the functions that read them from the platform's answers.
import { serverMs } from '../../shared/platform-time.ts';
import { str } from '../page/text.ts';

export interface Agent {
  id: string;
  name: string;
  role: string;
  description: string;
  /** The agent's status, for example "active", "paused" or "archived". */
  status: string;
  /** Id of the agent to which this one reports, perhaps the agent manager; empty if there is none. */
  manager: string;
  meta: Record<string, unknown>;
}

export interface RunEvent {
  id: string;
  event_type: string;
  title: string;
  message: string;
  created_at: string;
  metadata: Record<string, unknown>;
}

interface OpsRun {
  id: string;
  status: string;
  actor_type: string;
  channel: string;
  conversation_id: string;
  created_at: string;
  updated_at: string;
}

/** An agent's current activity, as the platform reports it. */
export interface OpsRecord {
  activity_state: string;
  working_now_count: number;
  errors: number;
  pending_approvals: number;
  ongoing_count: number;
  open_count: number;
  needs_attention_count: number;
  last_error: string;
  credits_today: number;
  /** The latest events, newest first. */
  events: RunEvent[];
  runs: OpsRun[];
  tasks: Record<string, unknown>[];
  delegations: Record<string, unknown>[];
}

/** Work that one agent has handed to another. */
export interface Delegation {
  id: string;
  parentId: string;
  /** Name of the agent that does the work. */
  name: string;
  goal: string;
  status: string;
  error: string;
  created: number;
  finished: number;
  /** True if the demo has created this record. */
  synthetic?: boolean;
}

export type Fields = Record<string, unknown>;

export const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : {};

/** The list in the platform's answer, which is the list itself or has it in the field `member`. */
export function listIn(data: unknown, member: string): Fields[] {
  const list = Array.isArray(data) ? data : fieldsOf(data)[member];
  return Array.isArray(list) ? list.map(fieldsOf) : [];
}

/** Whether a message is an agent's answer. A note that the agent is still working doesn't count. */
export const isAnswer = ({ role, content, metadata }: Fields) =>
  role === 'assistant' && str(content) !== '' && fieldsOf(metadata).not_completion !== true;

const count = (value: unknown) => Math.max(0, Number(value) || 0);

export function readEvent(row: Fields): RunEvent {
  return {
    id: str(row.id),
    event_type: str(row.event_type),
    title: str(row.title),
    message: str(row.message),
    created_at: str(row.created_at),
    metadata: fieldsOf(row.metadata),
  };
}

export const readEvents = (answer: unknown) => listIn(answer, 'events').map(readEvent);

export function readOps(row: Fields): OpsRecord {
  return {
    activity_state: str(row.activity_state).toLowerCase(),
    working_now_count: count(row.working_now_count),
    errors: count(row.errors),
    pending_approvals: count(row.pending_approvals),
    ongoing_count: count(row.ongoing_count),
    open_count: count(row.open_count),
    needs_attention_count: count(row.needs_attention_count),
    last_error: str(row.last_error),
    credits_today: count(row.credits_today),
    events: readEvents(row),
    runs: listIn(row, 'runs').map((run) => ({
      id: str(run.id),
      status: str(run.status).toLowerCase(),
      actor_type: str(run.actor_type),
      channel: str(run.channel),
      conversation_id: str(run.conversation_id),
      created_at: str(run.created_at),
      updated_at: str(run.updated_at),
    })),
    tasks: listIn(row, 'tasks'),
    delegations: listIn(row, 'delegations'),
  };
}

export const readDelegation = (row: Fields): Delegation => ({
  id: str(row.id),
  parentId: str(row.parent_agent_id),
  name: str(row.delegate_name),
  goal: str(row.goal),
  status: str(row.status).toLowerCase(),
  error: str(row.error),
  created: serverMs(row.created_at as string),
  finished: serverMs(row.finished_at as string),
});

// The status of a piece of work, from the platform's many spellings.
import { text, token, type Fields } from './fields.ts';

export type Status =
  | 'queued'
  | 'waiting'
  | 'running'
  | 'awaiting_approval'
  | 'awaiting_input'
  | 'attention'
  | 'completed'
  | 'completed_with_errors'
  | 'failed'
  | 'cancelled'
  | 'blocked'
  | 'rejected'
  | 'unknown';

const words = (list: string) => list.split(' ');

const ENDED = new Set(words('completed completed_with_errors failed cancelled blocked rejected'));
const ASKS_OWNER = new Set(words('awaiting_approval awaiting_input attention'));

export const hasEnded = (status: string) => ENDED.has(token(status));
/** Whether the work needs the owner before it can go on. */
export const asksOwner = (status: string) => ASKS_OWNER.has(token(status));

const RUN_ENDS: Record<string, Status> = {
  run_completed: 'completed',
  run_succeeded: 'completed',
  run_finished: 'completed',
  run_failed: 'failed',
  run_error: 'failed',
  run_cancelled: 'cancelled',
  run_blocked: 'blocked',
};

export const endsRun = (type: string) => Object.hasOwn(RUN_ENDS, token(type));

export const asksApproval = (type: string) => ['approval_requested', 'awaiting_approval'].includes(type);
export const approves = (type: string) =>
  ['approval_approved', 'approval_approve', 'approval_continuation_queued'].includes(type);
export const rejects = (type: string) => ['approval_rejected', 'approval_reject'].includes(type);
/** Whether the event answers a question that the owner was asked. */
export const resolves = (type: string) =>
  approves(type) ||
  rejects(type) ||
  ['run_resumed', 'run_continued', 'user_input_received', 'input_received'].includes(type);

const INPUT_ASKED = words(
  'awaiting_input awaiting_user_input needs_input skill_needs_input tool_needs_connection user_input_requested',
);

const SPELLINGS: [Status, string][] = [
  ['awaiting_approval', 'awaiting_approval approval_required needs_approval'],
  ['awaiting_input', 'awaiting_input awaiting_user_input needs_input input_required'],
  ['completed', 'completed complete done ok success succeeded finished'],
  ['completed_with_errors', 'completed_with_errors'],
  ['failed', 'failed failure error'],
  ['cancelled', 'cancelled canceled'],
  ['blocked', 'blocked'],
  ['rejected', 'rejected denied'],
  ['attention', 'attention warning uncertain dead'],
  ['queued', 'queued pending accepted created scheduled retrying'],
  ['running', 'running active working in_progress processing executing started streaming'],
];
const spelled = new Map(
  SPELLINGS.flatMap(([status, list]) => words(list).map((word) => [word, status] as const)),
);

/** Guesses the status from words in the event's type, if the tables above have no status. The first match counts. */
const HINTS: [RegExp, Status][] = [
  [/(?=.*approval)(?=.*request)/, 'awaiting_approval'],
  [/(?=.*input)(?=.*(request|await))/, 'awaiting_input'],
  [/^(?!.*request).*cancel/, 'cancelled'],
  [/blocked/, 'blocked'],
  [/error|failed/, 'failed'],
  [/completed|succeeded|finished/, 'completed'],
  [/queued|accepted|pending/, 'queued'],
  [/started|progress|activity/, 'running'],
];

const PART_HINTS: [RegExp, Status][] = [
  [/waiting_for_approval/, 'awaiting_approval'],
  [/waiting_for_input/, 'awaiting_input'],
  [/error|failed/, 'failed'],
  [/cancell?ed/, 'cancelled'],
  [/completed|succeeded|finished/, 'completed'],
];

const hinted = (hints: [RegExp, Status][], type: string) => hints.find(([hint]) => hint.test(type))?.[1];

export function statusOf(given: unknown, givenType = '', metadata: Fields = {}): Status {
  const [status, type] = [token(given), token(givenType)];
  if (metadata.requires_attention === true) return 'attention';
  const isReleased = type === 'run_state' && status === 'pending' && metadata.turn_released;
  if (type === 'run_pending' || isReleased) return 'waiting';
  if (type === 'run_cancel_requested') return 'running';
  if (endsRun(type)) return RUN_ENDS[type]!;
  if (asksApproval(type)) return 'awaiting_approval';
  if (approves(type)) return 'running';
  if (rejects(type)) return 'rejected';
  if (INPUT_ASKED.includes(type)) return 'awaiting_input';
  if (type.startsWith('tool_')) return 'running';
  if (/^(delegation|subagent|agent_flow|agent_goal)_/.test(type)) {
    if (type.includes('blocked') || status === 'blocked') return 'blocked';
    return hinted(PART_HINTS, type) ?? 'running';
  }
  return spelled.get(status) ?? hinted(HINTS, type) ?? 'unknown';
}

/** The progress from 0 to 100. A plain number is a percentage: 0.5 means half a percent. */
export function progressOf(value: unknown): number | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  if (typeof value !== 'object') return withinHundred(String(value).replace('%', ''));
  const fields = value as Fields;
  const first = (...names: string[]) =>
    names.map((name) => fields[name]).find((one) => one !== undefined && one !== null);
  const percent = first('percent', 'percentage', 'value', 'progress');
  if (percent !== undefined) return withinHundred(percent);
  const done = Number(first('current', 'index', 'completed', 'done') ?? NaN);
  const total = Number(first('total', 'maximum', 'max') ?? NaN);
  return total > 0 ? withinHundred((done / total) * 100) : undefined;
}

function withinHundred(value: unknown) {
  const number = Number(typeof value === 'number' ? value : text(value));
  return Number.isFinite(number) ? Math.min(100, Math.max(0, number)) : undefined;
}

// Polls the runs of task circles whose command this page no longer follows: after a restart, or when a task waits for
// the owner.
import { serverMs } from '../../shared/platform-time.ts';
import { eventLabel } from '../live-model/event-lines.ts';
import { readEvents, type RunEvent } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { HttpError } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { circles, isOver, ORB, remove, setState, type Circle, type CircleState } from './circles.ts';

const QUIET = 10 * 60_000;
const MOST_AT_ONCE = 8;

const AT_WORK = [
  'run_accepted',
  'agent_chat_task_queued',
  'run_started',
  'task_started',
  'engine_started',
  'actions_planned',
  'tools_started',
  'tool_started',
  'tool_loop_continuing',
  'run_pending',
  'assistant_stream_start',
  'assistant_stream_delta',
];
const states: Record<string, CircleState> = {
  run_completed: 'done',
  run_cancelled: 'cancelled',
  run_blocked: 'blocked',
  run_failed: 'failed',
  run_error: 'failed',
  awaiting_approval: 'approval',
  awaiting_user_input: 'input',
};

let timer: ReturnType<typeof setTimeout> | undefined;

export function watchSoon(ms = 3500) {
  clearTimeout(timer);
  timer = setTimeout(() => void watch(), ms);
}

export const stopWatching = () => clearTimeout(timer);

const isLively = ({ heardAt }: Circle) => Date.now() - heardAt < QUIET;

async function watch() {
  if (!ORB.on || convLocal()) return;
  const followed = [...circles.values()].filter((one) => !one.mission && one.runId && !isOver(one));
  if (!followed.length) return;
  const due = followed
    .filter((one) => isLively(one) || Date.now() - one.askedAt > 60_000)
    .sort((one, other) => one.askedAt - other.askedAt) // the run that was read longest ago comes first
    .slice(0, MOST_AT_ONCE);
  if (!document.hidden) await Promise.all(due.map(look));
  if (ORB.on) watchSoon(followed.some((one) => one.state === 'run' && isLively(one)) ? 3500 : 8000);
}

async function look(circle: Circle) {
  circle.askedAt = Date.now();
  const { agentId, state } = circle;
  let events: RunEvent[];
  try {
    events = readEvents(await Live.events(agentId, circle.runId, ''));
  } catch (failure) {
    if (failure instanceof HttpError && failure.status === 404) remove(circle);
    return;
  }
  const [newest] = events;
  const mark = newest?.id || newest?.created_at || '';
  if (mark !== circle.newest) Object.assign(circle, { newest: mark, heardAt: Date.now() });
  // the owner may have stopped or removed the task while its events were being read
  if (circle.mission || !circles.has(circle.id) || circle.state !== state) return;
  const told = stateIn(events);
  const next = told.state === 'approval' || told.state === 'input' ? laterRun(circle, events) : undefined;
  if (next) {
    circle.runId = next.id;
    return look(circle);
  }
  setState(circle, told.state ?? state, told.tick);
}

/**
 * Finds the run that the owner started by answering this run in the same conversation. The new run may be over already.
 */
function laterRun({ agentId, convId }: Circle, events: RunEvent[]) {
  const askedAt = serverMs(events.find(({ event_type }) => states[event_type])?.created_at);
  return S.ops
    .get(agentId)
    ?.runs.find((run) => convId && run.conversation_id === convId && serverMs(run.created_at) > askedAt);
}

/** The state of a run, from its newest event that tells one. Some events that follow the end of a run tell none. */
function stateIn(events: RunEvent[]): { state?: CircleState; tick: string } {
  let tick = '';
  for (const event of events) {
    const state = states[event.event_type];
    if (state) return { state, tick: '' };
    tick ||= eventLabel(event);
    if (AT_WORK.includes(event.event_type)) return { state: 'run', tick };
  }
  return { tick };
}

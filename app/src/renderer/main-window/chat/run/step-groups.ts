// What a run did between two texts of the agent: its steps, thoughts and changes.
import type { ActivityLogRun, ChangeSummary } from '../../../../shared/records/chat.ts';
import { KEEP_EV, type RunEvent } from '../../../../shared/run-events.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { stepWords } from './step-labels.ts';

export interface Step {
  kind: 'step';
  /** The event whose text the step shows. */
  event: RunEvent;
  status: 'running' | 'done' | 'error';
  /** A text that is the same for the start and the end of a step, to match them. */
  key: string;
}

export type Entry =
  Step | { kind: 'thought'; text: string; ms: number } | { kind: 'change'; change: ChangeSummary };

export interface StepGroup {
  runId: string;
  /** When the work began, in the platform's time, like the times of messages. 0 if unknown. */
  startedAt: number;
  /** How long the work took, or has taken so far. */
  ms: number;
  live: boolean;
  /** The agent's own title for this work. */
  note: string;
  entries: Entry[];
}

const STEP_DONE = new Set([
  'tool_completed',
  'delegation_completed',
  'agent_goal_completed',
  'agent_flow_completed',
]);
export const STEP_FAILED: ReadonlySet<string> = new Set([
  'tool_error',
  'delegation_error',
  'agent_flow_step_blocked',
]);

export function newGroup(runId: string, startedAt: number, live = false): StepGroup {
  return { runId, startedAt, ms: 0, live, note: '', entries: [] };
}

export const stepsOf = ({ entries }: StepGroup) => entries.filter((entry) => entry.kind === 'step');

/** Adds an event of a live run: either the end of a step in the group, or a new step. */
export function addWorkStep(group: StepGroup, event: RunEvent) {
  const { event_type: type } = event;
  const status = STEP_FAILED.has(type) ? 'error' : STEP_DONE.has(type) ? 'done' : 'running';
  const key = stepKey(event);
  const begun = stepsOf(group).findLast((step) => step.status === 'running' && step.key === key);
  if (status === 'running' || !key || !begun) return addStep(group, { kind: 'step', event, status, key });
  begun.status = status;
  if (status === 'error') begun.event = event;
}

function stepKey({ tool, metadata }: RunEvent) {
  return String(
    metadata?.tool_call_id || metadata?.call_id || metadata?.step_id || tool || metadata?.tool || '',
  );
}

/** Adds a step. Two steps in a row with the same text become one, which has failed if either of them has. */
function addStep({ entries }: StepGroup, step: Step) {
  const last = entries.at(-1);
  if (last?.kind !== 'step' || stepWords(last.event) !== stepWords(step.event)) entries.push(step);
  else if (step.status === 'error') last.status = 'error';
}

export function closeGroup(group: StepGroup) {
  group.live = false;
  for (const step of stepsOf(group)) if (step.status === 'running') step.status = 'done';
}

/** Merges `later`, which continues `group`, into `group`. */
export function joinGroups(group: StepGroup, later: StepGroup) {
  group.ms = Math.max(group.ms + later.ms, later.startedAt + later.ms - group.startedAt);
  for (const entry of later.entries) {
    if (entry.kind === 'step') addStep(group, entry);
    else group.entries.push(entry);
  }
}

export const textOf = ({ message }: RunEvent) => String(message ?? '').trim();

export function thoughtIn(event: RunEvent): Entry | undefined {
  const text = textOf(event);
  return text ? { kind: 'thought', text, ms: Number(event.metadata?.duration_ms) || 0 } : undefined;
}

export function changeIn({ event_type, metadata }: RunEvent): Entry | undefined {
  const change: ChangeSummary = Object(metadata?.change);
  const isRecorded =
    event_type === 'tool_completed' && Array.isArray(change.items) && change.items.length > 0;
  return isRecorded ? { kind: 'change', change } : undefined;
}

/** Converts the events of the activity log to the form of live events. */
export function loggedEvents({ events }: ActivityLogRun): RunEvent[] {
  return (Array.isArray(events) ? events : []).map(({ type, at, ...event }) => ({
    ...event,
    event_type: type,
    created_at: at,
  }));
}

/** Whether an event of the activity log shows as a step. */
export const isLoggedStep = (event: RunEvent) =>
  KEEP_EV.has(event.event_type) && event.event_type !== 'user_input_received' && stepWords(event) !== '';

/** The groups of a run from the activity log. An unfinished run counts as lasting until now. */
export function pastGroups(run: ActivityLogRun & { id: string }): StepGroup[] {
  const began = serverMs(run.created_at);
  let group = newGroup(run.id, began);
  const groups = [group];
  let previousType = '';

  for (const event of loggedEvents(run)) {
    const { event_type: type } = event;
    if (type === 'step_note') {
      if (stepsOf(group).length) groups.push((group = newGroup(run.id, serverMs(event.created_at) || began)));
      group.note = textOf(event);
      continue;
    }
    const entry = type === 'model_thinking' ? thoughtIn(event) : changeIn(event);
    const endsLastStep = type === 'tool_completed' && previousType === 'tool_started';
    if (entry) group.entries.push(entry);
    else if (isLoggedStep(event) && !endsLastStep)
      addStep(group, {
        kind: 'step',
        event,
        status: STEP_FAILED.has(type) ? 'error' : 'done',
        key: '',
      });
    if (type !== 'model_thinking') previousType = type;
  }

  const ended = serverMs(run.finished_at) || Date.now();
  return groups
    .map((one, at) => ({ ...one, ms: (groups[at + 1]?.startedAt ?? ended) - one.startedAt }))
    .filter(({ entries }) => entries.length > 0);
}

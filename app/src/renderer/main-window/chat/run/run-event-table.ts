// Who handles which event of a run. Each type has one owner; a type without one is noted for the diagnostics.
//
// A reply comes through the run follower and one event channel to this table, whose handlers paint the open transcript:
// once a frame, and finished blocks never again. `onRunEvent` adds a handler.
import { KEEP_EV, TERMINALISH, type RunEvent } from '../../../../shared/run-events.ts';
import { stepWords } from './step-labels.ts';

export interface LiveRun {
  runId: string;
  /**
   * The run was picked up under way, as by opening its conversation: its first events are old, so a card comes from the platform's list
   * and not from the event.
   */
  restored: boolean;
}

type Handler = (event: RunEvent, run: LiveRun) => void;
/** `words` are those of the step's row, and empty for a step that has none. */
type StepHandler = (event: RunEvent, words: string, run: LiveRun) => void;

const owners = new Map<string, Handler>();
const stepHandlers: StepHandler[] = [];

/** The newest types that nothing here knows, with the time at which they came. */
export const unknownEvents: { type: string; at: number }[] = [];
const mostUnknown = 50;

export function onRunEvent(type: string, handle: Handler) {
  if (owners.has(type)) throw new Error(`Two owners for the run event "${type}"`);
  owners.set(type, handle);
}

/** Hears of every type that is a row of work and has no owner. */
export function onStep(handle: StepHandler) {
  stepHandlers.push(handle);
}

export function handleRunEvent(event: RunEvent, run: LiveRun) {
  const { event_type: type } = event;
  const owner = owners.get(type);
  if (owner) return owner(event, run);
  if (TERMINALISH.has(type)) return;
  if (KEEP_EV.has(type)) {
    const words = stepWords(event);
    for (const handle of stepHandlers) handle(event, words, run);
    return;
  }
  unknownEvents.push({ type, at: Date.now() });
  if (unknownEvents.length > mostUnknown) unknownEvents.shift();
}

/** What tells an event from all others, also one without an id. */
export function eventKey({ id, run_id, event_type, metadata, created_at }: RunEvent): string {
  return String(id ?? '') || [run_id, event_type, metadata?.sequence, created_at].join('|');
}

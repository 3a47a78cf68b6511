// Who handles which event of a run. Each type has one owner; a type without one is noted for the diagnostics.
import { KEEP_EV, TERMINALISH, type RunEvent } from '../../../shared/run-events.ts';

export interface LiveRun {
  runId: string;
  /**
   * The run was picked up by opening its conversation: its first events are old, so a card comes from the platform's list
   * and not from the event.
   */
  restored: boolean;
}

type Handler = (event: RunEvent, run: LiveRun) => void;

const owners = new Map<string, Handler>();
const beside = new Map<string, Handler[]>();
let step: Handler = () => {};

/** The newest types that nothing here knows, with the time at which they came. */
export const unknownEvents: { type: string; at: number }[] = [];
const mostUnknown = 50;

export function onRunEvent(type: string, handle: Handler) {
  if (owners.has(type)) throw new Error(`Two owners for the run event "${type}"`);
  owners.set(type, handle);
}

/** Beside the row of work that the event becomes. */
export function alsoOnRunEvent(type: string, handle: Handler) {
  beside.set(type, [...(beside.get(type) ?? []), handle]);
}

/** What becomes of every type that is a row of work and has no owner. */
export function onStep(handle: Handler) {
  step = handle;
}

export function handleRunEvent(event: RunEvent, run: LiveRun) {
  const { event_type: type } = event;
  const owner = owners.get(type);
  if (owner) return owner(event, run);
  if (TERMINALISH.has(type)) return;
  if (KEEP_EV.has(type)) {
    for (const handle of beside.get(type) ?? []) handle(event, run);
    return step(event, run);
  }
  unknownEvents.push({ type, at: Date.now() });
  if (unknownEvents.length > mostUnknown) unknownEvents.shift();
}

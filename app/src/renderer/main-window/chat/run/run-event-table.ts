// Passes each event of a run to the one feature that handles its type (`onRunEvent`). Unknown types are recorded for
// the diagnostics.
//
// The main process follows the run and sends its events here. The handlers paint the open transcript at most once a
// frame, and never redraw a reply's finished paragraphs.
import { KEEP_EV, TERMINALISH, type RunEvent } from '../../../../shared/run-events.ts';
import { stepWords } from './step-labels.ts';

interface LiveRun {
  runId: string;
  /**
   * True if the run began before this window followed it. Its events may then be old: the owner may already have
   * answered a question or decided on an approval that they report.
   */
  restored: boolean;
}

type Handler = (event: RunEvent, run: LiveRun) => void;
/** Handles a step. `words` is the text of the step's row; empty if the step has no row. */
type StepHandler = (event: RunEvent, words: string, run: LiveRun) => void;

const owners = new Map<string, Handler>();
const stepHandlers: StepHandler[] = [];

/** The latest event types without a handler, with the time they came. */
export const unknownEvents: { type: string; at: number }[] = [];
const mostUnknown = 50;

export function onRunEvent(type: string, handle: Handler) {
  if (owners.has(type)) throw new Error(`Two owners for the run event "${type}"`);
  owners.set(type, handle);
}

/** Adds a listener, called for every event that shows as a step and has no handler of its own. */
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

/** Identifies an event, even one without an id. */
export function eventKey({ id, run_id, event_type, metadata, created_at }: RunEvent): string {
  return String(id ?? '') || [run_id, event_type, metadata?.sequence, created_at].join('|');
}

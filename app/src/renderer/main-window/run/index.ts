// The run of the open conversation: following it, saying what it does, correcting and stopping it.
import './run.css';
import { startActivityLine } from './activity-line.ts';

export { activityText, sayAside, setActivity } from './activity-line.ts';
export { everySecond, stepsElapsed } from './clock.ts';
export { alsoOnRunEvent, eventKey, onRunEvent, onStep, unknownEvents } from './run-event-table.ts';
export { changeRun, onRunChanged } from './run-state.ts';
export { localStepLabel, quietStepLabel } from './step-labels.ts';

export function startRun() {
  startActivityLine();
}

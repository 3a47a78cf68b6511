// The run of the open conversation: following it, showing what it does, correcting and stopping it.
import './run.css';
import './work-steps.css';
import { startActivityLine } from './activity-line.ts';
import { startFollowing } from './follow-run.ts';
import { startLiveReplies } from './live-replies.ts';
import { startPlan } from './plan.ts';
import { startRunLog } from './run-log.ts';
import { startSettling } from './run-settled.ts';
import { startStopping } from './steer-and-stop.ts';
import { startSteerBar, type SteerBarNeighbours } from './steer-bar.ts';
import { startWorkSteps } from './work-steps.ts';

export { activityText, sayAside, sayAsideInTurn, sayProgress, setActivity } from './activity-line.ts';
export { everySecond } from './clock.ts';
export { followApprovedRun, followContinuedRun, followStartedRun, restoreActiveRun } from './follow-run.ts';
export { makeReplyStream } from './reply-stream.ts';
export { eventKey, onRunEvent, onStep, unknownEvents } from './run-event-table.ts';
export { readArtifacts, readLoggedRuns, type LoggedRun } from './run-log.ts';
export { outcomeOf } from './run-settled.ts';
export { changeRun, onRunChanged } from './run-state.ts';
export { isStopping, onStopAsked, steerRun, stopRun } from './steer-and-stop.ts';
export { isLoggedStep, loggedEvents, STEP_FAILED } from './step-groups.ts';
export { answersOfRuns } from './step-places.ts';
export { quietStepLabel } from './step-labels.ts';

interface Neighbours extends SteerBarNeighbours {
  openConversation(agentId: string, conversation: string): Promise<void>;
}

export function startRun(neighbours: Neighbours) {
  startActivityLine();
  startFollowing();
  startLiveReplies();
  startPlan();
  startWorkSteps();
  startRunLog();
  startSettling();
  startSteerBar(neighbours);
  startStopping(neighbours.openConversation);
}

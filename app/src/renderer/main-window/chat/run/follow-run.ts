// Handles the events of the open conversation's run. The main process follows all runs. It sends their events, and
// how following each run is going (the phase, such as "reconnecting"). Neither ends the busy state: `run-settled.ts`
// does.
import { cut } from '../../../../shared/cut.ts';
import type { ConversationMessages } from '../../../../shared/records/chat.ts';
import type {
  Followed,
  FollowedEvent,
  FollowReason,
  RunEvent,
  RunPhase,
} from '../../../../shared/run-events.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { t, tf } from '../../../words/lookup.ts';
import { isOpen, stateOfVisit, place, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { activityText, sayProgress, setActivity } from './activity-line.ts';
import { liveReplies } from './live-replies.ts';
import { eventKey, handleRunEvent, onRunEvent, onStep } from './run-event-table.ts';
import { changeRun } from './run-state.ts';
import { isStopping, showStopping } from './steer-and-stop.ts';

const longestActivity = 140;

const visit = stateOfVisit('conversation', () => ({
  /** While this is false, events are ignored: before the run is followed, they may begin in the middle of a reply. */
  listening: false,
  restored: false,
  seenEvents: new Set<string>(),
}));

export function startFollowing() {
  qv2.onRunEvent((told) => isHeard(told) && hearEvent(told));
  qv2.onRunPhase((told) => isHeard(told) && hearPhase(told));
  qv2.onRunContinued(({ agentId, conversationId, runId }) => {
    if (!isOpen(agentId, conversationId)) return;
    followStartedRun(runId);
    setActivity(() => t('run_continuing'));
  });

  onRunEvent('run_cancel_requested', showStopping);
  onStep(sayStep);
  whenOpened.fill('liveRun', (answer) => restoreActiveRun(answer?.active_run));
  whenSettled.fill('liveRun', ({ active_run }) => restoreActiveRun(active_run));
}

/** Shows a run whose events reach this window from the first one on. */
export function followStartedRun(runId: string) {
  Object.assign(visit(), { listening: true, restored: false });
  // ends the reply that is being written only if another run begins: after the owner's decision, the same run may go on
  // writing it
  if (runId && runId !== state.run.runId) liveReplies().finish();
  changeRun({ busy: true, runId, runPhase: 'connecting', cancelPending: false });
}

/** Follows a run that is already going, and reads it from its first event. */
export function restoreActiveRun(activeRun: ConversationMessages['active_run']) {
  if (!activeRun?.id) return;
  visit().restored = true;
  changeRun({ busy: true, runId: String(activeRun.id), runPhase: 'connecting' });
  if (isStopping(String(activeRun.id))) showStopping();
  else setActivity(() => t('run_active_restored'));
  void follow('restore');
}

/** Follows the run in which the agent reports on an approved action. The action itself doesn't belong to that run. */
export function followApprovedRun({ live_run_id = '' }: { live_run_id?: string }) {
  followStartedRun(live_run_id);
  setActivity(() => t('following_action'));
  void follow('approval');
}

/** Follows the run in which an agent goes on after the owner has granted or dismissed its request for access. */
export function followContinuedRun(runId: string) {
  followStartedRun(runId);
  setActivity(() => t('run_continuing'));
  void follow('continuation');
}

async function follow(reason: FollowReason) {
  const asked = visit();
  try {
    await qv2OfOpenBusiness().followRun(place.agentId, place.conversationId, state.run.runId, reason);
  } catch (failure) {
    console.error('A run is not followed', failure);
  }
  asked.listening = true;
}

const isHeard = ({ agentId, conversationId }: Followed) =>
  isOpen(agentId, conversationId) && visit().listening;

function hearEvent({ event, runId: followedId }: FollowedEvent) {
  const { seenEvents, restored } = visit();
  const key = eventKey(event);
  if (seenEvents.has(key)) return;
  seenEvents.add(key);
  const runId = String(event.run_id || followedId || state.run.runId);
  changeRun({ runId });
  handleRunEvent(event, { runId, restored });
}

function hearPhase({ phase, attempt = 1, next_run_id }: RunPhase) {
  const wasAway = state.run.runPhase === 'reconnecting';
  changeRun({ runPhase: phase });
  if (phase === 'reconnecting') {
    setActivity(() => tf('run_reconnecting', { n: attempt }));
  } else if (phase === 'continuing') {
    changeRun({ busy: true, runId: next_run_id || state.run.runId });
    setActivity(() => t('run_continuing'));
  } else if (phase === 'streaming' && state.run.busy && (wasAway || !activityText())) {
    setActivity(() => t(state.run.cancelPending ? 'run_cancel_pending' : 'thinking'));
  }
}

function sayStep({ event_type }: RunEvent, words: string) {
  if (event_type === 'tool_completed') sayProgress(() => t('thinking'));
  else if (words) sayProgress(cut(words, longestActivity));
}

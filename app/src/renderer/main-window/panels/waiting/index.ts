// What waits for the owner in the open business: a count, and a list in which the owner can answer most of it.
import { late, loadAtIdle } from '../../../shared/late.ts';
import { destinations, VIEW_REFRESH } from '../../ground/layout/index.ts';
import { onWaiting, startWhatWaits, waitingTotal } from './what-waits.ts';

export { answerChoices, answerInConversation } from './answer-choices.ts';
export { decideInList, decisionControls, type Decision } from './list-decision.ts';
export { forgetOldSettled, onSettled } from './what-waits.ts';

const list = late(
  () => import('./waiting-list.ts'),
  (it) => it.startWaitingList(),
);

export function startWaiting({ showCount }: { showCount(count: number): void }) {
  startWhatWaits();
  onWaiting(() => showCount(waitingTotal()));
  destinations.offer('btn-waiting', () => list.open((it) => it.openWaiting()));
  VIEW_REFRESH.waiting_title = () => list.open((it) => it.refreshWaiting());
  loadAtIdle(list);
}

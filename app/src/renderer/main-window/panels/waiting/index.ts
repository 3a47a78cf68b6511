// All that waits for the owner in the open business: its number, and the list in which most of it is answered.
import './waiting.css';
import { destinations, VIEW_REFRESH } from '../../ground/layout/index.ts';
import { forgetUnaskedServices } from './access-steps.ts';
import { openWaiting, refreshWaiting } from './waiting-list.ts';
import { onWaiting, startWhatWaits, waitingTotal } from './what-waits.ts';

export { answerChoices, answerInConversation } from './answer-choices.ts';

export function startWaiting({ showCount }: { showCount(count: number): void }) {
  startWhatWaits();
  onWaiting(() => showCount(waitingTotal()));
  onWaiting(forgetUnaskedServices);
  destinations.offer('btn-inbox', openWaiting);
  VIEW_REFRESH.waiting_title = refreshWaiting;
}

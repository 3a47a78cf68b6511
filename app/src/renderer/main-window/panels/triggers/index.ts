// Triggers start the open agent without the owner: webhooks, and watches, which regularly ask a service for news.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./triggers-panel.ts'));

export function startTriggers() {
  offerPanel('btn-triggers', () => panel.open((it) => it.openTriggers()));
}

// Triggers: webhooks and watches that start the open agent without the owner.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./triggers-panel.ts'));

export function startTriggers() {
  offerPanel('btn-triggers', () => panel.open((it) => it.openTriggers()));
}

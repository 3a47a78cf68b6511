// The goals of the business and of the open agent.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./goals-panel.ts'));

export function startGoals() {
  offerPanel('btn-goals', () => panel.open((it) => it.openGoals()));
}

// Flows: work in several steps with a fixed order.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./flows-panel.ts'));

export function startFlows() {
  offerPanel('btn-flows', () => panel.open((it) => it.openFlows()));
}

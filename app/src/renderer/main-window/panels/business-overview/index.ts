// The panel with the open business's team and its current work.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./open-overview.ts'));

export function startOverview() {
  offerPanel('btn-business-overview', () => panel.open((it) => it.openBusinessOverview()));
}

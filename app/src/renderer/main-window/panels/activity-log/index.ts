// The activity log: what really ran in the open conversation, beside what the agent wrote about it.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./activity-log.ts'));

export function startRunsLog() {
  offerPanel('btn-truth', () => panel.open((it) => it.openActivityLog()));
}

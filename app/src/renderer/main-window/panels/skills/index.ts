// Work that was learned once and that any agent may be given to run.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./skills-panel.ts'));

export function startSkills() {
  offerPanel('btn-skills', () => panel.open((it) => it.openSkills()));
}

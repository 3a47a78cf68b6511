// Skills: work that was learned once and that any agent can be told to do.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./skills-panel.ts'));

export function startSkills() {
  offerPanel('btn-skills', () => panel.open((it) => it.openSkills()));
}

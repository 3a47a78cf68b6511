// The team structure: who reports to whom.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const panel = lateWithWords(() => import('./team-structure.ts'));

export const openHierarchy = () => panel.open((it) => it.openHierarchy());

export function startOrgTree() {
  offerPanel('btn-hierarchy', openHierarchy);
}

// Shows what needs the owner in any business, and how each business is doing. Only the count is loaded at the start.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';
import { freshCount, onWaitingAnywhere, startWaitingAnywhere } from './waiting-anywhere.ts';

export { goTo, inBusinessOf } from './go-to.ts';

const panel = lateWithWords(() => import('./all-businesses.ts'));

export function startAllBusinesses({ showCount }: { showCount(count: number): void }) {
  offerPanel('btn-all-businesses', () => panel.open((it) => it.openAllBusinesses()));
  startWaitingAnywhere();
  onWaitingAnywhere(() => showCount(freshCount()));
  window.addEventListener(
    'desktop-businesses-changed',
    () => void panel.useIfRequested((it) => it.businessesChanged()),
  );
}

// The agents' email. Before the panel is opened, only the number of unread emails is loaded.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';
import { startMailBadge } from './mail-badge.ts';

const panel = lateWithWords(() => import('./mailbox.ts'));

export function startMailbox({ showCount }: { showCount(count: number): void }) {
  offerPanel('btn-mailbox', () => panel.open((it) => it.openMailbox()));
  startMailBadge(showCount);
}

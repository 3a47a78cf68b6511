// A second conversation beside the open one. Requests for a decision are answered only in the main pane.
import { late } from '../../../shared/late.ts';
import { t } from '../../../words/lookup.ts';
import { addToConversationMenu } from '../../chat/conversations/index.ts';
import { destinations } from '../../ground/layout/index.ts';
import { isOpen } from '../../ground/place/index.ts';

const split = late(
  () => import('./split-view.ts'),
  (it) => it.followSplit(),
);

export function startSplitView() {
  destinations.offer('btn-split', () => split.open((it) => it.toggleSplit()));
  addToConversationMenu((conv, agentId) => {
    const run = () => split.open((it) => it.openSplit(agentId, conv));
    return !isOpen(agentId, conv.id) && { label: t('split_open'), run };
  });
}

// Archives a conversation without asking. The owner can undo the archiving for a moment.
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { hideNotice, showPassingNotice } from '../../ground/layout/index.ts';
import { isOpen, place, stillHere } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import { changeConversation } from './conversation-list.ts';
import { refreshConversationPanel } from './conversation-panel.ts';
import { leaveArchived } from './open-conversation.ts';

export async function archiveConversation(conversationId: string) {
  const { agentId } = place;
  const here = stillHere('business');
  const hasWaited = ownerWaits();
  if (!(await changeConversation(conversationId, { archived: true })) || !here()) return;
  if (isOpen(agentId, conversationId)) leaveArchived(hasWaited());
  offerUndo(agentId, conversationId);
}

export function endUndo() {
  hideNotice('conv-archived');
}

function offerUndo(agentId: string, conversationId: string) {
  endUndo();
  showPassingNotice('conv-archived', {
    title: () => t('nav_archived'),
    tone: 'info',
    compact: true,
    actionLabel: () => t('undo'),
    action: () => undo(agentId, conversationId),
  });
}

async function undo(agentId: string, conversationId: string) {
  const here = stillHere('business');
  endUndo();
  try {
    await qv2OfOpenBusiness().updateConversation(agentId, conversationId, { archived: false });
    await refreshConversationPanel();
  } catch (failure) {
    sayAside(() => friendlyError(failure));
    if (here()) offerUndo(agentId, conversationId);
  }
}

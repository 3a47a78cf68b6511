// Archives a conversation without asking. The owner can undo the archiving for a moment.
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { readyText } from '../../../words/working-copy.ts';
import { hideNotice, showNotice, showPassingNotice } from '../../ground/layout/index.ts';
import { isOpen, place, stillHere } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import { changeConversation } from './conversation-list.ts';
import { refreshConversationPanel } from './conversation-panel.ts';
import { leaveArchived } from './open-conversation.ts';

export async function archiveConversation(conversationId: string) {
  const { agentId } = place;
  const here = stillHere('business');
  const hasWaited = ownerWaits();
  const left = filesOnlyInCopy(agentId, conversationId);
  if (!(await changeConversation(conversationId, { archived: true })) || !here()) return;
  if (isOpen(agentId, conversationId)) leaveArchived(hasWaited());
  offerUndo(agentId, conversationId, await left);
}

/** How many files of the conversation's own copy aren't in its folder yet. The copy stays, but nothing else names it. */
async function filesOnlyInCopy(agentId: string, conversationId: string): Promise<number> {
  const copy = await qv2.workCopyState(agentId, conversationId).catch(() => null);
  if (!copy || 'error' in copy) return 0;
  return [copy.bring, copy.remove, copy.both, copy.away].flat().length;
}

export function endUndo() {
  hideNotice('conv-archived');
}

function offerUndo(agentId: string, conversationId: string, left: number) {
  endUndo();
  const show = left ? showNotice : showPassingNotice;
  show('conv-archived', {
    title: () => [t('nav_archived'), left && readyText(left)].filter(Boolean).join(' '),
    closable: left > 0,
    tone: 'info',
    compact: true,
    actionLabel: () => t('undo'),
    action: () => undo(agentId, conversationId, left),
  });
}

async function undo(agentId: string, conversationId: string, left: number) {
  const here = stillHere('business');
  endUndo();
  try {
    await qv2OfOpenBusiness().updateConversation(agentId, conversationId, { archived: false });
    await refreshConversationPanel();
  } catch (failure) {
    sayAside(() => friendlyError(failure));
    if (here()) offerUndo(agentId, conversationId, left);
  }
}

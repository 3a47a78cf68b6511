// Opens a business, then an agent and a conversation in it.
import type { PendingApproval } from '../../../../shared/records/waiting.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2In } from '../../../shared/qv2.ts';
import { agentById, listAgent } from '../../chat/agents/index.ts';
import { revealApproval } from '../../chat/cards/index.ts';
import { boxDraft, editBox } from '../../chat/composer/index.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { businesses, switchBusiness } from '../../ground/businesses/index.ts';
import { closeWorkspace, isChatShown } from '../../ground/layout/index.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';

export interface Way {
  businessId?: string;
  agentId?: string;
  agentName?: string;
  conversationId?: string;
  /**
   * A text for the message box, used if the box is empty. Without `agentId`, the text is for the agent that manages all
   * others.
   */
  draft?: string;
  /** The approval whose card the owner wants to see. */
  approval?: PendingApproval;
}

/** Opens a place in any business. If switching fails, nothing else opens; the switcher shows the reason. */
export async function goTo({ businessId, agentId, agentName = '', conversationId, draft, approval }: Way) {
  if (businessId && businessId !== businesses.selected) {
    await switchBusiness(businessId);
    if (businessId !== businesses.selected) return;
  }
  const id = agentId || (draft && state.roster.manager?.agent_id);
  if (!id) return closeWorkspace();
  listAgent({ id, name: agentName });
  const hasWaited = ownerWaits();
  await selectAgent(id, conversationId);
  // the owner may have gone on to another conversation or a panel meanwhile
  if (place.agentId !== id || (conversationId && place.conversationId !== conversationId) || !isChatShown())
    return;
  if (approval) await revealApproval(approval, hasWaited);
  if (draft && !boxDraft().text.trim()) editBox({ text: draft });
}

/** Opens the agent's business and then runs `go`, if that worked. For requests that name only an agent. */
export async function inBusinessOf(agentId: string, go: () => Promise<void>) {
  const businessId = await businessOf(agentId);
  if (businessId !== businesses.selected) await switchBusiness(businessId);
  if (businessId === businesses.selected) await go();
}

/** The business that has this agent; the open business if no other has. */
async function businessOf(agentId: string): Promise<string> {
  const { selected, items } = businesses;
  if (!agentId || items.length < 2 || agentById(agentId)) return selected;
  for (const id of new Set([selected, ...items.map((business) => business.id)])) {
    const isThere = await qv2In(id)
      .agentGet(agentId)
      .then(
        () => true,
        () => false,
      );
    if (isThere) return id;
  }
  return selected;
}

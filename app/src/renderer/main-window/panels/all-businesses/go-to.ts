// The way into a business: first it becomes the open one, then its agent and conversation open.
import { qv2In } from '../../../shared/qv2.ts';
import { agentById, listAgent } from '../../chat/agents/index.ts';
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
  /** For an empty message box; without an agent it is meant for the manager. */
  draft?: string;
}

/** After a switch that failed nothing moves, and the switcher says why. */
export async function goTo({ businessId, agentId, agentName = '', conversationId, draft }: Way) {
  if (businessId && businessId !== businesses.selected) {
    await switchBusiness(businessId);
    if (businessId !== businesses.selected) return;
  }
  const id = agentId || (draft && state.roster.manager?.agent_id);
  if (!id) return closeWorkspace();
  listAgent({ id, name: agentName });
  await selectAgent(id, conversationId);
  if (draft && place.agentId === id && isChatShown() && !boxDraft().text.trim()) editBox({ text: draft });
}

/**
 * For what only names its agent, such as a request on this computer: that agent may work in another business, which then
 * opens first. Nothing moves when it doesn't open.
 */
export async function inBusinessOf(agentId: string, go: () => Promise<void>) {
  const businessId = await businessOf(agentId);
  if (businessId !== businesses.selected) await switchBusiness(businessId);
  if (businessId === businesses.selected) await go();
}

/** The open one also when no business knows the agent. */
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

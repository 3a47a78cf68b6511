// The way into a business: first it becomes the open one, then its agent and conversation open.
import { listAgent } from '../../chat/agents/index.ts';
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
  if (businessId && businessId !== (businesses.selected || 'default')) {
    await switchBusiness(businessId);
    if (businessId !== businesses.selected) return;
  }
  const id = agentId || (draft && state.roster.manager?.agent_id);
  if (!id) return closeWorkspace();
  listAgent({ id, name: agentName });
  await selectAgent(id, conversationId);
  if (draft && place.agentId === id && isChatShown() && !boxDraft().text.trim()) editBox({ text: draft });
}

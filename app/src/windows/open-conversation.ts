// Opens a notice's conversation in the main window, even if another business was opened since.
import { tellWindow } from '../foundation/event-hub.ts';
import { openBusiness } from '../session/open-business.ts';
import type { PendingApproval } from '../shared/records/waiting.ts';

/**
 * Opens a conversation of the business in the main window, and highlights the approval, if one is given. The page gets
 * the approval itself, since the platform's lists have a limited length and may lack it.
 */
export function openConversation(
  businessId: string,
  place: { agentId: string; conversationId: string },
  approval?: PendingApproval,
) {
  const { agentId, conversationId } = place;
  const named = approval && { ...approval, agent_id: agentId, conversation_id: conversationId };
  if (businessId && businessId !== openBusiness())
    tellWindow('open-in-business', { ...place, businessId, agentName: '', approval: named });
  else if (named) tellWindow('open-approval', named);
  else tellWindow('open-conversation', place);
}

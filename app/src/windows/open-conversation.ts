// Opens a notice's conversation in the main window, even if another business was opened since.
import { tellWindow } from '../foundation/event-hub.ts';
import { openBusiness } from '../session/open-business.ts';

/** Opens a conversation of the business in the main window, and highlights the approval, if one is given. */
export function openConversation(
  businessId: string,
  place: { agentId: string; conversationId: string },
  approvalId?: string,
) {
  const { agentId, conversationId } = place;
  if (businessId && businessId !== openBusiness())
    tellWindow('open-in-business', { ...place, businessId, agentName: '' });
  else if (approvalId)
    tellWindow('open-approval', {
      approval_id: approvalId,
      agent_id: agentId,
      conversation_id: conversationId,
    });
  else tellWindow('open-conversation', place);
}

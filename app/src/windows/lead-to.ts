// A notice may be clicked long after it was shown. By then the owner may have opened another business, and that one
// doesn't know the agent.
import { tellWindow } from '../foundation/event-hub.ts';
import { openBusiness } from '../session/open-business.ts';

/** `businessId` is that of the conversation; with `approvalId` the window also points at that card. */
export function leadTo(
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

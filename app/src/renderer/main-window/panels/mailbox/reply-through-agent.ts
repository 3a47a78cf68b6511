// Hands an email to its agent: the chat opens with the request in the message box, for the owner to complete and send.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { agentById, firstAgentId, listAgent } from '../../chat/agents/index.ts';
import { drafts, editBox } from '../../chat/composer/index.ts';
import { goToConversation } from '../../chat/conversations/index.ts';
import { isChatShown } from '../../ground/layout/index.ts';
import { openKeys, place, stillHere } from '../../ground/place/index.ts';
import { correspondent, mailSubject } from './mail-text.ts';
import { t } from './words.ts';

export async function replyThroughAgent(mail: MailMessage) {
  const agentId = mail.agent_id || firstAgentId();
  if (!agentId) return;
  if (!agentById(agentId)) {
    const here = stillHere('agent');
    // it only gives the name; the agent opens without it too
    const answer = await qv2Here()
      .agentGet(agentId)
      .catch(() => null);
    if (!here()) return;
    const agent = answer && 'agent' in answer ? answer.agent : answer;
    if (agent?.id) listAgent(agent);
  }
  await goToConversation(agentId);
  if (place.agentId !== agentId) return;
  drafts.add(
    openKeys(),
    t('mail_agent_task', { from: correspondent(mail), subject: mailSubject(mail), id: mail.id }),
  );
  if (isChatShown()) editBox({});
}

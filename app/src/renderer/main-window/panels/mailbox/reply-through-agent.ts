// Lets the agent reply to an email: opens its chat with a request in the message box, for the owner to send.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { agentById, firstAgentId, listAgent } from '../../chat/agents/index.ts';
import { boxDraft, editBox } from '../../chat/composer/index.ts';
import { goToConversation } from '../../chat/conversations/index.ts';
import { stillHere } from '../../ground/place/index.ts';
import { correspondent, mailSubject } from './mail-text.ts';
import { t } from './words.ts';

export async function replyThroughAgent(mail: MailMessage) {
  const agentId = mail.agent_id || firstAgentId();
  if (!agentId) return;
  // inserts the text without waiting for the conversation: the text moves to the conversation once that is open
  const opened = goToConversation(agentId);
  const task = t('mail_agent_task', { from: correspondent(mail), subject: mailSubject(mail), id: mail.id });
  editBox({ text: [boxDraft().text.trimEnd(), task].filter(Boolean).join('\n\n') });
  await Promise.all([opened, agentById(agentId) || nameAgent(agentId)]);
}

/** Adds the agent to the sidebar's list, from which the chat takes the agent's name. The chat also works without it. */
async function nameAgent(agentId: string) {
  const here = stillHere('business');
  const answer = await qv2OfOpenBusiness()
    .agentGet(agentId)
    .catch(() => null);
  const agent = answer && 'agent' in answer ? answer.agent : answer;
  if (agent?.id && here()) listAgent(agent);
}

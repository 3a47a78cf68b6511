// Hands an email to its agent: the chat opens with the request in the message box, for the owner to complete and send.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { agentById, firstAgentId, listAgent } from '../../chat/agents/index.ts';
import { boxDraft, editBox } from '../../chat/composer/index.ts';
import { goToConversation } from '../../chat/conversations/index.ts';
import { stillHere } from '../../ground/place/index.ts';
import { correspondent, mailSubject } from './mail-text.ts';
import { t } from './words.ts';

export async function replyThroughAgent(mail: MailMessage) {
  const agentId = mail.agent_id || firstAgentId();
  if (!agentId) return;
  // its box is there at once, and takes the words along to whichever conversation is found
  const opened = goToConversation(agentId);
  const task = t('mail_agent_task', { from: correspondent(mail), subject: mailSubject(mail), id: mail.id });
  editBox({ text: [boxDraft().text.trimEnd(), task].filter(Boolean).join('\n\n') });
  await Promise.all([opened, agentById(agentId) || nameAgent(agentId)]);
}

/** The agent stays open without its name, too. */
async function nameAgent(agentId: string) {
  const here = stillHere('business');
  const answer = await qv2Here()
    .agentGet(agentId)
    .catch(() => null);
  const agent = answer && 'agent' in answer ? answer.agent : answer;
  if (agent?.id && here()) listAgent(agent);
}

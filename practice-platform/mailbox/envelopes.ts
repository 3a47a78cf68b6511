// Senders and recipients of emails.
import type { MailMessage } from '../../app/src/shared/records/panel.ts';
import type { Staff } from '../businesses/collection.ts';

export type Mail = MailMessage & { is_archived?: boolean };

export const mailAddressOf = (agentId: string) => `${agentId.replace('agent-', '')}@agents.practice.example`;

export function received(agent: Staff, from_name: string, from_email: string) {
  const address = mailAddressOf(agent.agent_id);
  return {
    ...agent,
    agent_email_address: address,
    direction: 'inbound',
    from_name,
    from_email,
    to: [address],
  };
}

export function sent(agent: Staff, to: string) {
  return {
    ...received(agent, agent.agent_name, mailAddressOf(agent.agent_id)),
    direction: 'outbound',
    is_read: true,
    to: to.split(/\s*,\s*/),
  };
}

// The agents' e-mail. What is sent goes nowhere but into the folder of sent mail.
import type { MailFolder, MailMessage } from '../../app/src/shared/records/panel.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { collection, staff, type Staff } from '../businesses/collection.ts';
import { asText, timeIn, timeNow, type Routes } from '../server/routes.ts';

type Mail = MailMessage & { is_archived?: boolean };

const isIncoming = (mail: Mail) => !mail.is_archived && mail.direction !== 'outbound';
const isUnread = (mail: Mail) => isIncoming(mail) && !mail.is_read;
const folders: Record<MailFolder, (mail: Mail) => boolean | undefined> = {
  all: (mail) => !mail.is_archived,
  inbox: isIncoming,
  unread: isUnread,
  sent: (mail) => !mail.is_archived && mail.direction === 'outbound',
  archived: (mail) => mail.is_archived,
};

export const mailAddressOf = (agentId: string) => `${agentId.replace('agent-', '')}@agents.practice.example`;

function received(agent: Staff, from_name: string, from_email: string) {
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

function sent(agent: Staff, to: string) {
  const address = mailAddressOf(agent.agent_id);
  return {
    ...received(agent, agent.agent_name, address),
    direction: 'outbound',
    is_read: true,
    to: to.split(/\s*,\s*/),
  };
}

export function mailboxRoutes(businesses: Businesses): Routes {
  const mails = collection<Mail>(businesses, {
    what: 'Message',
    listed: 'messages',
    atStart: (first, second) => [
      {
        id: 'mail-invoice',
        ...received(first, 'Northside Supplies', 'accounts@northside.example'),
        is_read: true,
        subject: 'Invoice 2041',
        occurred_at: timeIn(-52),
        text_body: 'Hello,\n\nLast month’s invoice is attached. It’s due in 14 days.',
        attachments: [{ filename: 'Invoice 2041.pdf' }],
      },
      {
        id: 'mail-offer',
        ...sent(first, 'Eva Stern <eva@customers.example>'),
        subject: 'Our offer for Saturday',
        occurred_at: timeIn(-26),
        text_body: 'Dear Ms. Stern,\n\nThanks for getting in touch. We can do Saturday for a total of 240.',
      },
      {
        id: 'mail-question',
        ...received(second, 'יואב כהן', 'yoav@customers.example'),
        is_read: false,
        subject: 'שעות פתיחה בחג',
        occurred_at: timeIn(-1),
        text_body: 'שלום,\n\nעד איזו שעה פתוח בערב החג?',
      },
    ],
  });

  return {
    'GET /api/agents/mailbox': (call) => {
      const { agent_id, folder = 'all', search = '' } = Object.fromEntries(call.query);
      const all = mails.all(call).toReversed();
      const own = all.filter((mail) => !agent_id || mail.agent_id === agent_id);
      const isFound = ({ subject, from_name, from_email, text_body }: Mail) =>
        [subject, from_name, from_email, text_body].join(' ').toLowerCase().includes(search.toLowerCase());
      const unreadOf = (id: string) => all.filter((mail) => mail.agent_id === id && isUnread(mail)).length;
      return {
        body: {
          messages: own.filter(folders[folder as MailFolder] ?? folders.all).filter(isFound),
          counts: { unread: own.filter(isUnread).length, archived: own.filter(folders.archived).length },
          agent_counts: Object.fromEntries(
            businesses.agentsOf(call).map(({ id }) => [id, { unread: unreadOf(id) }]),
          ),
        },
      };
    },
    'PATCH /api/agents/mailbox/{id}': (call) => mails.change(call),
    'POST /api/agents/{agent}/mailbox/send': (call) => {
      const { to, subject, body } = call.body;
      const from = staff(businesses.agentOf(call));
      return {
        body: mails.add(call, {
          ...sent(from, asText(to)),
          subject,
          text_body: body,
          occurred_at: timeNow(),
        }),
      };
    },
  };
}

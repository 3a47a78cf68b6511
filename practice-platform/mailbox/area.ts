// The agents' email. Sent mail isn't delivered: it only appears in the folder of sent mail.
import { randomUUID } from 'node:crypto';
import type { MailFolder } from '../../app/src/shared/records/panel.ts';
import { perBusiness, staff } from '../businesses/collection.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, limitOf, Refusal, timeNow, type Routes } from '../server/routes.ts';
import { received, sent, type Mail } from './envelopes.ts';
import { bakeryMail } from './ready-mail.ts';

const isIncoming = (mail: Mail) => !mail.is_archived && mail.direction !== 'outbound';
const isUnread = (mail: Mail) => isIncoming(mail) && !mail.is_read;
const folders: Record<MailFolder, (mail: Mail) => boolean | undefined> = {
  all: (mail) => !mail.is_archived,
  inbox: isIncoming,
  unread: isUnread,
  sent: (mail) => !mail.is_archived && mail.direction === 'outbound',
  archived: (mail) => mail.is_archived,
};

export function open({ businesses, server }: Ground) {
  const ofBakery = bakeryMail(server.address);
  /** Newest first. */
  const mailsOf = perBusiness(businesses, ({ id }) => (id === 'business-bakery' ? ofBakery : []));

  /** Adds an unread email for the bakery's manager. */
  function receiveMail(fields: Partial<Mail> = {}) {
    ofBakery.unshift({
      id: randomUUID(),
      ...received({ agent_id: 'agent-maya', agent_name: 'Maya' }, 'Rita Gomez', 'rita@customers.example'),
      subject: 'Two challahs for Friday',
      text_body: 'Hi,\n\nCould you set two challahs aside for Friday? I’ll come by before noon.\n\nRita',
      occurred_at: timeNow(),
      ...fields,
    });
  }

  const routes: Routes = {
    'GET /api/agents/mailbox': (call) => {
      const { agent_id, folder = 'all', search = '' } = Object.fromEntries(call.query);
      const all = mailsOf(call);
      const own = all.filter((mail) => !agent_id || mail.agent_id === agent_id);
      const isFound = ({ subject, from_name, from_email, to, text_body }: Mail) =>
        [subject, from_name, from_email, to, text_body]
          .join(' ')
          .toLowerCase()
          .includes(search.toLowerCase());
      const agentIds = [...new Set(all.map((mail) => mail.agent_id))].sort();
      const unreadOf = (id?: string) => all.filter((mail) => mail.agent_id === id && isUnread(mail)).length;
      return {
        body: {
          messages: own
            .filter(folders[folder as MailFolder] ?? folders.all)
            .filter(isFound)
            .slice(0, limitOf(call, 100)),
          counts: { unread: own.filter(isUnread).length, archived: own.filter(folders.archived).length },
          agent_counts: Object.fromEntries(agentIds.map((id) => [id, { unread: unreadOf(id) }])),
        },
      };
    },
    'PATCH /api/agents/mailbox/{id}': (call) => {
      const mail = mailsOf(call).find(({ id }) => id === call.ids.id);
      if (!mail) throw new Refusal(404, 'Message not found');
      return { body: Object.assign(mail, call.body, { id: mail.id }) };
    },
    'POST /api/agents/{agent}/mailbox/send': (call) => {
      const { to, subject, body } = call.body;
      const mail: Mail = {
        id: randomUUID(),
        ...sent(staff(businesses.agentOf(call)), asText(to)),
        subject: asText(subject),
        text_body: asText(body),
        occurred_at: timeNow(),
      };
      if (!mail.to?.every((one) => /\S@\S+\.\S/.test(one)))
        throw new Refusal(422, 'That isn’t an email address');
      mailsOf(call).unshift(mail);
      return { body: mail };
    },
    'POST /control/mail': onPress(() => receiveMail()),
  };

  const section = () => html`
    <h2>Mail</h2>
    <form method="post" action="/control/mail"><button>Send the bakery an email</button></form>
  `;

  return { routes, controls: { receiveMail }, section } satisfies Area;
}

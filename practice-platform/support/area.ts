// Questions to the support team, which answers within seconds.
import { practiceAccounts } from '../accounts/accounts.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { asText, Refusal, timeIn, timeNow, type Routes } from '../server/routes.ts';

const REPLY_AFTER = 3000;

interface Ticket {
  ticket_ref: string;
  category: string;
  subject: string;
  message: string;
  status: string;
  created_at: string;
  admin_reply: string;
  attachments: unknown;
}

const readyTickets = (): Ticket[] => {
  const ticket = (number: number, ticket: Partial<Ticket>): Ticket => ({
    ticket_ref: `QV-${number}`,
    category: 'general',
    subject: '',
    message: '',
    status: 'open',
    created_at: timeIn(-(1060 - number) * 40),
    admin_reply: '',
    attachments: [],
    ...ticket,
  });
  return [
    ticket(1058, {
      category: 'bug',
      subject: 'The order page shows yesterday’s bread',
      message: 'Customers see the old list until noon.',
      status: 'in_progress',
    }),
    ticket(1057, {
      category: 'feedback',
      subject: 'Print the week’s shifts',
      message: '[Priority: high] A page that fits on the wall of the bakery.',
      status: 'in_progress',
    }),
    ticket(1049, {
      category: 'billing',
      subject: 'An invoice with our VAT number',
      message: 'Where do I enter it?',
      status: 'answered',
      admin_reply: 'You can add it under Billing, in “Manage Subscription”. New invoices will show it.',
    }),
    ticket(1041, {
      category: 'feature',
      subject: 'קבלת תשלום בביט',
      message: 'הרבה לקוחות מבקשים לשלם כך.',
      status: 'done',
    }),
    ticket(1032, { category: 'done_for_you', subject: 'Our first website', status: 'closed' }),
    ticket(1020, {
      category: 'general',
      subject: 'Can two people use one account?',
      status: 'resolved',
      admin_reply: 'Yes. Open “Your systems” and share a system with them.',
    }),
  ];
};

export function open({ accounts: { accountOf } }: Ground) {
  const tickets = new Map([[practiceAccounts[0]!.id, readyTickets()]]);
  let lastNumber = 1058;
  let hasEnded = false;

  const routes: Routes = {
    'GET /api/auth/support': (call) => ({ body: { tickets: tickets.get(accountOf(call).id) ?? [] } }),
    'POST /api/auth/support': (call) => {
      const { id } = accountOf(call);
      const { category, subject, message, attachments } = call.body;
      if (!asText(subject)) throw new Refusal(422, 'A subject is required');
      const ticket: Ticket = {
        ticket_ref: `QV-${++lastNumber}`,
        category: asText(category),
        subject: asText(subject),
        message: asText(message),
        status: 'open',
        created_at: timeNow(),
        admin_reply: '',
        attachments: attachments ?? [],
      };
      tickets.set(id, [ticket, ...(tickets.get(id) ?? [])]);
      const admin_reply = 'Thanks for writing. We’re looking into it and will get back to you today.';
      setTimeout(() => {
        if (!hasEnded && ticket.category !== 'feedback')
          Object.assign(ticket, { status: 'answered', admin_reply });
      }, REPLY_AFTER).unref();
      return { body: { ticket_ref: ticket.ticket_ref } };
    },
  };
  return { routes, end: () => void (hasEnded = true) } satisfies Area;
}

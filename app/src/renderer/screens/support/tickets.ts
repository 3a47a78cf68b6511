// The owner's requests to the support team. The screens for help and suggestions read the same list.
import { parsed } from '../../../shared/json-text.ts';
import { orFound } from '../../shared/unanswered.ts';
import { asList, asRecord, asText, listIn, texts, type ScreenContext } from '../host/index.ts';

export interface SupportTicket {
  ticket_ref: string;
  subject: string;
  message: string;
  status: string;
  category: string;
  created_at: string;
  admin_reply: string;
  attachments: { name: string; data_url: string }[];
}

export const CATEGORIES = ['general', 'bug', 'billing', 'feature'] as const;
export type Category = (typeof CATEGORIES)[number];

/** Reads the tickets with their pictures. */
export const readTickets = async (ctx: ScreenContext): Promise<SupportTicket[]> =>
  listIn(await ctx.get('/api/auth/support'), 'tickets')
    .map(asRecord)
    .map(readTicket);

/** `before` holds the references of earlier tickets, to find the new one if the answer is lost. */
export function sendTicket(
  ctx: ScreenContext,
  ticket: Pick<SupportTicket, 'category' | 'subject' | 'message'>,
  before: string[],
) {
  const path = '/api/auth/support';
  return orFound(
    path,
    () => ctx.api('POST', path, ticket),
    async () => findTicket(await readTickets(ctx), ticket, before),
  );
}

/** Finds the ticket with this subject and message whose reference isn't in `before`. */
export const findTicket = (
  now: SupportTicket[],
  { subject, message }: Pick<SupportTicket, 'subject' | 'message'>,
  before: string[],
) =>
  now.find((one) => one.subject === subject && one.message === message && !before.includes(one.ticket_ref));

const readTicket = (ticket: Record<string, unknown>): SupportTicket => ({
  ...texts(ticket, 'ticket_ref', 'status', 'category', 'created_at', 'admin_reply'),
  // older tickets have other names for these two fields
  subject: asText(ticket.subject) || asText(ticket.title),
  message: asText(ticket.message) || asText(ticket.description),
  attachments: readAttachments(ticket.attachments),
});

/** Accepts only images contained in a data address, never a link. Some lists come as JSON text. */
export function readAttachments(given: unknown): SupportTicket['attachments'] {
  return asList(typeof given === 'string' ? parsed(given) : given)
    .map(asRecord)
    .map(({ name, data_url }) => ({ name: asText(name), data_url: asText(data_url) }))
    .filter(({ data_url }) => /^data:image\/[\w.+-]+;base64,/i.test(data_url));
}

/** Removes the priority with which some messages begin, and shortens the text. */
export function summaryOf(message: string): string {
  const text = message.replace(/^\[Priority:[^\]]*\]\s*/i, '').trim();
  return text.length > 120 ? `${text.slice(0, 120)}…` : text;
}

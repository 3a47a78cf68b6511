// Emails and text messages: their senders, their look, saved designs, and test messages to the owner.
import { randomUUID } from 'node:crypto';
import type { Errands } from '../../errands/errands.ts';
import { asText, Refusal, timeIn, type Call } from '../../server/routes.ts';
import { found } from '../contact-store.ts';
import type { Audience } from '../records.ts';
import type { Design } from './records.ts';

const sample: Record<string, string> = {
  first_name: 'Noa',
  full_name: 'Noa Cohen',
  email: 'noa.cohen@customers.example',
};

const filled = (text: string) => text.replace(/\{\{(\w+)\}\}/g, (mark, key: string) => sample[key] ?? mark);

export const preview = ({ body }: Call) => ({
  subject: filled(asText(body.subject)),
  html: `${filled(asText(body.body_html))}<p style="color:#777;font-size:12px">Olive Street Bakery, 12 Olive Street · <a href="https://bakery.example/unsubscribe">Unsubscribe</a></p>`,
});

export function saveDesign({ sends }: Audience, { body }: Call) {
  const { name, subject, body_html, body_text, email_options } = body;
  if (!asText(name).trim()) throw new Refusal(422, 'A name is required');
  const known = body.id ? found(sends.designs, asText(body.id)) : undefined;
  if (known && known.revision !== body.revision)
    throw new Refusal(409, 'This design was changed elsewhere. Choose it again to see the latest version.');
  const design: Design = {
    id: known?.id ?? `design-${randomUUID()}`,
    name: asText(name),
    revision: (known?.revision ?? 0) + 1,
    content: { subject, body_html, body_text, email_options },
  };
  sends.designs = [design, ...sends.designs.filter((one) => one !== known)];
  return { template: design };
}

/** Sends the owner a test message. A repeated request sends nothing more. */
export function sendTest({ sends }: Audience, { body }: Call, to: string, send: (text: string) => void) {
  const request = asText(body.request_id);
  const known = sends.tests.get(request);
  if (known) return known;
  const answer = { status: sends.isSuppressed ? 'suppressed' : 'queued', to };
  if (!sends.isSuppressed) send(`Test: ${asText(body.subject)}`);
  sends.tests.set(request, answer);
  return answer;
}

export const senders = ({ sends }: Audience) => ({
  senders: sends.mailSenders,
  email_usage: {
    used: { recipients: 1840, wire_bytes: 412_000_000 },
    allowance: { monthly_recipients: 10_000, monthly_bytes: 5_000_000_000 },
    resets_at: timeIn(24 * 11),
  },
});

export function connectGmail({ sends }: Audience, errands: Errands, owner: string) {
  const redirect_url = errands.begin({
    place: 'consent',
    what: 'Google',
    finish(email = owner) {
      const known = sends.gmail.find((one) => one.email === email);
      if (known) known.ready = true;
      else sends.gmail.push({ connection_id: `gmail-${randomUUID()}`, email, label: '', ready: true });
    },
  });
  return { redirect_url };
}

export function activateGmail({ sends }: Audience, { body }: Call) {
  const sender = sends.mailSenders.find(({ app_id }) => app_id === body.app_id);
  const connection = sends.gmail.find(({ connection_id }) => connection_id === body.connection_id);
  if (!sender || !connection) throw new Refusal(404, 'This Google account isn’t connected');
  if (!connection.ready) throw new Refusal(409, 'This Google account may not send email yet');
  if (body.accept_permission_based_sending !== true)
    throw new Refusal(422, 'Accept the terms of sending first');
  const keys = ['connection_id', 'sender_name', 'organization_name', 'postal_address'];
  Object.assign(sender, {
    ...{ ready: true, configured: true, provider: 'gmail_composio', sender_email: connection.email },
    configuration: Object.fromEntries(keys.map((key) => [key, asText(body[key])])),
  });
}

const MOST_NUMBERS = 1000;

export function smsNumbers({ sends }: Audience, { query }: Call) {
  const connection = found(sends.sms, query.get('connection_id') ?? '');
  if (connection.status !== 'active') throw new Refusal(409, 'Reconnect this account at Twilio first');
  return {
    senders: Array.from({ length: Math.min(connection.numbers, MOST_NUMBERS) }, (_, at) => ({
      from_number: `+1555${String(4_010_000 + at)}`,
      label: at ? `Store ${at}` : 'Bakery',
    })),
    has_more: connection.numbers > MOST_NUMBERS,
  };
}

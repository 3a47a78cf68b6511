// WhatsApp conversations: what the owner reads and writes, and what happens when a customer writes.
import { randomUUID } from 'node:crypto';
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { asText, Refusal, timeAt, timeNow } from '../server/routes.ts';
import { contains, reaches, sorted } from './contact-queries.ts';
import {
  addEvent,
  SECOND,
  type Audience,
  type Contact,
  type Conversation,
  type Message,
  type ReplyRule,
} from './records.ts';

const DELIVERED_AFTER = 2 * SECOND;
const READ_AFTER = 4 * SECOND;
/** These words opt a customer out before any reply rule applies. */
const OPT_OUT_WORDS = ['הסר', 'stop', 'unsubscribe'];

/** A message as the routes return it. Messages from the business become delivered, and later read. */
function messageRow({ at, failed, ...message }: Message, conversation: Conversation, contact: Contact) {
  const isOwn = message.direction === 'outbound';
  const age = Date.now() - at;
  const [isDelivered, isRead] = [age >= DELIVERED_AFTER, age >= READ_AFTER].map(
    (is) => isOwn && !failed && is,
  );
  return {
    ...message,
    created_at: timeAt(at),
    delivered_at: isDelivered ? timeAt(at + DELIVERED_AFTER) : '',
    read_at: isRead ? timeAt(at + READ_AFTER) : '',
    delivery_status: isOwn ? (failed ? 'failed' : isRead ? 'read' : isDelivered ? 'delivered' : 'sent') : '',
    delivery_error_message: failed ?? '',
    from_phone: contact.phone,
    phone_number_id: conversation.sender,
    message_id: `wamid.${message.id}`,
  };
}

const contactOf = ({ contacts }: Audience, { contact }: Conversation) => contacts.get(contact)!;

function conversationRow(audience: Audience, conversation: Conversation) {
  const contact = contactOf(audience, conversation);
  const { messages } = conversation;
  const rows = messages.slice(-3).map((message) => messageRow(message, conversation, contact));
  return {
    key: conversation.key,
    contact_name: contact.full_name,
    contact_phone: contact.phone,
    contact_email: contact.email,
    from_phone: contact.phone,
    latest_at: rows.at(-1)?.created_at ?? '',
    latest_text: rows.at(-1)?.text ?? '',
    latest_delivery_status: rows.at(-1)?.delivery_status ?? '',
    template_name: conversation.template_name,
    campaign_name: conversation.campaign_name,
    list_name: conversation.list_name,
    reply_count: messages.filter(({ direction }) => direction === 'inbound').length,
    has_unsubscribe: messages.some((message) => message.is_unsubscribe),
    recent_replies: rows,
  };
}

type Row = ReturnType<typeof conversationRow>;

const filters: Record<string, (row: Row) => boolean> = {
  all: () => true,
  replied: (row) => row.reply_count > 0,
  outbound: (row) => !row.reply_count,
  unsubscribed: (row) => row.has_unsubscribe,
  failed: (row) => row.latest_delivery_status === 'failed',
};

export function listConversations(audience: Audience, query: URLSearchParams) {
  const key = query.get('key');
  const found = audience.conversations
    .filter((one) => !key || one.key === key)
    .filter((one) => contains(contactOf(audience, one), query.get('search') ?? ''))
    .map((one) => conversationRow(audience, one));
  const counts = Object.fromEntries(
    Object.entries(filters).map(([name, holds]) => [name, found.filter(holds).length]),
  );
  const rows = found.filter(filters[query.get('filter') ?? 'all'] ?? filters.all!);
  const column = { name: 'contact_name', replies: 'reply_count' }[query.get('sort') ?? ''] ?? 'latest_at';
  const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit')) || 50];
  const conversations = sorted(rows, column, query.get('direction') ?? 'desc').slice(offset, offset + limit);
  return { conversations, count: rows.length, counts };
}

export function conversationWith({ conversations }: Audience, key: unknown): Conversation {
  const found = conversations.find((one) => one.key === key);
  if (!found) throw new Refusal(404, 'Conversation not found');
  return found;
}

/** The newest messages of a conversation, or those before the message `cursor`. The oldest comes first. */
export function listReplies(audience: Audience, query: URLSearchParams) {
  const conversation = conversationWith(audience, query.get('key'));
  const { messages } = conversation;
  const cursor = query.get('cursor');
  const end = cursor ? messages.findIndex(({ id }) => id === cursor) : messages.length;
  const start = Math.max(0, end - (Number(query.get('limit')) || 100));
  return {
    replies: messages
      .slice(start, end)
      .map((message) => messageRow(message, conversation, contactOf(audience, conversation))),
    has_more: start > 0,
    next_cursor: start > 0 ? messages[start]!.id : '',
  };
}

export function reply(audience: Audience, body: Record<string, unknown>) {
  const conversation = conversationWith(audience, body.key);
  if (conversation.openUntil < Date.now()) throw new Refusal(409, 'The WhatsApp reply window is closed');
  const request = asText(body.request_id);
  const sent =
    audience.replies.get(request) ?? addOwnMessage(audience, conversation, asText(body.text), 'manual');
  if (request) audience.replies.set(request, sent);
  return { message: { id: sent.id, status: 'sent' } };
}

function addOwnMessage(
  audience: Audience,
  conversation: Conversation,
  text: string,
  source: Message['source'],
  more: Partial<Message> = {},
): Message {
  const message: Message = { id: randomUUID(), direction: 'outbound', text, at: Date.now(), source, ...more };
  conversation.messages.push(message);
  const event = { channel: 'whatsapp_template', body: text, message: message.id } as const;
  addEvent(audience, conversation.contact, { ...event, kind: 'sent', status: 'sent', at: message.at });
  return message;
}

const mayWriteTo = (contact: Contact) => reaches(contact, 'whatsapp_template');

export function startFlow(audience: Audience, conversation: Conversation, id: unknown) {
  const flow = audience.workflows.find((one) => one.id === id);
  if (!flow || !['approved', 'active'].includes(flow.status))
    throw new Refusal(409, 'This flow isn’t approved');
  if (!mayWriteTo(contactOf(audience, conversation)))
    throw new Refusal(409, 'This contact opted out of WhatsApp messages');
  const text = `Hi ${contactOf(audience, conversation).first_name}, here is what you asked for.`;
  addOwnMessage(audience, conversation, text, 'workflow', { workflow_id: flow.id, workflow_name: flow.name });
  addEvent(audience, conversation.contact, {
    kind: 'workflows',
    at: Date.now(),
    title: flow.name,
    body: 'message_sent',
    channel: 'whatsapp_template',
  });
}

/** A customer writes: first the opt-out words apply, then the reply rules. */
export function hearCustomer(audience: Audience, conversation: Conversation, given: Partial<Message>) {
  const message: Message = {
    id: randomUUID(),
    direction: 'inbound',
    text: '',
    at: Date.now(),
    source: 'customer',
    ...given,
  };
  conversation.messages.push(message);
  conversation.openUntil = Date.now() + DAY_MS;
  addEvent(audience, conversation.contact, {
    kind: 'replies',
    at: message.at,
    body: message.text,
    channel: 'whatsapp_template',
  });
  const said = message.text.trim().toLowerCase();
  if (OPT_OUT_WORDS.includes(said)) return optOut(audience, conversation, message, '');
  const rules = audience.rules.filter((rule) => hears(rule, said, conversation));
  const rule = rules.find(({ action }) => action === 'unsubscribe') ?? rules[0];
  if (rule) apply(audience, conversation, message, rule);
}

const hears = (rule: ReplyRule, said: string, { sender }: Conversation) =>
  rule.enabled &&
  (!rule.phone_number_id || rule.phone_number_id === sender) &&
  rule.keywords.some((word) =>
    rule.match_mode === 'exact' ? said === word.toLowerCase() : said.includes(word.toLowerCase()),
  );

function tell(audience: Audience, event_type: string, contact: Contact, rule: string, text: string) {
  audience.ruleEvents.unshift({
    created_at: timeNow(),
    event_type,
    detail: { rule, phone: contact.phone, text },
  });
}

function optOut(audience: Audience, conversation: Conversation, message: Message, rule: string) {
  const contact = contactOf(audience, conversation);
  const before = { status: contact.status };
  message.is_unsubscribe = true;
  message.action_taken = 'unsubscribed';
  contact.status = 'unsubscribed';
  Object.assign(contact.consent, {
    whatsapp_opt_out: true,
    unsubscribed_at: timeNow(),
    unsubscribe_source: 'whatsapp_reply',
  });
  audience.changes.push({
    contact: contact.id,
    at: Date.now(),
    before,
    after: { status: contact.status, consent: { ...contact.consent } },
    actor_kind: 'contact',
    actor_id: contact.phone,
    source: 'whatsapp_reply',
  });
  tell(audience, 'unsubscribed', contact, rule, message.text);
}

function apply(audience: Audience, conversation: Conversation, message: Message, rule: ReplyRule) {
  if (rule.action === 'unsubscribe') return optOut(audience, conversation, message, rule.name);
  const contact = contactOf(audience, conversation);
  const isOut = !mayWriteTo(contact);
  if (rule.action === 'workflow') {
    const flow = audience.workflows.find(({ id }) => id === rule.target_id);
    if (flow && !isOut) startFlow(audience, conversation, flow.id);
    return tell(
      audience,
      flow && !isOut ? 'workflow_started' : 'workflow_unavailable',
      contact,
      rule.name,
      message.text,
    );
  }
  const list = audience.lists.find(({ id }) => id === rule.target_id);
  const joins = !!list && !isOut && !list.members.has(contact.id);
  if (joins) {
    list.members.add(contact.id);
    addEvent(audience, contact.id, { kind: 'lists', at: Date.now(), title: list.name });
  }
  tell(audience, joins ? 'list_joined' : 'list_unchanged', contact, rule.name, message.text);
}

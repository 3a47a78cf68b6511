// Reads the platform's records of conversations and messages, and labels their status.
import { asList, asNumber, asRecord, texts } from '../../../screens/host/index.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import type { Tone } from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Translate } from '../words.ts';

export type MediaPart = ReturnType<typeof readPart>;
const readPart = (value: unknown) => texts(value, 'url', 'type', 'caption', 'filename');

export type WhatsAppMessage = ReturnType<typeof readMessage>;

export function readMessage(value: unknown) {
  const { media, location, shared_contacts, is_unsubscribe, direction } = asRecord(value);
  return {
    ...texts(
      value,
      ...([
        'id',
        'text',
        'created_at',
        'delivered_at',
        'read_at',
        'delivery_status',
        'action_taken',
      ] as const),
      ...(['delivery_error_message', 'source', 'workflow_id', 'workflow_name', 'template_name'] as const),
      ...([
        'campaign_name',
        'campaign_id',
        'from_phone',
        'phone_number_id',
        'message_id',
        'content_source',
      ] as const),
    ),
    isOwn: direction === 'outbound',
    isUnsubscribe: is_unsubscribe === true,
    media: asList(media).map(readPart),
    location: location ? texts(location, 'name', 'address', 'latitude', 'longitude') : undefined,
    contacts: asList(shared_contacts).map((one) => ({
      name: texts(asRecord(one).name, 'formatted_name').formatted_name,
      phones: asList(asRecord(one).phones).map((phone) => texts(phone, 'phone').phone),
    })),
  };
}

export type WhatsAppConversation = ReturnType<typeof readConversation>;

function readConversation(value: unknown) {
  const { reply_count, has_unsubscribe, recent_replies } = asRecord(value);
  const record = texts(
    value,
    ...(['key', 'contact_name', 'contact_full_name', 'contact_first_name', 'contact_phone'] as const),
    ...([
      'contact_email',
      'from_phone',
      'latest_at',
      'latest_text',
      'template_name',
      'campaign_name',
    ] as const),
    ...(['list_name', 'latest_delivery_status', 'last_action_taken'] as const),
  );
  return {
    ...record,
    name:
      record.contact_name ||
      record.contact_full_name ||
      record.contact_first_name ||
      record.contact_phone ||
      record.from_phone ||
      record.contact_email ||
      '-',
    phone: record.from_phone || record.contact_phone,
    replyCount: asNumber(reply_count),
    hasUnsubscribed: has_unsubscribe === true,
    recent: asList(recent_replies).map(readMessage),
  };
}

export const FILTERS = ['all', 'replied', 'outbound', 'unsubscribed', 'failed'] as const;
export type ConversationFilter = (typeof FILTERS)[number];

export function readConversations(answer: unknown) {
  const { conversations, count, counts } = asRecord(answer);
  return {
    rows: asList(conversations).map(readConversation),
    count: asNumber(count),
    counts: Object.fromEntries(FILTERS.map((one) => [one, asNumber(asRecord(counts)[one])])) as Record<
      ConversationFilter,
      number
    >,
  };
}

const isFailedDeliveryStatus = (status: string) => /fail|error|^undelivered$/i.test(status);

interface State {
  label: string;
  tone: Tone;
}

export function conversationStatus(one: WhatsAppConversation, tx: Translate): State {
  if (one.hasUnsubscribed) return { label: tx('option.unsubscribed'), tone: 'amber' };
  if (isFailedDeliveryStatus(one.latest_delivery_status || one.last_action_taken))
    return { label: tx('conversations.failed'), tone: 'red' };
  return one.replyCount
    ? { label: tx('option.reply'), tone: 'blue' }
    : { label: tx('option.outbound'), tone: 'green' };
}

export function messageStatus(message: WhatsAppMessage, tx: Translate): State {
  const status = (message.delivery_status || message.action_taken).toLowerCase();
  if (message.isUnsubscribe) return { label: tx('option.removedFromList'), tone: 'amber' };
  if (!message.isOwn) return { label: tx('conversations.received'), tone: 'blue' };
  if (status === 'read' || message.read_at) return { label: tx('conversations.read'), tone: 'green' };
  if (status === 'delivered' || message.delivered_at)
    return { label: tx('conversations.delivered'), tone: 'blue' };
  if (status === 'sending' || status === 'unknown')
    return { label: tx('conversations.unconfirmed'), tone: 'amber' };
  if (isFailedDeliveryStatus(status) || message.delivery_error_message)
    return { label: tx('conversations.failed'), tone: 'red' };
  return status === 'queued'
    ? { label: tx('conversations.queued'), tone: 'amber' }
    : { label: tx('conversations.sent'), tone: 'green' };
}

/** Adds new messages, replaces changed ones, and sorts by time. What hasn't changed stays the same object. */
export function mergeMessages(shown: WhatsAppMessage[], arrived: WhatsAppMessage[]): WhatsAppMessage[] {
  const byId = new Map(shown.map((message) => [message.id, message]));
  let hasChanged = false;
  for (const message of arrived) {
    const known = byId.get(message.id);
    if (known && JSON.stringify(known) === JSON.stringify(message)) continue;
    byId.set(message.id, message);
    hasChanged = true;
  }
  if (!hasChanged) return shown;
  return [...byId.values()].sort((one, other) => serverMs(one.created_at) - serverMs(other.created_at));
}

const PLACEHOLDER = /^\[(image|video|audio|document|sticker)\]$/;

/** The text of a message. A placeholder such as "[image]" is left out if the media are there. */
export const textOf = ({ text, media }: WhatsAppMessage) =>
  media.length && (!text || PLACEHOLDER.test(text)) ? '' : text;

/** A message's text for the list of conversations, where "[image]" reads "Image". */
export function lineOf(text: string, say: Speech['say']): string {
  const kinds: Record<string, string> = {
    image: say('Image'),
    video: say('Video'),
    audio: say('Audio'),
    document: say('Document'),
    sticker: say('Sticker'),
  };
  return kinds[PLACEHOLDER.exec(text)?.[1] ?? ''] ?? text;
}

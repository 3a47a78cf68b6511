// The messages of a conversation: the platform's, and the owner's own copies until the platform has them.
import { asRecord, asText } from '../../host/index.ts';
import { firstText } from '../model/fields.ts';

export interface Message {
  /** The platform's id; empty if the platform gave none. */
  id: string;
  /** Identifies the message within the conversation. */
  key: string;
  role: 'user' | 'assistant';
  text: string;
  /** The run that wrote the message, if the message is a reply. */
  runId: string;
  /** The id of the request with which the message was sent. */
  requestId: string;
  /** When the message was written, in the platform's own format. */
  createdAt: unknown;
  state: '' | 'sending' | 'sent' | 'failed';
  /** Why sending failed. */
  trouble: string;
  /** The images sent with the message. Only set in the local copy, before the platform's copy arrives. */
  sent?: { imageRefs: string[] };
}

/** The local copy of a message that the owner sends, shown until the platform's copy arrives. */
export const ownMessage = (requestId: string, text: string, imageRefs: string[]): Message => ({
  id: `local:${requestId}`,
  key: requestId,
  role: 'user',
  text,
  runId: '',
  requestId,
  createdAt: new Date().toISOString(),
  state: 'sending',
  trouble: '',
  sent: { imageRefs },
});

/** Reads a message. Returns undefined for a message that is neither the owner's nor the agent's. */
export function readMessage(entry: unknown): Message | undefined {
  const message = asRecord(entry);
  const metadata = asRecord(message.metadata);
  const role = asText(message.role).toLowerCase() || 'assistant';
  if (role !== 'user' && role !== 'assistant') return undefined;
  const id = firstText(message.id, message.message_id);
  const requestId = firstText(message.client_request_id, metadata.client_request_id);
  const text = textOf(message);
  const isFailed = ['failed', 'error'].includes(asText(message.status));
  return {
    id,
    // a reply isn't identified by its request id: it may carry the id of the request that it answers
    key:
      (role === 'user' && requestId) || id || [role, asText(message.created_at), text.slice(0, 40)].join(':'),
    role,
    text,
    runId: firstText(message.run_id, metadata.run_id),
    requestId,
    createdAt: message.created_at ?? null,
    state: isFailed ? 'failed' : '',
    trouble: asText(message.error),
  };
}

function textOf({ content, text, message }: Record<string, unknown>): string {
  const given = [content, text, message].find((one) => typeof one === 'string');
  return typeof given === 'string' ? given : asText(asRecord(content).text);
}

/** Adds new messages, and replaces local ones by the platform's. Returns the same array if nothing is new. */
export function mergeMessages(held: Message[], incoming: Message[]): Message[] {
  const all = new Map(held.map((message) => [message.key, message]));
  let isNew = false;
  for (const message of incoming) {
    const known = all.get(message.key);
    if (known && !known.sent) continue;
    all.set(message.key, message);
    isNew = true;
  }
  return isNew ? [...all.values()] : held;
}

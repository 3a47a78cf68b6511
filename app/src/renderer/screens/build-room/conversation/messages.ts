// What was said in a conversation: the platform's messages, and the owner's own until the platform has them.
import { asRecord, asText } from '../../host/index.ts';
import { firstText } from '../model/fields.ts';

export interface Message {
  /** Empty for one that the platform gave none. */
  id: string;
  /** What tells it from all others in the conversation. */
  key: string;
  role: 'user' | 'assistant';
  text: string;
  /** Of a reply, the run that wrote it. */
  runId: string;
  /** The id of the request that brought it. */
  requestId: string;
  /** As the platform gave it. */
  createdAt: unknown;
  state: '' | 'sending' | 'sent' | 'failed';
  /** Why it failed. */
  trouble: string;
  /** Only the owner's own copy has what it was sent with. */
  sent?: { imageRefs: string[] };
}

/** The owner's own copy stands until the platform's comes. */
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

/** Nothing for what is neither the owner's nor the agent's. */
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
    // a reply may name the request that it answers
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

/**
 * New messages join at the end. Of one that is held, the first copy stays; only the owner's own gives its place to the
 * platform's. Answers the same list when nothing is new.
 */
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

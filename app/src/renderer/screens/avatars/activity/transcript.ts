// Reads an avatar's conversations, filters them, and writes them out as plain text.
import { serverMs } from '../../../shared/platform-time.ts';
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';
import { t } from '../words.ts';

/** Whether a conversation shows what was said, or what the avatar did. */
export type ConversationMode = 'transcript' | 'actions';

export interface Conversation {
  id: string;
  status: string;
  createdAt: string;
}

const readConversation = (value: unknown): Conversation => {
  const { id, status, created_at } = asRecord(value);
  return { id: asText(id), status: asText(status), createdAt: asText(created_at) };
};

/** `nextPage` is 0 if there are no more pages, or if the platform names a page that was already read. */
export function readPage(answer: unknown, page: number) {
  const next = asNumber(asRecord(answer).next_page);
  return {
    rows: listIn(answer, 'conversations').map(readConversation),
    nextPage: Number.isInteger(next) && next > page ? next : 0,
  };
}

/** Whether `detail`, the platform's answer, is about this conversation. */
export const isOf = (detail: unknown, { id }: Conversation) =>
  asText(asRecord(asRecord(detail).conversation).id) === id;

export interface ConversationFilter {
  /** One of the statuses, or "all". */
  status: string;
  /** Days such as "2026-05-01" in the owner's time zone, `to` included, or empty for no limit. */
  from: string;
  to: string;
}

export function passes({ status, createdAt }: Conversation, filter: ConversationFilter): boolean {
  if (filter.status !== 'all' && filter.status !== status) return false;
  if (!filter.from && !filter.to) return true;
  const at = serverMs(createdAt);
  if (!at) return false;
  const dayAfter = new Date(`${filter.to}T00:00`);
  dayAfter.setDate(dayAfter.getDate() + 1);
  return (
    (!filter.from || at >= new Date(`${filter.from}T00:00`).getTime()) &&
    (!filter.to || at < dayAfter.getTime())
  );
}

interface Turn {
  speaker: string;
  isVisitor: boolean;
  at: string;
  content: string;
}

/** What the visitor and the avatar said in a conversation. */
export const turnsOf = (detail: unknown): Turn[] =>
  asList(asRecord(detail).transcript)
    .map(asRecord)
    .filter(({ role, content }) => (role === 'user' || role === 'assistant') && typeof content === 'string')
    .map(({ role, content, timestamp }) => ({
      speaker: t(
        role === 'user' ? 'a:interactionCopy.conversationVisitor' : 'a:interactionCopy.conversationAvatar',
      ),
      isVisitor: role === 'user',
      at: asText(timestamp),
      content: asText(content),
    }));

export const transcriptText = (detail: unknown): string =>
  turnsOf(detail)
    .map(({ speaker, at, content }) => `${speaker}${at && ` (${at})`}\n${content}`)
    .join('\n\n');

/** The avatar's actions in a conversation; undefined if the platform doesn't have all of them. */
export function stepsOf(detail: unknown) {
  const { actions_status, actions } = asRecord(detail);
  if (actions_status !== 'complete') return undefined;
  return asList(actions).map((step) => texts(step, 'kind', 'status', 'timestamp'));
}

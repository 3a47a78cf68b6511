// Answers that the owner hasn't read yet: answers to commands from this page, and answers that came while the page was
// closed.
import { isOwnChat } from '../../../shared/own-chat.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { storeChoice, storedChoice, storedValue } from '../../shared/stored-choices.ts';
import { convLocal } from '../page/environment.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';
import { paintAll } from './board.ts';
import { lastActivity } from './event-lines.ts';
import { fieldsOf, isAnswer, listIn, type Fields } from './records.ts';
import { S } from './store.ts';

export interface Unread {
  agentId: string;
  convId: string;
  at: number;
  title: string;
  /** Number of messages in the conversation, if known. */
  n?: number;
}

/** The time until which the owner has read a conversation, and how many messages the conversation had then. */
interface ReadMark {
  at: number;
  n: number | null;
}

const SEEN_KEY = 'agentsLive.seen';
const SINCE_KEY = 'agentsLive.seenSince';
const KEPT = 30 * 24 * 3600_000;
const CHECKED_EVERY = 120_000;
const MOST_AT_ONCE = 3;

/** The unread answers. */
export const UNR = {
  list: new Map<string, Unread>(),
  seen: new Map<string, ReadMark>(),
  /** When this page was opened for the very first time, which is stored. Anything older counts as read. */
  since: 0,
  checked: new Map<string, number>(),
  busy: false,
  /** Id of the conversation that is open on this page. */
  shown: '',
};

export function unrInit() {
  const now = Date.now();
  UNR.seen = new Map(storedMarks().filter(([, { at }]) => now - at < KEPT));
  UNR.since = Number(storedChoice(SINCE_KEY)) || 0;
  if (UNR.since) return;
  UNR.since = now;
  storeChoice(SINCE_KEY, String(now));
}

function storedMarks(): [string, ReadMark][] {
  return Object.entries(fieldsOf(storedValue(SEEN_KEY))).flatMap(([id, mark]): [string, ReadMark][] => {
    if (typeof mark === 'number') return [[id, { at: mark, n: null }]];
    const { at, n } = fieldsOf(mark);
    return typeof at === 'number' ? [[id, { at, n: typeof n === 'number' ? n : null }]] : [];
  });
}

/** Marks a conversation as read until `at`, by default until now. `n` is its number of messages, if known. */
export function unrRead(convId: string, at = Date.now(), n: number | null = null) {
  if (!convId) return;
  const unread = UNR.list.get(convId);
  UNR.seen.set(convId, { at: Math.max(at, unread?.at ?? 0), n: n ?? unread?.n ?? null });
  storeChoice(SEEN_KEY, JSON.stringify(Object.fromEntries(UNR.seen)));
  if (!unread) return;
  UNR.list.delete(convId);
  paintAll();
}

const isSeen = (convId: string, at: number) =>
  at <= (UNR.seen.get(convId)?.at ?? UNR.since) || Date.now() - at > KEPT;

export function unrAdd(unread: Unread) {
  const { convId, at } = unread;
  if (!convId || convId === UNR.shown || isSeen(convId, at) || (UNR.list.get(convId)?.at ?? 0) >= at) return;
  UNR.list.set(convId, unread);
  paintAll();
}

/** An agent's unread answers, newest first. */
export const unrOf = (agentId: string) =>
  [...UNR.list.values()].filter((one) => one.agentId === agentId).sort((one, other) => other.at - one.at);

/** Looks for new answers of a few agents that were active since their last check. */
export async function unrCheck(now = Date.now()) {
  if (UNR.busy || convLocal() || document.hidden) return;
  UNR.busy = true;
  const checkedAt = (id: string) => UNR.checked.get(id) ?? 0;
  const due = S.vis
    .map(({ id }) => id)
    .filter((id) => {
      const active = lastActivity(id);
      return active > UNR.since && active > checkedAt(id) && now - checkedAt(id) > CHECKED_EVERY;
    })
    .sort((one, other) => checkedAt(one) - checkedAt(other))
    .slice(0, MOST_AT_ONCE);
  for (const agentId of due) {
    UNR.checked.set(agentId, Date.now());
    const answer = await Live.conversations(agentId).catch(() => undefined);
    const changed = listIn(answer, 'conversations').flatMap((row) => changedSince(agentId, row));
    for (const one of changed) if (!one.isQuick) unrAdd(one);
    const quick = changed.find(({ isQuick }) => isQuick);
    if (quick && (await endsInAnswer(quick))) unrAdd(quick);
  }
  UNR.busy = false;
}

interface Changed extends Unread {
  /** True if the change came so soon after the owner's last message that this message may be the only change. */
  isQuick: boolean;
}

/** A list with the conversation if something has happened in it that the owner hasn't seen; else an empty list. */
function changedSince(agentId: string, row: Fields): Changed[] {
  const convId = str(row.id);
  const at = serverMs(row.updated_at as string);
  const isFollowed = [...S.missions.values()].some(
    (mission) => !mission.finished && mission.convId === convId,
  );
  const known = UNR.seen.get(convId)?.n;
  const n = typeof row.messages_count === 'number' ? row.messages_count : undefined;
  const isAsLong = typeof known === 'number' && n !== undefined && n <= known;
  if (!isOwnChat(row) || isFollowed || isAsLong || isSeen(convId, at)) return [];
  const isQuick = at - serverMs(row.last_user_message_at as string) <= 3000;
  return [{ agentId, convId, at, title: str(row.title), n, isQuick }];
}

async function endsInAnswer({ agentId, convId }: Unread) {
  const messages = listIn(await Live.messages(agentId, convId).catch(() => undefined), 'messages');
  const last = messages.findLast((message) => message.role === 'user' || isAnswer(message));
  return last !== undefined && isAnswer(last);
}

/** Drops the answers of agents that no longer exist. */
export function forgetUnreadOfGone() {
  const gone = [...UNR.list.values()].filter(({ agentId }) => !S.byId.has(agentId));
  for (const { convId } of gone) UNR.list.delete(convId);
  if (gone.length) paintAll();
}

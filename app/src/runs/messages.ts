/**
 * Sends the owner's messages to agents: from the chat and its queue of waiting messages, from the launcher (the bar
 * that a global shortcut opens), and from the live team (the page that shows all agents at work). A message has an id
 * from the moment the owner presses "Send", and is sent even if its page is closed. Until the platform has accepted it,
 * it is stored on the disk with its files, to be given back if it never arrived.
 *
 * A message that is given back becomes a draft and keeps its id, so it can't be sent twice; see `draft-keeper.ts`, and
 * `returned-messages.ts` on the live team. Messages from before a restart are checked after the first view is shown
 * (`composer/messages-of-other-pages.ts`, `writing/sent-earlier.ts`): those that never arrived become drafts again.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sha256 } from '../foundation/file-digest.ts';
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { isLocked, readSealed, writeSealed } from '../foundation/sealed-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { answerTo } from '../platform/change-register.ts';
import { api, type CallOptions } from '../platform/client.ts';
import { platformNow } from '../platform/clock.ts';
import { isSince, rowSaying } from '../platform/traceable-writes.ts';
import { NO_ANSWER } from '../shared/no-answer.ts';
import type { Route } from '../shared/platform-path.ts';
import { BEGUN } from '../shared/records/chat.ts';

export interface OwnMessage {
  /** The id of the message's draft, or of what the message answers, such as a question. */
  id: string;
  /** The page that gives the text back after a failure. Empty if the text stays where it is, as in a queue. */
  writtenIn: 'chat' | 'team' | '';
  agentId: string;
  /** The conversation's id, or its temporary one (`BEGUN`). Empty for the agent's newest conversation. */
  conversation: string;
  business?: string;
  /** The owner's own text, without the content of files. */
  text: string;
  /** The page's records of the files, with the text that the platform has read in each. */
  files: object[];
}

interface Kept extends OwnMessage {
  /**
   * The id of the message's request in `change-register.ts`. Further tries keep it, so that the message isn't sent
   * twice.
   */
  change: string;
  /** A digest of the text and the conversation with which the message was last sent. */
  print: string;
  /** When the message was last sent, by the platform's clock. */
  leftAt: number;
  /** Whether the owner sends the message again after it was given back. */
  isAgain: boolean;
  /** When the text was given back to the owner, because the message wasn't accepted. */
  backAt?: number;
  /** The answer to a message that has begun a conversation. Kept until the page has read the new conversation's id. */
  answer?: Fields;
}

interface Leaving {
  message: Kept;
  answer: Promise<Fields>;
  /** The platform's id of the message, once the platform has answered. */
  row?: string;
}

/** How often, and how many times at most, the app asks whether a message from before its restart has arrived. */
const LOOKS_EVERY_MS = 3000;
const MOST_LOOKS = 8;
/** How long the answer or the failure of a sent message stays in memory, for pages that ask about the message. */
const ASKED_WITHIN_MS = 60_000;
const MOST_BACK = 50;

const all = new Map<string, Kept>();
const leaving = new Map<string, Leaving>();
let store: { file: string; earlier: string; secrets: SecretStorage } | undefined;
let isRead = false;

/** Sets where messages are stored. The file is read when it is first needed. */
export function openMessages(profile: string, secrets: SecretStorage) {
  const file = join(profile, 'messages.bin');
  store = { file, earlier: join(profile, 'team-messages.bin'), secrets };
  isRead = false;
  all.clear();
  leaving.clear();
}

function known(): typeof all {
  if (isRead || !store) return all;
  const { file, earlier, secrets } = store;
  if ([file, earlier].some((one) => isLocked(one, secrets))) return all;
  isRead = true;
  const newer = [...all]; // from before the file could be read
  all.clear();
  for (const one of asRecords(asFields(readSealed(file, secrets)).messages))
    all.set(textOrJson(one.id), one as unknown as Kept);
  for (const [id, one] of newer) all.set(id, one);
  if (existsSync(earlier)) importEarlier(asRecords(asFields(readSealed(earlier, secrets)).messages));
  return all;
}

/** Reads the file of an older version, which stored the live team's messages separately. */
function importEarlier(messages: Fields[]) {
  for (const { id, change, business, agentId, written, isUnsure } of messages as Record<string, string>[]) {
    const one = { id: id!, agentId: agentId!, conversation: '', business, text: written!, files: [] };
    const backAt = isUnsure ? Date.now() : undefined;
    const print = printOf(one, one.text);
    all.set(one.id, { ...one, writtenIn: 'team', change: change!, print, leftAt: 0, isAgain: false, backAt });
  }
  write();
  rmSync(store!.earlier, { force: true });
}

/** Stores the messages, except on a computer that can't encrypt. */
function write() {
  if (!store?.secrets.available()) return;
  const back = [...known().values()].filter(({ backAt }) => backAt);
  for (const { id } of back.slice(0, -MOST_BACK)) all.delete(id);
  writeSealed(store.file, store.secrets, { messages: [...all.values()] });
}

/** Forgets all messages at the sign-out. Messages that weren't sent yet are no longer sent. */
export function forgetMessages() {
  all.clear();
  leaving.clear();
  if (store) for (const file of [store.file, store.earlier]) rmSync(file, { force: true });
}

/**
 * Stores a message as soon as the owner presses "Send". A further try keeps the request's id (`change`), so it isn't
 * sent twice.
 */
export function keepMessage(message: OwnMessage) {
  const { change = message.id, print = '', leftAt = 0, backAt } = known().get(message.id) ?? {};
  all.set(message.id, { ...message, change, print, leftAt, isAgain: backAt !== undefined });
  write();
}

/** Adds the files of a stored message that were still being read when the owner pressed "Send". */
export function keepFiles(id: string, files: object[]) {
  const one = known().get(id);
  if (!one || one.backAt) return;
  one.files = files;
  write();
}

export const isKept = (id: string) => known().has(id);

/** The messages written in the page `writtenIn` whose result that page doesn't know yet. */
export const messagesOf = (writtenIn: OwnMessage['writtenIn']): OwnMessage[] =>
  [...known().values()].filter((one) => one.writtenIn === writtenIn && !one.backAt);

/** Forgets a message once the page has its result. If it wasn't accepted, keeps what identifies a further try. */
export function messageIsBack(id: string) {
  const one = known().get(id);
  if (!one) return;
  if (one.answer) all.delete(id);
  else Object.assign(one, { backAt: Date.now(), text: '', files: [] });
  write();
}

/** A digest of a message. All new conversations with an agent count as the same, since each try may begin one. */
const printOf = ({ agentId, conversation }: Pick<OwnMessage, 'agentId' | 'conversation'>, words: string) =>
  sha256(JSON.stringify([agentId, conversation.startsWith(BEGUN) ? '' : conversation, words.trim()]));

/**
 * Another try keeps the request's id (`change`), so that the message isn't sent twice, unless it has another text or
 * conversation.
 */
function updateChangeId(one: Kept, words: string) {
  const print = printOf(one, words);
  if (one.print && one.print !== print) one.change = randomUUID();
  one.print = print;
}

interface Delivery extends Pick<CallOptions, 'timeoutMs'> {
  path: Route;
  body: object;
  /** The text that will appear in the conversation. */
  words: string;
  /** Whether an answer means that the message was accepted. */
  isTaken?(answer: Fields): boolean;
}

/**
 * Sends a message and returns the platform's answer. `isAgain`: a further try of the same message. `gathered`, the
 * request's parts, may still be a promise, for which `endOfMessage` then waits too.
 */
export async function deliver(
  message: OwnMessage,
  gathered: Delivery | Promise<Delivery>,
): Promise<{ answer: Fields; isAgain: boolean }> {
  if (known().get(message.id)?.backAt !== undefined || !isKept(message.id)) keepMessage(message);
  const one = all.get(message.id)!;
  // the conversation may be known only now, after the message was stored
  one.conversation = message.conversation || one.conversation;

  const own: Leaving = { message: one, answer: leave(one, gathered) };
  leaving.set(one.id, own);
  try {
    const told = await own.answer;
    own.row = textOrJson(asRecords(told.messages).find(({ role }) => role === 'user')?.id);
    const { isTaken } = await gathered;
    if (!isTaken || isTaken(told)) accepted(one.id, told);
    else if (!one.writtenIn) messageIsBack(one.id);
    return { answer: told, isAgain: one.isAgain };
  } catch (failure) {
    if (!one.writtenIn) messageIsBack(one.id);
    throw failure;
  } finally {
    setTimeout(() => leaving.get(one.id) === own && leaving.delete(one.id), ASKED_WITHIN_MS).unref();
  }
}

async function leave(one: Kept, gathered: Delivery | Promise<Delivery>): Promise<Fields> {
  const { path, body, words, timeoutMs } = await gathered;
  updateChangeId(one, words);
  one.leftAt = platformNow();
  write();
  return api<Fields>('POST', path, body, { id: one.change, timeoutMs });
}

function accepted(id: string, { conversation, run_id, followup_run_id }: Fields) {
  const one = known().get(id);
  if (!one) return;
  const isNamed = one.writtenIn === 'chat' && one.conversation.startsWith(BEGUN) && conversation;
  if (isNamed) Object.assign(one, { text: '', files: [], answer: { conversation, run_id, followup_run_id } });
  else all.delete(id);
  write();
}

/**
 * The answer to a message, even after a restart. Undefined if the message never arrived, or was refused more than a
 * minute ago (`ASKED_WITHIN_MS`). Fails if it was refused within the last minute, or if its result can't be found out.
 */
export async function endOfMessage(id: string): Promise<Fields | undefined> {
  const here = leaving.get(id);
  if (here) return here.answer;
  const { answer, change = id } = known().get(id) ?? {};
  if (answer) return answer;
  for (let look = 1; ; look++) {
    try {
      const found = await answerTo(change);
      if (found) accepted(id, asFields(found));
      return found && asFields(found);
    } catch (failure) {
      if (look === MOST_LOOKS)
        throw Object.assign(new Error('Nobody can tell', { cause: failure }), { code: NO_ANSWER });
    }
    await pause(LOOKS_EVERY_MS);
  }
}

/** The ids of this computer's messages that the conversation has. Messages without a platform id are found by text. */
export function shownOf(agentId: string, conversation: string, messages: unknown): string[] {
  const rows = new Map(asRecords(messages).map((row) => [textOrJson(row.id), row]));
  const named = [...leaving].filter(([, { row }]) => row && rows.delete(row)).map(([id]) => id);
  const isUnnamed = (one: Kept) => one.leftAt > 0 && !one.backAt && !leaving.get(one.id)?.row;
  // also includes messages just sent: one that corrects a working agent is no longer stored, and its answer has no
  // message id
  const all = new Set([...known().values(), ...[...leaving.values()].map(({ message }) => message)]);
  const said = [...all].filter((one) => {
    if (!isUnnamed(one) || one.agentId !== agentId || one.conversation !== conversation) return false;
    const isNew = (row: Fields) => !row.created_at || isSince(row, one.leftAt);
    const row = rowSaying([...rows.values()], (words) => printOf(one, words) === one.print, isNew);
    return row && rows.delete(textOrJson(row.id));
  });
  return [...named, ...said.map(({ id }) => id)];
}

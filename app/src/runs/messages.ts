/**
 * What the owner has sent to agents, wherever it was written: in the chat, the launcher, a queue or on the live team. A
 * message has its id from the press to its end, and hangs on no page. Until it is accepted it stands on the disk with its
 * files, so that what surely never arrived comes back whole.
 *
 * `draft-keeper.ts`, and `same-message.ts` on the live team, give a draft that came back the id of its message, so that
 * sending it again is the same message. What an earlier start has sent is taken up once the first view stands
 * (`composer/taken-up.ts`, `writing/sent-earlier.ts`): what surely didn't arrive is a draft again.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sha256 } from '../foundation/file-digest.ts';
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { readSealed, writeSealed } from '../foundation/sealed-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { answerTo } from '../platform/change-register.ts';
import { api, type CallOptions } from '../platform/client.ts';
import { platformNow } from '../platform/clock.ts';
import { isSince, rowSaying } from '../platform/traceable-writes.ts';
import { NO_ANSWER } from '../shared/no-answer.ts';
import type { Route } from '../shared/platform-path.ts';
import { BEGUN } from '../shared/records/chat.ts';

export interface OwnMessage {
  /** Of its draft. What isn't written in a box is named for what it is about, such as the question that it answers. */
  id: string;
  /** Whose page gives its words back. Nobody's, where they stay until it has arrived, as in a queue. */
  writtenIn: 'chat' | 'team' | '';
  agentId: string;
  /** Its id, or what the window calls it until the platform has named it. Empty for whichever is the agent's newest. */
  conversation: string;
  business?: string;
  /** The owner's own words. */
  text: string;
  /** As the page knows them, with what the platform has read in each. */
  files: object[];
}

interface Kept extends OwnMessage {
  /** Its name on the way to the platform: that of its first try, as long as it says the same. */
  change: string;
  /** What it said when it left, and where. */
  print: string;
  /** By the platform's clock. */
  leftAt: number;
  /** It isn't its first try. */
  isAgain: boolean;
  /** It wasn't accepted, and since then its words are the owner's again. */
  backAt?: number;
  /** It was accepted and has begun a conversation. Until its page knows how that is called, it can't find what waits there. */
  answer?: Fields;
}

interface Leaving {
  message: Kept;
  answer: Promise<Fields>;
  /** Once it is answered: how the platform calls the message. */
  row?: string;
}

/** How often, and how many times, a start looks for what the one before has left on its way. */
const LOOKS_EVERY_MS = 3000;
const MOST_LOOKS = 8;
/** Other pages ask within this time what became of a message. */
const ASKED_WITHIN_MS = 60_000;
const MOST_BACK = 50;

const all = new Map<string, Kept>();
const leaving = new Map<string, Leaving>();
let store: { file: string; earlier: string; secrets: SecretStorage } | undefined;
let isRead = false;

/** Nothing is read before somebody asks. */
export function openMessages(profile: string, secrets: SecretStorage) {
  const file = join(profile, 'messages.bin');
  store = { file, earlier: join(profile, 'team-messages.bin'), secrets };
  isRead = false;
  all.clear();
  leaving.clear();
}

function known(): typeof all {
  if (isRead || !store) return all;
  isRead = true;
  const { file, earlier, secrets } = store;
  for (const one of asRecords(asFields(readSealed(file, secrets)).messages))
    all.set(textOrJson(one.id), one as unknown as Kept);
  if (existsSync(earlier)) takeOver(asRecords(asFields(readSealed(earlier, secrets)).messages));
  return all;
}

/** As the version before has stored what was sent from the live team. */
function takeOver(messages: Fields[]) {
  for (const { id, change, business, agentId, written, isUnsure } of messages as Record<string, string>[]) {
    const one = { id: id!, agentId: agentId!, conversation: '', business, text: written!, files: [] };
    const backAt = isUnsure ? Date.now() : undefined;
    const print = printOf(one, one.text);
    all.set(one.id, { ...one, writtenIn: 'team', change: change!, print, leftAt: 0, isAgain: false, backAt });
  }
  write();
  rmSync(store!.earlier, { force: true });
}

/** Where nothing can be encrypted, they last for this launch. */
function write() {
  if (!store?.secrets.available()) return;
  const back = [...all.values()].filter(({ backAt }) => backAt);
  for (const { id } of back.slice(0, -MOST_BACK)) all.delete(id);
  writeSealed(store.file, store.secrets, { messages: [...all.values()] });
}

/** The account ends here. What hasn't left stays. */
export function forgetMessages() {
  all.clear();
  leaving.clear();
  if (store) for (const file of [store.file, store.earlier]) rmSync(file, { force: true });
}

/** At the press, before anything is waited for. One that came back has its old id. */
export function keepMessage(message: OwnMessage) {
  const { change = message.id, print = '', leftAt = 0, backAt } = known().get(message.id) ?? {};
  all.set(message.id, { ...message, change, print, leftAt, isAgain: backAt !== undefined });
  write();
}

/** They were still being read when it was sent. */
export function keepFiles(id: string, files: object[]) {
  const one = known().get(id);
  if (!one || one.backAt) return;
  one.files = files;
  write();
}

export const isKept = (id: string) => known().has(id);

/** What isn't accepted yet and comes back to such a page. */
export const messagesOf = (writtenIn: OwnMessage['writtenIn']): OwnMessage[] =>
  [...known().values()].filter((one) => one.writtenIn === writtenIn && !one.backAt);

/** Its page has heard its end. Not accepted, it is a draft again or waits in a queue: only by what it is known again stays. */
export function messageIsBack(id: string) {
  const one = known().get(id);
  if (!one) return;
  if (one.answer) all.delete(id);
  else Object.assign(one, { backAt: Date.now(), text: '', files: [] });
  write();
}

/** Each new conversation with an agent is the same place: the earlier try may have begun one. */
const printOf = ({ agentId, conversation }: Pick<OwnMessage, 'agentId' | 'conversation'>, words: string) =>
  sha256(JSON.stringify([agentId, conversation.startsWith(BEGUN) ? '' : conversation, words.trim()]));

/**
 * The one rule for what is the same message once more: it has the same id, and still says the same in the same place. It
 * leaves under the name of its first try then, so that it isn't done twice.
 */
function nameAgain(one: Kept, words: string) {
  const print = printOf(one, words);
  if (one.print && one.print !== print) one.change = randomUUID();
  one.print = print;
}

interface Delivery extends Pick<CallOptions, 'timeoutMs'> {
  path: Route;
  body: object;
  /** As they will stand in the conversation. */
  words: string;
  /** Whether an answer says yes. */
  isTaken?(answer: Fields): boolean;
}

/**
 * Sends it, and answers as the platform does. `isAgain` says that it is a further try. What goes along may still be
 * gathered: for whoever asks what became of it, it is on its way already.
 */
export async function deliver(
  message: OwnMessage,
  gathered: Delivery | Promise<Delivery>,
): Promise<{ answer: Fields; isAgain: boolean }> {
  if (known().get(message.id)?.backAt !== undefined || !isKept(message.id)) keepMessage(message);
  const one = all.get(message.id)!;
  one.conversation = message.conversation || one.conversation; // it may have been found out since the press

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
  nameAgain(one, words);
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
 * What a message was answered, for who didn't send it, also after another start. Nothing if it surely didn't arrive; fails
 * where it was refused, or nobody can tell.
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

/**
 * Which messages from here stand in a conversation already, by their ids. The platform may show one before it answers, and
 * then only its words tell.
 */
export function shownOf(agentId: string, conversation: string, messages: unknown): string[] {
  const rows = new Map(asRecords(messages).map((row) => [textOrJson(row.id), row]));
  const named = [...leaving].filter(([, { row }]) => row && rows.delete(row)).map(([id]) => id);
  const isUnnamed = (one: Kept) => one.leftAt > 0 && !one.backAt && !leaving.get(one.id)?.row;
  // a correction that was taken is no longer kept, and its answer names no row
  const all = new Set([...known().values(), ...[...leaving.values()].map(({ message }) => message)]);
  const said = [...all].filter((one) => {
    if (!isUnnamed(one) || one.agentId !== agentId || one.conversation !== conversation) return false;
    const isNew = (row: Fields) => !row.created_at || isSince(row, one.leftAt);
    const row = rowSaying([...rows.values()], (words) => printOf(one, words) === one.print, isNew);
    return row && rows.delete(textOrJson(row.id));
  });
  return [...named, ...said.map(({ id }) => id)];
}

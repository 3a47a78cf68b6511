/**
 * Lists all changes (requests that write) that were sent to the platform and aren't answered yet, also on the disk, to
 * know them after a restart. A change stays in the list even if the page that asked for it is closed.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { sha256 } from '../foundation/file-digest.ts';
import { inTime } from '../foundation/in-time.ts';
import { asFields, type Fields } from '../foundation/outside-values.ts';
import { tellWindow } from '../foundation/event-hub.ts';
import { DAY_MS } from '../shared/durations.ts';
import { platformNow } from './clock.ts';
import type { Content } from './request-body.ts';
import { isDecision, messageIn, questionOf, tracedFields, type Sent } from './traceable-writes.ts';

/**
 * What happens if the same request is sent twice: "none" if it only reads, "same" if the result is the same (as when
 * something is stopped or set), "new" if something is done a second time.
 */
type Effect = 'none' | 'same' | 'new';

/** Routes that only the app's own background loops call, which handle lost answers themselves. */
const OWN_LOOPS = /^\/api\/(desktop|switching)\//;

function effectOf(method = 'GET', path: string): Effect {
  if (OWN_LOOPS.test(path) || ['GET', 'HEAD', 'ASK'].includes(method)) return 'none';
  return method === 'POST' ? 'new' : 'same';
}

export interface Change {
  id: string;
  /** Whether the id comes from the caller, which made the id when the owner pressed a button. */
  isNamed: boolean;
  effect: Effect;
  /** The value of the request's business header. */
  business: string;
  /** The fragment of the request's address ("#…"), which tells apart records that share one path. */
  about: string;
  sent: Sent;
  /** A digest of the request's content, by which the same change is recognised when it is sent again. */
  print: string;
  /** When the change was sent, in milliseconds since 1970 by the computer's clock. */
  sentAt: number;
  /** The same moment as `sentAt`, by the platform's clock. */
  leftAt: number;
  /**
   * Finds out on the platform whether the change was done. Returns what the lost answer would have contained, or
   * undefined if it wasn't done. Missing for changes that can't be found there.
   */
  lookUp?(): Promise<object | undefined>;
}

/** A change that is about to be sent. */
export interface NewChange extends Change {
  /** Computes `print` with an earlier change's id. If it equals that change's `print`, both have the same content. */
  printFor(id: string): string;
}

/** A complete answer, which can be given to several callers. */
export interface WholeAnswer {
  status: number;
  statusText: string;
  headers: Headers;
  bytes: ArrayBuffer;
}

export interface Underway extends Change {
  /** "left": sent, the answer may still come. "unsure": none will. "done": answered after its callers had gone. */
  state: 'left' | 'unsure' | 'done';
  /** The number of callers that wait for the answer. */
  listeners: number;
  /** The id of the visit (one opening of a screen) that waits for the answer. */
  visit?: string;
  /** Whether the time limit of one of the callers has passed. */
  isLate: boolean;
  /** Whether the change was sent before the app was restarted, so that the owner doesn't know its result. */
  isInherited?: boolean;
  answer?: WholeAnswer;
  over: Promise<void>;
  end(): void;
}

/** A change as it is stored on the disk. `fields` are the values by which the change can be found on the platform. */
export interface StoredChange extends Pick<
  Change,
  'id' | 'isNamed' | 'effect' | 'business' | 'about' | 'print' | 'sentAt' | 'leftAt'
> {
  path: string;
  anyBusiness?: boolean;
  fields?: Fields;
}

/** The result of a change whose id came from the caller, who may ask for it later, even after a restart. */
export type Outcome = 'done' | 'refused';

interface RegisterContent {
  changes: StoredChange[];
  outcomes: [id: string, outcome: Outcome][];
}

export interface RegisterStore {
  /** Undefined while the content can't be decrypted yet. */
  read(): RegisterContent | undefined;
  write(content: RegisterContent): void;
  clear(): void;
  /** Makes `lookUp` for a change that was read from the disk. */
  lookUp(change: Change): Change['lookUp'];
}

const MOST_OUTCOMES = 200;
const MOST_STORED = 200;
/** Stored changes that were sent longer ago than this are ignored after a restart. */
const LONGEST_STORED_MS = 7 * DAY_MS;

/**
 * Maps ids to the changes without an answer, and to those whose answer no caller has got yet. In the order of sending.
 */
const held = new Map<string, Underway>();
const outcomes = new Map<string, Outcome>();
let store: RegisterStore | undefined;
/** The store whose file hasn't been read yet. Until then nothing is written, which would replace that file. */
let unread: RegisterStore | undefined;

/** Sets the store. Its file isn't read before the first change, so that the start isn't slowed down. */
export const openRegister = (opened: RegisterStore) => void (store = unread = opened);

function all(): typeof held {
  if (unread) loadStored(unread);
  return held;
}

function loadStored({ read, lookUp }: RegisterStore) {
  const stored = read();
  if (!stored) return;
  unread = undefined;
  const newer = { changes: [...held], outcomes: [...outcomes] }; // from before the file could be read
  held.clear();
  outcomes.clear();
  const { changes, outcomes: ended } = stored;
  for (const [id, outcome] of ended) outcomes.set(id, outcome);
  for (const { path, fields, anyBusiness, ...kept } of changes) {
    if (Date.now() - kept.sentAt > LONGEST_STORED_MS) continue;
    const change: Change = { ...kept, sent: { path, fields: fields ?? {}, anyBusiness } };
    if (fields) change.lookUp = lookUp(change); // without these values the change can't be found on the platform
    held.set(change.id, { ...underway(change), state: 'unsure', isInherited: true });
  }
  for (const [id, change] of newer.changes) {
    held.set(id, change);
    outcomes.delete(id);
  }
  for (const [id, outcome] of newer.outcomes) outcomes.set(id, outcome);
}

/** Forgets all changes at the sign-out. */
export function forgetChanges() {
  for (const { end } of all().values()) end();
  all().clear();
  outcomes.clear();
  store?.clear();
}

/**
 * The change that a request makes; undefined if it only reads. `named` is the id that the caller has given the change,
 * the same for another try. Without an id, another try is recognised by its content.
 */
export function changeOf(
  method: string | undefined,
  { pathname: path, hash: about }: URL,
  headers: Headers,
  content: Content,
  named?: string,
): NewChange | undefined {
  const effect = effectOf(method, path);
  if (effect === 'none') return undefined;
  const text = textOf(content);
  const sent = {
    path,
    anyBusiness: headers.get('x-business-id') === '',
    get fields() {
      return fieldsIn(text); // parsed only when needed, since the text can be long
    },
  };
  const own = named ?? randomUUID();
  const printFor = (salt: string) => sha256(`${salt} ${messageIn(sent) ?? text}`);
  return {
    id: own,
    isNamed: named !== undefined,
    effect,
    business: headers.get('x-business-id') ?? '',
    about,
    sent,
    printFor,
    get print() {
      return printFor(own);
    },
    sentAt: 0,
    leftAt: 0,
  };
}

function fieldsIn(text: string): Fields {
  try {
    return asFields(JSON.parse(text));
  } catch {
    return {};
  }
}

/** To recognise a repeated change, only this many bytes at the beginning of its files are compared. */
const HEAD = 1_000_000;

const headOf = (data: Uint8Array | undefined) => Buffer.from(data?.subarray(0, HEAD) ?? []).toString();

function textOf({ json, body, form }: Content): string {
  if (body instanceof Uint8Array) return headOf(body);
  if (!form) return body ?? JSON.stringify(json) ?? '';
  const said = (value: (typeof form)[number][1]) =>
    typeof value === 'string' ? value : [value.name, value.data?.length, headOf(value.data)].join(' ');
  return form.map(([name, value]) => `"${name}":${said(value)}`).join('\n');
}

function underway(change: Change): Underway {
  let end = () => {};
  const over = new Promise<void>((resolve) => (end = resolve));
  const { id, isNamed, effect, business, about, sent, print, sentAt, leftAt, lookUp } = change;
  return {
    ...{ id, isNamed, effect, business, about, sent, print, sentAt, leftAt, lookUp, over, end },
    state: 'left',
    listeners: 0,
    isLate: false,
  };
}

/** Registers a change as sent. Call this right before sending it. */
export function noteSent(change: Change): Underway {
  Object.assign(change, { sentAt: Date.now(), leftAt: platformNow() });
  const one = underway(change);
  all().set(one.id, one);
  outcomes.delete(one.id); // the result of an earlier try no longer counts
  if (isStored(one)) write();
  return one;
}

/** Notes that a change was answered. If no caller waits for the answer any more, the answer is kept for a while. */
export function noteAnswer(one: Underway, answer?: WholeAnswer) {
  const isDone = !answer || answer.status < 400;
  if (all().get(one.id) !== one) return;
  if (one.isNamed) noteOutcome(one.id, isDone ? 'done' : 'refused');
  Object.assign(one, { state: 'done', answer });
  if (!isDone || one.listeners || !answer) return removeChange(one);
  one.end();
  write();
  setTimeout(() => removeChange(one), ALIKE_MS).unref();
  // the window may show data from before the change, so its views have to read theirs again
  if (one.isLate) tellWindow('platform:outdated');
}

/** Notes that a change was sent, but no answer will come. */
export function noteLost(one: Underway) {
  if (all().get(one.id) !== one) return;
  one.state = 'unsure';
  one.end();
}

/** Removes a change from the register, since its result is known or no longer matters. */
export function removeChange(one: Underway) {
  one.end();
  if (all().get(one.id) !== one) return;
  all().delete(one.id);
  if (isStored(one)) write();
}

/**
 * Call this when a screen shows that a change was done, so that the owner isn't asked before a similar one is sent.
 * `place` is the path to which the change was sent, with its fragment.
 */
export function settleChange(place: string) {
  for (const one of all().values())
    if (one.state !== 'left' && one.sent.path + one.about === place) removeChange(one);
}

/** After this time a request with the same content counts as a new change, not as another try. */
export const ALIKE_MS = 5 * 60_000;

/** The earlier tries of a change that must not be done twice. Different ids from callers mean different changes. */
export const triesBefore = (next: NewChange): Underway[] =>
  next.effect === 'new' ? [...all().values()].filter((one) => isSameChange(one, next)) : [];

function isSameChange(earlier: Underway, next: NewChange): boolean {
  if (earlier.id === next.id) return true;
  if (earlier.effect !== 'new' || (earlier.isNamed && next.isNamed)) return false;
  if (placeOf(earlier) !== placeOf(next)) return false;
  return isDecision(next.sent.path) || earlier.print === next.printFor(earlier.id);
}

/** Whether the answer to an earlier try also answers the next one. False if one approves and the other rejects. */
export const saysTheSame = (earlier: Underway, next: NewChange): boolean =>
  earlier.id === next.id || earlier.sent.path === next.sent.path;

/** What a change is about, as a text to compare. Approving a request gives the same text as rejecting it. */
function placeOf({ sent: { path }, business, about }: Change): string {
  // requests from the live team's page name the main business "default", those from all other pages name none for it
  const ofBusiness = isDecision(path) || business === 'default' ? '' : business;
  return `${ofBusiness} ${questionOf(path)}${about}`;
}

const isOnItsWay = ({ state }: Underway) => state === 'left';

export const areUnderway = () => [...all().values()].some(isOnItsWay);

/** How long the app waits for answers before it quits. Changes without an answer are handled after the next start. */
const ANSWERS_WITHIN_MS = 8000;
/** After an answer, wait this long, in case the code that got the answer sends another change. */
const NEXT_STEP_MS = 100;

/** Call this before signing out or quitting. Resolves when all changes are answered, or after some seconds. */
export const answersInTime = () => inTime(ANSWERS_WITHIN_MS, allAnswered());

async function allAnswered() {
  while (areUnderway()) {
    await Promise.all([...all().values()].filter(isOnItsWay).map(({ over }) => over));
    await pause(NEXT_STEP_MS);
  }
}

/** If a change can't be found on the platform after this time, it wasn't done. */
const SHOWN_WITHIN_MS = 15_000;

/** Maps the ids of changes to their results. "left": unknown. Changes that surely weren't done are missing. */
export async function outcomesOf(ids: string[]): Promise<Record<string, Outcome | 'left'>> {
  const found = ids.map(async (id) => {
    const isLeft = all().get(id)?.state === 'left';
    const answer = isLeft ? 'left' : await answerTo(id).catch(() => 'left' as const);
    const outcome = answer === 'left' ? answer : outcomes.get(id);
    return outcome ? [[id, outcome] as const] : [];
  });
  return Object.fromEntries((await Promise.all(found)).flat());
}

/**
 * The answer to the change with this id, even after a restart. Waits if it may still come. Undefined if the change
 * surely wasn't done. Fails if that can't be found out.
 */
export async function answerTo(id: string): Promise<object | undefined> {
  const one = all().get(id);
  if (one?.state === 'left') await one.over;
  const isHeard = one?.answer && one.answer.status < 400;
  const found = isHeard
    ? JSON.parse(Buffer.from(one.answer!.bytes).toString() || '{}')
    : all().has(id) && (await one?.lookUp?.());
  if (found) {
    if (all().has(id)) noteOutcome(id, 'done'); // the register is empty if the owner has signed out meanwhile
    removeChange(one!);
    return found;
  }
  if (all().has(id) && !(one?.lookUp && Date.now() - one.sentAt > SHOWN_WITHIN_MS))
    throw new Error('it may still be done');
  return outcomes.get(id) === 'done' ? {} : undefined;
}

function noteOutcome(id: string, outcome: Outcome) {
  outcomes.delete(id);
  outcomes.set(id, outcome);
  const [oldest = ''] = outcomes.keys();
  if (outcomes.size > MOST_OUTCOMES) outcomes.delete(oldest);
}

/** Whether the change is stored on the disk. Changes that may be repeated freely needn't be stored. */
const isStored = ({ effect, isNamed }: Change) => effect === 'new' || isNamed;

function write() {
  const kept = [...all().values()].filter((one) => isStored(one) && one.state !== 'done');
  if (unread) return;
  store?.write({
    changes: kept
      .slice(-MOST_STORED)
      .map(({ id, isNamed, effect, business, about, print, sentAt, leftAt, sent }) => ({
        ...{ id, isNamed, effect, business, about, print, sentAt, leftAt },
        ...{ path: sent.path, anyBusiness: sent.anyBusiness, fields: tracedFields(sent) },
      })),
    outcomes: [...outcomes],
  });
}

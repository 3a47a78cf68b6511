/**
 * Every change that is on its way to the platform, from the moment before it leaves until its answer is here. It stands on
 * the disk, so that the next start knows what this one never heard of. Once it has left, it hangs on nobody: who asked may
 * be gone, and its answer is heard all the same.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { sha256 } from '../foundation/file-digest.ts';
import { inTime } from '../foundation/in-time.ts';
import { asFields, type Fields } from '../foundation/outside-values.ts';
import { tellWindow } from '../foundation/event-hub.ts';
import { platformNow } from './clock.ts';
import type { Content } from './request-body.ts';
import { isDecision, messageIn, questionOf, tracedFields, type Sent } from './traceable-writes.ts';

/**
 * What a call does: nothing, the same however often it comes (such as what stops, pauses or sets something), or something
 * new each time.
 */
export type Effect = 'none' | 'same' | 'new';

/** Own loops know by themselves what was done. */
const OWN_LOOPS = /^\/api\/(desktop|switching)\//;

function effectOf(method = 'GET', path: string): Effect {
  if (OWN_LOOPS.test(path) || ['GET', 'HEAD', 'ASK'].includes(method)) return 'none';
  return method === 'POST' ? 'new' : 'same';
}

export interface Change {
  id: string;
  /** Its id was made at the press. */
  isNamed: boolean;
  effect: Effect;
  /** As in the header that it leaves with. */
  business: string;
  /** The one among many things of its route that it is about, as the fragment of its address says. */
  about: string;
  sent: Sent;
  /** Tells it from others that are sent to the same place, without saying what it holds. */
  print: string;
  /** In milliseconds since 1970, by the computer's clock. */
  sentAt: number;
  /** The same by the platform's. */
  leftAt: number;
  /**
   * Only where the platform shows what became of it: answers what the lost answer would have said, and nothing if it
   * wasn't done.
   */
  lookUp?(): Promise<object | undefined>;
}

/** A change whose words are at hand, so that it can be compared with an earlier one. */
export interface NewChange extends Change {
  printFor(id: string): string;
}

/** A whole answer, for as many as want to hear it. */
export interface WholeAnswer {
  status: number;
  statusText: string;
  headers: Headers;
  bytes: ArrayBuffer;
}

export interface Underway extends Change {
  /** "left": its answer may still come. "unsure": it won't. "done": it came, and nobody was there to hear it. */
  state: 'left' | 'unsure' | 'done';
  /** Who still waits for its answer. */
  listeners: number;
  /** In which it was begun, or is waited for since. */
  visit?: string;
  /** Somebody has waited for as long as they could. */
  isLate: boolean;
  /** An earlier start has left it: the owner has heard nothing of it yet. */
  isInherited?: boolean;
  answer?: WholeAnswer;
  over: Promise<void>;
  end(): void;
}

/** As it stands on the disk. What the platform shows later is kept with the words by which it is found. */
export interface StoredChange extends Pick<
  Change,
  'id' | 'isNamed' | 'effect' | 'business' | 'about' | 'print' | 'sentAt' | 'leftAt'
> {
  path: string;
  anyBusiness?: boolean;
  fields?: Fields;
}

/** What became of a change that has a name: for who asks later, also after another start. */
export type Outcome = 'done' | 'refused';

export interface RegisterContent {
  changes: StoredChange[];
  outcomes: [id: string, outcome: Outcome][];
}

export interface RegisterStore {
  read(): RegisterContent;
  write(content: RegisterContent): void;
  clear(): void;
  /** For a change that an earlier start has left. */
  lookUp(change: Change): Change['lookUp'];
}

const MOST_OUTCOMES = 200;
const MOST_STORED = 200;
/** Nobody comes back to what is older. */
const LONGEST_STORED_MS = 7 * 24 * 60 * 60_000;

/** By id, in the order in which they left. */
const held = new Map<string, Underway>();
const outcomes = new Map<string, Outcome>();
let store: RegisterStore | undefined;
/** What the start before has left there. */
let unread: RegisterStore | undefined;

/** Nothing is read before the first change: the start doesn't wait for it. */
export const openRegister = (opened: RegisterStore) => void (store = unread = opened);

function all(): typeof held {
  if (unread) takeUp(unread);
  return held;
}

function takeUp({ read, lookUp }: RegisterStore) {
  unread = undefined;
  const { changes, outcomes: ended } = read();
  for (const [id, outcome] of ended) outcomes.set(id, outcome);
  for (const { path, fields, anyBusiness, ...kept } of changes) {
    if (Date.now() - kept.sentAt > LONGEST_STORED_MS) continue;
    const change: Change = { ...kept, sent: { path, fields: fields ?? {}, anyBusiness } };
    if (fields) change.lookUp = lookUp(change); // without its words it would never be found
    held.set(change.id, { ...underway(change), state: 'unsure', isInherited: true });
  }
}

/** The account ends here. */
export function forgetChanges() {
  for (const { end } of all().values()) end();
  all().clear();
  outcomes.clear();
  store?.clear();
}

/**
 * Nothing for a call that changes nothing. `named` is an id that was made at the press, and is the same for each further
 * try; without one, tries are known by what they send.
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
      return fieldsIn(text); // seldom asked for, and long with a picture inside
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

/** Enough of a long file to tell it from another. */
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

/** Call it right before the change leaves. */
export function leaves(change: Change): Underway {
  Object.assign(change, { sentAt: Date.now(), leftAt: platformNow() });
  const one = underway(change);
  all().set(one.id, one);
  outcomes.delete(one.id); // what an earlier try was answered says nothing of this one
  if (isStored(one)) write();
  return one;
}

/** The answer is here. It is kept for a while where nobody was there to hear it. */
export function isAnswered(one: Underway, answer?: WholeAnswer) {
  const isDone = !answer || answer.status < 400;
  if (all().get(one.id) !== one) return;
  if (one.isNamed) noteOutcome(one.id, isDone ? 'done' : 'refused');
  Object.assign(one, { state: 'done', answer });
  if (!isDone || one.listeners || !answer) return take(one);
  one.end();
  write();
  setTimeout(() => take(one), ALIKE_MS).unref();
  if (one.isLate) tellWindow('platform:outdated'); // what is shown was read before it
}

/** It left, and no answer will come any more. */
export function isLost(one: Underway) {
  if (all().get(one.id) !== one) return;
  one.state = 'unsure';
  one.end();
}

/** Nobody needs to ask about it again. */
export function take(one: Underway) {
  one.end();
  if (all().get(one.id) !== one) return;
  all().delete(one.id);
  if (isStored(one)) write();
}

/** The owner sees by now that it was done: the next one like it needs no question. `place` is its path, with its fragment. */
export function settleChange(place: string) {
  for (const one of all().values())
    if (one.state !== 'left' && one.sent.path + one.about === place) take(one);
}

/** After this long, the same words are meant anew. */
export const ALIKE_MS = 5 * 60_000;

/** The earlier tries of a change. One with another name is another change, whatever it says. */
export const triesBefore = (next: NewChange): Underway[] =>
  next.effect === 'new' ? [...all().values()].filter((one) => isSameChange(one, next)) : [];

function isSameChange(earlier: Underway, next: NewChange): boolean {
  if (earlier.id === next.id) return true;
  if (earlier.effect !== 'new' || (earlier.isNamed && next.isNamed)) return false;
  if (placeOf(earlier) !== placeOf(next)) return false;
  return isDecision(next.sent.path) || earlier.print === next.printFor(earlier.id);
}

/** Of two tries: whether the answer of the first is the answer to the next. A yes is none to a no. */
export const saysTheSame = (earlier: Underway, next: NewChange): boolean =>
  earlier.id === next.id || earlier.sent.path === next.sent.path;

/** A yes and a no are sent to one place, and may be given from a list over all businesses. */
function placeOf({ sent: { path }, business, about }: Change): string {
  const ofBusiness = isDecision(path) || business === 'default' ? '' : business; // the live team names the main one
  return `${ofBusiness} ${questionOf(path)}${about}`;
}

const isOnItsWay = ({ state }: Underway) => state === 'left';

export const areUnderway = () => [...all().values()].some(isOnItsWay);

/** An answer that isn't here by then is looked up, or asked about, at the next start. */
const ANSWERS_WITHIN_MS = 8000;
/** From an answer until the next call of the same work leaves. */
const NEXT_STEP_MS = 100;

/** For what ends the session or the app: resolves once nothing is on its way any more, or after some seconds. */
export const answersInTime = () => inTime(ANSWERS_WITHIN_MS, allAnswered());

async function allAnswered() {
  while (areUnderway()) {
    await Promise.all([...all().values()].filter(isOnItsWay).map(({ over }) => over));
    await pause(NEXT_STEP_MS);
  }
}

/** After this long, what the platform doesn't show wasn't done. */
const SHOWN_WITHIN_MS = 15_000;

/** What became of changes that were named: "left" while nobody knows. One that isn't there surely wasn't done. */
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
 * What a named change was answered, for who asks later, also after another start. Waits while it is on its way. Nothing if
 * it surely wasn't done; fails while nobody can tell.
 */
export async function answerTo(id: string): Promise<object | undefined> {
  const one = all().get(id);
  if (one?.state === 'left') await one.over;
  const isHeard = one?.answer && one.answer.status < 400;
  const found = isHeard
    ? JSON.parse(Buffer.from(one.answer!.bytes).toString() || '{}')
    : all().has(id) && (await one?.lookUp?.());
  if (found) {
    if (all().has(id)) noteOutcome(id, 'done'); // not for the next account
    take(one!);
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

/** What leaves the same behind needs no question after another start. */
const isStored = ({ effect, isNamed }: Change) => effect === 'new' || isNamed;

function write() {
  const kept = [...all().values()].filter((one) => isStored(one) && one.state !== 'done');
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

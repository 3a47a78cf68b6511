/**
 * A change whose answer never came may have been done. The next one to the same place in the same business isn't sent
 * before the owner has decided, whichever screen it comes from.
 */
import { setTimeout } from 'node:timers/promises';
import { asFields, type Fields } from '../foundation/outside-values.ts';
import { tellWindow } from '../foundation/event-hub.ts';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER, NOT_ARRIVED } from '../shared/no-answer.ts';
import type { UnansweredWrite } from '../shared/records/problem.ts';
import { hasEffect, isHarmless } from './harmless-writes.ts';
import type { Content } from './request-body.ts';
import { isSame, questionOf, type Sent } from './traceable-writes.ts';

/** A place and a business; what is sent there anew is done anew. */
export type Place = string & { readonly place: unique symbol };

/** A change that does something each time it is sent. */
export interface Write {
  place: Place;
  sent: Sent;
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

interface Unsure extends Write {
  question?: Promise<boolean>;
}

/** True when it is to be done again. */
type Question = (write: UnansweredWrite) => Promise<boolean>;

/** With these in their names, requests are told from their own repetitions by the platform. */
const NAMING_FIELD = /"(client_)?request_(id|key)"\s*:|"(draft|client_message)_id"\s*:/;
const NAMING_HEADERS = ['x-generation-request-id', 'idempotency-key', 'x-idempotency-key'];

/** What no connection was made for. */
const NEVER_LEFT =
  /^(ECONNREFUSED|ENOTFOUND|EAI_\w+|ENETUNREACH|ENETDOWN|EHOSTUNREACH|EHOSTDOWN|EADDRNOTAVAIL|UND_ERR_CONNECT_TIMEOUT|ERR_TLS_\w+|ERR_SSL_\w+|CERT_\w+|\w+_CERT(_\w+)?|UNABLE_TO_\w+)$/;

/** What has become of an earlier try can't be read. */
const UNKNOWN = {};

const unsure = new Map<Place, Unsure>();
let askOwner: Question = () => Promise.resolve(false);

export const askAboutRepetition = (question: Question) => void (askOwner = question);
export const forgetUnanswered = () => unsure.clear();

/**
 * Nothing for a request that the platform knows again, and for one that leaves the same behind however often it comes.
 * Where one route serves many things, the fragment of the address names the one that this is about. It never leaves.
 */
export function writeOf(
  method: string | undefined,
  { pathname: path, hash: about }: URL,
  headers: Headers,
  content: Content,
): Write | undefined {
  if (method !== 'POST' || isHarmless(path)) return undefined;
  const text = textOf(content);
  if (NAMING_HEADERS.some((name) => headers.has(name)) || NAMING_FIELD.test(text)) return undefined;
  const question = questionOf(path);
  // a question has an id of its own, and may be answered from a list over all businesses
  const business = question === path ? (headers.get('x-business-id') ?? '') : '';
  // the live team names the main one
  const place = `${business === 'default' ? '' : business} ${question}${about}` as Place;
  const sent = {
    path,
    anyBusiness: headers.get('x-business-id') === '',
    get fields() {
      return fieldsIn(text); // seldom asked for, and long with a picture inside
    },
  };
  return { place, sent, sentAt: 0, leftAt: 0 };
}

function fieldsIn(text: string): Fields {
  try {
    return asFields(JSON.parse(text));
  } catch {
    return {};
  }
}

function textOf({ json, body, form }: Content): string {
  if (form) return form.map(([name]) => `"${name}":`).join();
  if (body instanceof Uint8Array) return Buffer.from(body.subarray(0, 1_000_000)).toString();
  return body ?? JSON.stringify(json) ?? '';
}

/**
 * Fails when the owner wants to look first. Answers what was done already where the same was sent before, and is found by
 * now.
 */
export async function mayBeSent({ place, sent }: Write): Promise<object | undefined> {
  const earlier = unsure.get(place);
  if (!earlier) return undefined;
  const found = await earlier.lookUp?.().catch((thrown: unknown) => {
    if (isAway(thrown)) throw thrown; // this wouldn't get through either
    return UNKNOWN;
  });
  if (!earlier.lookUp || found === UNKNOWN) await askFirst(earlier);
  const isFound = found !== undefined && found !== UNKNOWN;
  if (isFound && earlier.sent.path !== sent.path)
    throw failure('The first decision has arrived', DECIDED_BEFORE);
  if (unsure.get(place) === earlier) unsure.delete(place);
  return isFound && isSame(earlier.sent, sent) ? found : undefined;
}

async function askFirst(earlier: Unsure) {
  earlier.question ??= askOwner({ sentAt: earlier.sentAt }).finally(() => delete earlier.question);
  if (await earlier.question) return;
  tellWindow('platform:unsure');
  throw failure('An earlier try may have been done', CHECK_FIRST);
}

/** The owner sees by now that it was done: the next one like it needs no question. */
export function settleWrite(path: string) {
  for (const place of unsure.keys()) if (place.endsWith(` ${path}`)) unsure.delete(place);
}

/** The failure of a change, told apart: one that never left stays as it is. */
export function endOf({ pathname }: URL, write: Write | undefined, thrown: unknown): unknown {
  const { name, code, cause } = Object(thrown) as { name?: string; code?: string; cause?: { code?: string } };
  if (name === 'AbortError' || code === NO_ANSWER || NEVER_LEFT.test(cause?.code ?? '')) return thrown;
  if (write) unsure.set(write.place, { ...write });
  if (!write?.lookUp && hasEffect(pathname)) tellWindow('platform:unsure');
  // a deadline that has passed is still told by the failure's name
  return Object.assign(failure('No answer came', NO_ANSWER, thrown), name && { name });
}

/** A busy platform may still be at it. */
const LOOKS_AFTER_MS = [0, 1500, 4000];

/** What the lost answer would have said. Fails with `end`, or says that nothing was done where that is seen. */
export async function lostAnswer({ place, lookUp }: Write, end: unknown): Promise<object> {
  let failed = end;
  for (const ms of lookUp ? LOOKS_AFTER_MS : []) {
    await setTimeout(ms);
    const found = await lookUp?.().catch(() => UNKNOWN);
    if (found && found !== UNKNOWN) {
      unsure.delete(place);
      return found;
    }
    failed = found ? end : failure('It has not arrived', NOT_ARRIVED, end);
  }
  if (lookUp) tellWindow('platform:unsure');
  throw failed;
}

/** Nothing gets through to the platform. */
const isAway = (thrown: unknown) => thrown instanceof TypeError;

const failure = (message: string, code: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code });

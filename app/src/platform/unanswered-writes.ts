/**
 * A change whose answer never came may have been done. The next one to the same place in the same business isn't sent
 * before the owner has decided, whichever screen it comes from.
 */
import { tellWindow } from '../foundation/event-hub.ts';
import { CHECK_FIRST, NO_ANSWER } from '../shared/no-answer.ts';
import type { UnansweredWrite } from '../shared/records/problem.ts';
import { hasEffect, isHarmless } from './harmless-writes.ts';
import type { Content } from './request-body.ts';

/** A place and a business; what is sent there anew is done anew. */
export type Place = string & { readonly place: unique symbol };

interface Unsure extends UnansweredWrite {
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

const unsure = new Map<Place, Unsure>();
let askOwner: Question = () => Promise.resolve(false);

export const askAboutRepetition = (question: Question) => void (askOwner = question);
export const forgetUnanswered = () => unsure.clear();

/**
 * Where a request does something each time it is sent. Nothing for one that the platform knows again, and for one that
 * leaves the same behind however often it comes.
 */
export function placeOf(
  method: string | undefined,
  { pathname }: URL,
  headers: Headers,
  content: Content,
): Place | undefined {
  if (method !== 'POST' || isHarmless(pathname)) return undefined;
  if (NAMING_HEADERS.some((name) => headers.has(name)) || NAMING_FIELD.test(textOf(content)))
    return undefined;
  return `${headers.get('x-business-id') ?? ''} ${pathname}` as Place;
}

function textOf({ json, body, form }: Content): string {
  if (form) return form.map(([name]) => `"${name}":`).join();
  if (body instanceof Uint8Array) return Buffer.from(body.subarray(0, 1_000_000)).toString();
  return body ?? JSON.stringify(json) ?? '';
}

/** Fails when the owner wants to look first. */
export async function mayBeSent(place: Place) {
  const earlier = unsure.get(place);
  if (!earlier) return;
  earlier.question ??= askOwner({ sentAt: earlier.sentAt }).finally(() => delete earlier.question);
  if (!(await earlier.question)) {
    tellWindow('platform:unsure');
    throw failure('An earlier try may have been done', CHECK_FIRST);
  }
  if (unsure.get(place) === earlier) unsure.delete(place);
}

/** The owner sees by now that it was done: the next one like it needs no question. */
export function settleWrite(path: string) {
  for (const place of unsure.keys()) if (place.endsWith(` ${path}`)) unsure.delete(place);
}

/** The failure of a change, told apart: one that never left stays as it is. */
export function endOf({ pathname }: URL, place: Place | undefined, sentAt: number, thrown: unknown): unknown {
  const { name, code, cause } = Object(thrown) as { name?: string; code?: string; cause?: { code?: string } };
  if (name === 'AbortError' || code === NO_ANSWER || NEVER_LEFT.test(cause?.code ?? '')) return thrown;
  if (place) unsure.set(place, { sentAt });
  if (hasEffect(pathname)) tellWindow('platform:unsure');
  // a deadline that has passed is still told by the failure's name
  return Object.assign(failure('No answer came', NO_ANSWER, thrown), name && { name });
}

const failure = (message: string, code: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code });

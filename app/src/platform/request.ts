/** Sends all requests of the main process. The owner's session and the business's id go only to the platform. */
import Agent from 'undici/lib/dispatcher/agent.js'; // the whole package takes four times as much time and memory
import { tellWindow } from '../foundation/event-hub.ts';
import { asFields } from '../foundation/outside-values.ts';
import { lookupOutside } from '../foundation/public-host.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { apiBase } from './address.ts';
import { callerGone } from './caller.ts';
import { businessHeader } from './business-scope.ts';
import { changeOf, type Change } from './change-register.ts';
import { answeredBefore, sendChange } from './changing.ts';
import { noteTimeOf } from './clock.ts';
import { noteRequest } from './early-answers.ts';
import { sentMethod } from '../shared/records/screen.ts';
import { followNetwork } from './network.ts';
import { encodeBody, sendable, type Body, type Content } from './request-body.ts';
import { isSince, traceOf, type Look } from './traceable-writes.ts';

export const SESSION_COOKIE = 'qve2_session';

const MOST_REDIRECTS = 10;

export interface RequestOptions extends Content {
  /** The request's method, GET if missing. See `Method`. */
  method?: string;
  /** Further headers. A business header here replaces the usual one. */
  headers?: Record<string, string>;
  /** False for a request without the business header. */
  business?: boolean;
  /** False to get a redirect as the answer instead of following it. The answer's `ok` is then false. */
  follow?: boolean;
  /** Called before a redirect is followed. Throws if the redirect may not lead to this address. */
  checkRedirect?(address: string): unknown;
  /**
   * Refuses to connect to the local network, except to the platform. For addresses that `liesHere` has found to be on
   * the internet: their names may lead elsewhere by now, so `lookupOutside` checks again when connecting.
   */
  staysOutside?: boolean;
  /** Aborts the request. Without a signal the request has no time limit, see `abortable`. */
  signal?: AbortSignal;
  /** For a request that writes: an id made when the owner pressed the button. Each further try has the same id. */
  id?: string;
  /** For a request that writes and gets no answer: finds out whether the platform has done it. See `Change`. */
  lookUp?: Change['lookUp'];
  /** Whether the request is made before anything needs its answer, to start faster, see `early-answers.ts`. */
  early?: boolean;
}

export interface Limits {
  /** After this time the call fails with a `TimeoutError`. The call has no time limit if this is missing or 0. */
  timeoutMs?: number;
  /** Makes the call fail with an `AbortError`. */
  signal?: AbortSignal;
}

let dispatcher: Agent | undefined;
let outsideDispatcher: Agent | undefined;
const patient = { headersTimeout: 0, bodyTimeout: 0 };

/** Prepares the connections to the platform. Streams may be silent for longer than Node's limit of 300 s. */
export function openPlatformClient() {
  dispatcher = new Agent(patient);
  outsideDispatcher = undefined;
}

const dispatcherOutside = () =>
  (outsideDispatcher ??= new Agent({ ...patient, connect: { lookup: lookupOutside } }));

/** Requests a path of the platform. Resolves for any status. The caller must read the body or cancel it. */
export function request(path: string, options: RequestOptions = {}): Promise<Response> {
  return requestAddress(apiBase() + path, options);
}

/** Requests a full address. Session and business are sent only if the address belongs to the platform. */
export async function requestAddress(address: string, options: RequestOptions = {}): Promise<Response> {
  if (!isPlatformAddress(address)) return requestOutside(address, options);
  if (!options.early) noteRequest(options.method ?? 'GET', address);
  const headers = headersOf(options, options.business === false ? {} : businessHeader());
  const secret = loadSessionSecret();
  if (secret) headers.set('Cookie', `${SESSION_COOKIE}=${secret}`);
  const isRead = ['GET', 'HEAD'].includes(options.method ?? 'GET');
  const answer = (isRead ? send : change)(new URL(address), headers, options);
  return noteTimeOf(await followNetwork(answer, isThere));
}

/** Resolves if the platform answers, with any status. */
async function isThere() {
  const signal = AbortSignal.timeout(LOOK_LIMIT_MS);
  const answer = await request('/api/auth/me', { business: false, signal, early: true });
  await answer.body?.cancel();
}

/** Requests a full address without session and business. */
export async function requestOutside(address: string, options: RequestOptions = {}): Promise<Response> {
  return send(new URL(address), headersOf(options, {}), options);
}

export function isPlatformAddress(address: string): boolean {
  return URL.canParse(address) && new URL(address).origin === new URL(apiBase()).origin;
}

function headersOf({ headers: own = {} }: RequestOptions, business: Record<string, string>) {
  const headers = new Headers(business);
  for (const [name, value] of Object.entries(own)) headers.set(name, value);
  return headers;
}

interface Hop {
  address: URL;
  method: string;
  headers: Headers;
  body?: Body;
}

async function change(address: URL, headers: Headers, options: RequestOptions): Promise<Response> {
  const { method, signal } = options;
  const next = changeOf(method, address, headers, options, options.id);
  if (!next) return send(address, headers, options);
  // only for changes that would be done twice: all others can simply be sent again if no answer comes
  if (next.effect === 'new') next.lookUp = options.lookUp ?? byTrace(next);
  const patiently = <Result>(question: Promise<Result>) => withoutDeadline(signal, question);
  const before = await answeredBefore(next, { signal, patiently });
  if (before) return before;
  const answer = await sendChange(next, signal, (own) => send(address, headers, { ...options, signal: own }));
  if (callerGone() && CHANGED_SINCE.includes(answer.status)) tellOutdated(address.pathname);
  return answer;
}

/** With these statuses the platform says that the record is gone, or has changed since the page read it. */
const CHANGED_SINCE = [404, 409, 410, 412];
const TOLD_FOR_MS = 60_000;
const told = new Map<string, number>();

/**
 * Tells the window's views to read their data again. At most once a minute for each path: some views send a change
 * whenever they read, and if that is refused each time, they would read forever.
 */
function tellOutdated(path: string) {
  if (Date.now() - (told.get(path) ?? 0) < TOLD_FOR_MS) return;
  told.set(path, Date.now());
  tellWindow('platform:outdated');
}

const LOOK_LIMIT_MS = 10_000;

/** Makes the function that finds out whether a change was done. Undefined if the platform doesn't show such changes. */
export function byTrace(change: Change): Change['lookUp'] {
  const trace = traceOf(change.sent.path);
  if (!trace) return undefined;
  const look: Look = async (path) => {
    const { business, sent } = change;
    const headers: Record<string, string> = business || sent.anyBusiness ? { 'X-Business-Id': business } : {};
    const signal = AbortSignal.timeout(LOOK_LIMIT_MS);
    const answer = await request(path, { business: false, headers, signal, early: true });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`GET ${path} -> ${answer.status}`);
    return {
      answer: asFields(JSON.parse(text)),
      isNew: (row) => isSince(row, change.leftAt),
    };
  };
  return () => trace(change.sent, look);
}

async function send(address: URL, headers: Headers, options: RequestOptions): Promise<Response> {
  const { method: wanted = 'GET', follow = true, signal } = options;
  const method = sentMethod(wanted);
  const always = { signal, redirect: 'manual', duplex: 'half' };
  let hop: Hop = { address, method, headers, body: encodeBody(options, headers) };
  for (let redirects = 0; ; redirects++) {
    const isHeldOutside = options.staysOutside && !isPlatformAddress(hop.address.href);
    const init = {
      ...always,
      dispatcher: isHeldOutside ? dispatcherOutside() : dispatcher,
      method: hop.method,
      headers: hop.headers,
      body: sendable(hop.body),
    };
    const answer = await fetch(hop.address, init as RequestInit);
    const next = follow && redirects < MOST_REDIRECTS && nextHop(hop, answer);
    if (!next) return answer;
    await answer.body?.cancel();
    await options.checkRedirect?.(next.address.href);
    hop = next;
  }
}

/**
 * The next request after a redirect; undefined if it isn't followed. Another origin gets only requests that read, with
 * none of our headers but `Accept`. If it redirects back to the platform, the other headers stay left out. After a
 * change, a GET request follows only on status 303, which means that the change was done.
 */
function nextHop(hop: Hop, { status, headers }: Response): Hop | undefined {
  const place = [301, 302, 303, 307, 308].includes(status) && headers.get('location');
  if (!place || !URL.canParse(place, hop.address)) return undefined;
  const address = new URL(place, hop.address);
  if (!/^https?:$/.test(address.protocol)) return undefined;

  const stays = address.origin === hop.address.origin;
  const reads = hop.method === 'GET' || hop.method === 'HEAD';
  if (!reads && status !== 303) return stays && status >= 307 ? { ...hop, address } : undefined;
  const kept = new Headers([...hop.headers].filter(([name]) => stays || name === 'accept'));
  for (const ofBody of ['content-type', 'content-length', 'content-range']) kept.delete(ofBody);
  return { address, method: reads ? hop.method : 'GET', headers: kept };
}

/** Signals of calls whose time limit is stopped while the owner answers a question. */
const waiting = new WeakSet<AbortSignal>();

async function withoutDeadline<Result>(signal: AbortSignal | undefined, question: Promise<Result>) {
  if (signal) waiting.add(signal);
  try {
    return await question;
  } finally {
    if (signal) waiting.delete(signal);
  }
}

/** Runs `work`, and stops it with a "TimeoutError" after the time limit or an "AbortError" if the caller aborts. */
export async function abortable<Result>(
  { signal, timeoutMs = 0 }: Limits,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const stop = new AbortController();
  const abort = () => stop.abort();
  function expire() {
    if (waiting.has(stop.signal)) timer = setTimeout(expire, timeoutMs);
    else stop.abort(new DOMException('The platform did not answer in time', 'TimeoutError'));
  }
  let timer = timeoutMs > 0 ? setTimeout(expire, timeoutMs) : undefined;
  signal?.addEventListener('abort', abort);
  if (signal?.aborted) abort();
  try {
    return await work(stop.signal);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

/** The one way from here to the platform: every call carries the session and the business it belongs to. */
import type { Agent } from 'undici';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { apiBase } from './address.ts';
import { businessHeader } from './business-scope.ts';

export { apiBase };

export const SESSION_COOKIE = 'qve2_session';

const MOST_REDIRECTS = 5;

export interface CallOptions {
  /** Win over the business header: the whole account is asked with `X-Business-Id` empty. */
  headers?: Record<string, string>;
  /** No deadline when missing or 0. Passing it fails with a `TimeoutError`. */
  timeoutMs?: number;
  /** Fails the call with an `AbortError`. */
  signal?: AbortSignal;
}

/** The platform refused. A call that never got an answer fails with another error, which has no status. */
export class PlatformError extends Error {
  readonly status: number;
  /** The parsed answer. */
  readonly data: unknown;

  constructor(fallback: string, status: number, data: unknown) {
    const { detail } = Object(data) as { detail?: unknown };
    super(typeof detail === 'string' && detail ? detail : fallback);
    this.status = status;
    this.data = data;
  }
}

let dispatcher: Agent | undefined;

/** Node gives up after 300 s of silence; event streams and waiting polls are silent for longer. */
export async function openPlatformClient() {
  const { default: undici } = await import('undici'); // large: it is read while the browser starts
  dispatcher = new undici.Agent({ headersTimeout: 0, bodyTimeout: 0 });
}

/** `Answer` says which fields the caller reads; the platform decides what is really there. */
export function api<Answer = unknown>(
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
  path: string,
  body?: unknown,
  { headers, ...limits }: CallOptions = {},
): Promise<Answer> {
  return abortable(limits, async (signal) => {
    const json = body === undefined ? undefined : JSON.stringify(body);
    const type = json === undefined ? undefined : { 'Content-Type': 'application/json' };
    const answer = await send(path, { method, body: json, signal }, { ...type, ...headers });
    const text = await answer.text();
    const data = text ? parsed(text, { raw: text }) : {};
    if (!answer.ok) throw new PlatformError(`${method} ${path} -> ${answer.status}`, answer.status, data);
    return data as Answer;
  });
}

export function apiUpload<Answer = unknown>(
  path: string,
  filename: string,
  buffer: Uint8Array<ArrayBuffer>,
  contentType: string,
  fields: Record<string, string> = {},
  { signal }: Pick<CallOptions, 'signal'> = {},
): Promise<Answer> {
  return abortable({ signal }, async (signal) => {
    const form = new FormData();
    form.append('file', new Blob([buffer], { type: contentType }), filename);
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    const answer = await send(path, { method: 'POST', body: form, signal });
    const data = parsed(await answer.text(), {});
    if (!answer.ok) throw new PlatformError(`upload ${path} -> ${answer.status}`, answer.status, data);
    return data as Answer;
  });
}

/** The file as a data address; empty when the platform refuses it or it is empty. */
export async function apiDataUrl(path: string, mime = 'image/jpeg'): Promise<string> {
  const answer = await send(path, {});
  if (!answer.ok) {
    await answer.body?.cancel();
    return '';
  }
  const bytes = Buffer.from(await answer.arrayBuffer());
  return bytes.length ? `data:${mime};base64,${bytes.toString('base64')}` : '';
}

/** One request with session and business. For this room only; others use the calls above. */
export async function send(path: string, init: RequestInit, own: Record<string, string> = {}) {
  const headers = new Headers(businessHeader());
  for (const [name, value] of Object.entries(own)) headers.set(name, value);
  const secret = loadSessionSecret();
  if (secret) headers.set('Cookie', `${SESSION_COOKIE}=${secret}`);

  const request = { ...init, headers, redirect: 'manual', dispatcher } as RequestInit;
  let address = new URL(apiBase() + path);
  for (let redirects = 0; ; redirects++) {
    const answer = await fetch(address, request);
    // Session and business stay on their origin, and a change is never repeated as a mere reading: any other redirect
    // is answered as it is, a failure.
    const repeats = answer.status >= 307 || !init.method || init.method === 'GET';
    const place = answer.status >= 300 && answer.status < 400 && repeats && answer.headers.get('location');
    const next = place ? new URL(place, address) : undefined;
    if (next?.origin !== address.origin || redirects === MOST_REDIRECTS) return answer;
    await answer.body?.cancel();
    address = next;
  }
}

/**
 * Tells the caller's abort from the deadline by the error's name, whatever reason the caller's signal gives, and
 * leaves no listener on a signal that lives longer than the call.
 */
export async function abortable<Result>(
  { signal, timeoutMs = 0 }: Pick<CallOptions, 'signal' | 'timeoutMs'>,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const stop = new AbortController();
  const abort = () => stop.abort();
  const expire = () => stop.abort(new DOMException('The platform did not answer in time', 'TimeoutError'));
  const timer = timeoutMs > 0 ? setTimeout(expire, timeoutMs) : undefined;
  signal?.addEventListener('abort', abort);
  if (signal?.aborted) abort();
  try {
    return await work(stop.signal);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

function parsed(text: string, otherwise: unknown): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return otherwise;
  }
}

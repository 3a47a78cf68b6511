// The crawler's calls to the platform. A failed call is repeated only if it does no harm when it arrives twice.
import { pause } from './crawl-record.ts';
import type { CaptureHost, Fields } from './host.ts';
import { evidence, withoutSecrets } from './secrets.ts';
import { hashString } from './url-identity.ts';

export interface PlatformFailure extends Error {
  status?: number;
  data?: Fields;
  retryAfterMs?: number;
}

/** Maps the names of a captured screen's files to their content. Pictures are data addresses or bytes. */
export type ScreenFiles = Record<string, unknown>;

export interface ScreenAnswer {
  screen?: { id?: string };
  /** The files that the platform has got. A file without a path wasn't stored. */
  files?: Record<string, { bytes?: number; path?: string }>;
}

export type CaptureClient = ReturnType<typeof createClient>;

const MOST_ATTEMPTS = 3;
const LONGEST_WAIT = 30_000;
const TEMPORARY_FAILURES = [408, 429, 500, 502, 503, 504];

export const NO_ANSWER = 'platform_no_answer';
/** Whether a call may succeed later. Without a status no answer came, which counts as temporary too. */
export const isPassing = (status: number | undefined) =>
  status === undefined || TEMPORARY_FAILURES.includes(status);

const PARTS: [part: string, file: string, type: string][] = [
  ['html', 'page.html', 'text/html'],
  ['dom', 'dom.json', 'application/json'],
  ['viewport', 'viewport.jpg', 'image/jpeg'],
  ['fullpage', 'fullpage.jpg', 'image/jpeg'],
  ['view_', '', 'image/jpeg'],
  ['styles', 'styles.css', 'text/css'],
  ['a11y', 'a11y.json', 'application/json'],
  ['text', 'text.txt', 'text/plain'],
  ['state', 'state.json', 'application/json'],
  ['scripts', 'inline-scripts.js', 'application/javascript'],
];

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));

function partOf(name: string, value: unknown, type: string): Blob {
  if (ArrayBuffer.isView(value)) return new Blob([value as Uint8Array<ArrayBuffer>], { type });
  if (typeof value !== 'string')
    return new Blob([JSON.stringify(evidence(name, value))], { type: 'application/json' });
  const data = /^data:([^;,]*)(?:;[^,]*)?;base64,/.exec(value);
  if (!data) return new Blob([String(evidence(name, value))], { type });
  return new Blob([bytesOf(value.slice(data[0].length))], { type: data[1] || 'application/octet-stream' });
}

const endOf = (signal: AbortSignal) =>
  new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve(), { once: true }));

function retryAfterMs(headers: Headers): number | undefined {
  const wish = headers.get('retry-after')?.trim();
  if (!wish) return undefined;
  if (/^\d+(?:\.\d+)?$/.test(wish)) return Number(wish) * 1000;
  const until = Date.parse(wish);
  return Number.isNaN(until) ? undefined : Math.max(0, until - Date.now());
}

export function createClient(host: Pick<CaptureHost, 'apiBase' | 'authFetch'>) {
  let repeatable = new AbortController();
  let single = new AbortController();

  async function attempt(
    method: string,
    path: string,
    body: FormData | string | undefined,
    signal: AbortSignal,
  ): Promise<Fields> {
    const headers: HeadersInit = typeof body === 'string' ? { 'Content-Type': 'application/json' } : {};
    const answer = await host.authFetch(host.apiBase() + path, {
      method,
      headers,
      body,
      credentials: 'include',
      signal,
    });
    const text = await answer.text();
    let data: Fields = {};
    try {
      if (text) data = JSON.parse(text) as Fields;
    } catch {
      if (answer.ok) throw new Error('Invalid server response');
    }
    if (answer.ok) return data;
    const reason = data['detail'] || data['error'];
    const message = typeof reason === 'string' ? reason : `${method} ${path} -> ${answer.status}`;
    const { status } = answer;
    throw Object.assign(new Error(message), { status, data, retryAfterMs: retryAfterMs(answer.headers) });
  }

  async function call<Answer = Fields>(
    method: string,
    path: string,
    content?: FormData | object,
    own?: AbortSignal,
  ): Promise<Answer> {
    const isReplayable = method === 'GET' || method === 'PATCH' || /\/(?:screens|assets)$/.test(path);
    const body = content instanceof FormData || !content ? content : JSON.stringify(withoutSecrets(content));
    const { signal } = own ? { signal: own } : isReplayable ? repeatable : single;
    for (let repeats = 0; ; repeats++) {
      try {
        return (await attempt(method, path, body, signal)) as Answer;
      } catch (failure) {
        const { name, status, retryAfterMs = 0 } = failure as PlatformFailure;
        const isLast = repeats + 1 === MOST_ATTEMPTS || retryAfterMs > LONGEST_WAIT;
        if (!isReplayable || !isPassing(status) || isLast || name === 'AbortError') throw failure;
        await Promise.race([pause(Math.max(500 * 2 ** repeats, retryAfterMs)), endOf(signal)]);
        if (signal.aborted) throw failure;
      }
    }
  }

  const of = (id: string, below = '') => `/api/switching/captures/${encodeURIComponent(id)}${below}`;
  return {
    /** Ends the calls that can be repeated later, so that the owner doesn't wait for a platform that doesn't answer. */
    interrupt() {
      repeatable.abort();
      repeatable = new AbortController();
    },
    /** Ends all calls, and refuses new ones until `listen`. */
    hangUp() {
      repeatable.abort();
      single.abort();
    },
    listen() {
      if (repeatable.signal.aborted) repeatable = new AbortController();
      if (single.signal.aborted) single = new AbortController();
    },
    createCapture: (origin: string, label = '', settings: object = {}, signal?: AbortSignal) =>
      call<{ capture?: { id?: string } }>(
        ...(['POST', '/api/switching/captures', { origin, label, settings }, signal] as const),
      ),
    getCapture: (id: string) => call('GET', of(id)),
    listCaptures: (signal?: AbortSignal) => call('GET', '/api/switching/captures', undefined, signal),
    updateCapture: (id: string, patch: object, signal?: AbortSignal) => call('PATCH', of(id), patch, signal),
    uploadScreen(id: string, meta: { screen_key?: string }, files: ScreenFiles) {
      const form = new FormData();
      const safe = withoutSecrets(meta) as typeof meta;
      // two screens may have the same key once secrets in it are masked, such as "flour" in "?code=flour"
      if (meta.screen_key && safe.screen_key !== meta.screen_key)
        safe.screen_key += `#${hashString(meta.screen_key)}`;
      form.append('meta', JSON.stringify(safe));
      for (const [part, file, type] of PARTS) {
        const names =
          part === 'view_' ? Object.keys(files).filter((name) => /^view_\d{3}$/.test(name)) : [part];
        for (const name of names)
          if (files[name]) form.append(name, partOf(name, files[name], type), file || `${name}.jpg`);
      }
      return call<ScreenAnswer>('POST', of(id, '/screens'), form);
    },
    uploadNetwork: (id: string, samples: object[]) =>
      call<{ stored?: number }>('POST', of(id, '/network'), { samples }),
    /** Asks the platform for advice (`advisor.ts`). `interrupt` ends this call too: a capture doesn't need advice. */
    advise: (id: string, question: 'plan' | 'audit') =>
      call('POST', of(id, '/advise'), { question }, repeatable.signal),
    uploadAsset(id: string, url: string, kind: string, base64: string, contentType: string) {
      const form = new FormData();
      // secrets are hidden as in the screen's record, so that the record's link to this file still matches
      form.append('url', String(withoutSecrets(url)));
      form.append('kind', kind);
      form.append(
        'file',
        new Blob([bytesOf(base64)], { type: contentType || 'application/octet-stream' }),
        'asset',
      );
      return call('POST', of(id, '/assets'), form);
    },
  };
}

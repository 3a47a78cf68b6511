// Sends requests to the platform as a web page would: `platformFetch('/api/…', { method, headers, body, signal })`
// returns a `PlatformAnswer`, also if the platform refuses. The main process adds the session.
import type { HeaderValues, SentFile, WebScreenFetchBody } from '../../../shared/records/screen.ts';
import type { Route } from '../../../shared/platform-path.ts';
import { endIfGone } from '../../controls/obsolete-copies.ts';
import { countChange } from '../../shared/changes-made.ts';
import { qv2 } from '../../shared/qv2.ts';

interface Asked extends Pick<RequestInit, 'method' | 'headers' | 'body'> {
  /** Stops waiting for the answer. The request itself isn't stopped. */
  signal?: AbortSignal | null;
  /** After this time the request counts as unanswered. If it is a change, the owner is asked before it is repeated. */
  timeoutMs?: number;
  /** For requests about an agent: the business that the agent belongs to; "" for the whole account. */
  business?: string;
  /** The name of a field that is left out of the answer's lists, because the page doesn't show it. */
  omit?: string;
  /** The name of a large field that comes compressed in the answer's lists. `unpacked` turns it back into its value. */
  pack?: string;
}

/** Sends a request. Make `path` with `route` if it has values. Throws if there is no answer, or if it was aborted. */
export async function platformFetch(
  path: Route | `/api/${string}`,
  asked: Asked = {},
): Promise<PlatformAnswer> {
  const { business, signal, timeoutMs, omit, pack } = asked;
  const method = (asked.method ?? 'GET').toUpperCase();
  const request = {
    method,
    path,
    headers: Object.fromEntries(new Headers(asked.headers)),
    body: await serializeFetchBody(asked.body),
    ...(timeoutMs && { timeoutMs }),
    ...(business !== undefined && { business }),
    ...(omit && { omit }),
    ...(pack && { pack }),
  };
  if (signal?.aborted) throw abortError();
  const answer = qv2.webScreenFetch(request);
  countChange(method, answer);
  const { status, statusText, headers, body } = await untilAborted(answer, signal);
  if (status === 404 && method === 'GET') void endIfGone({ business: '', path });
  return answerOf(body, { status, statusText, headers });
}

/** What callers use of a `Response`. A real `Response` copies its bytes twice, and many bytes would freeze the page. */
export type PlatformAnswer = Pick<
  Response,
  'ok' | 'status' | 'statusText' | 'headers' | 'text' | 'json' | 'blob'
>;

function answerOf(
  bytes: Uint8Array,
  init: { status: number; statusText: string; headers: HeaderValues },
): PlatformAnswer {
  const headers = new Headers(init.headers);
  const text = async () => decoded(bytes);
  return {
    ...init,
    ok: init.status >= 200 && init.status < 300,
    headers,
    text,
    json: async () => JSON.parse(await text()) as unknown,
    blob: async () => new Blob([bytes as BlobPart], { type: headers.get('content-type') ?? '' }),
  };
}

const DECODED_AT_ONCE = 256 * 1024;

/** Decodes bytes piece by piece: getting the memory for megabytes of text at once takes ten times as long. */
function decoded(bytes: Uint8Array): string {
  const decoder = new TextDecoder();
  let text = '';
  for (let at = 0; at < bytes.length; at += DECODED_AT_ONCE)
    text += decoder.decode(bytes.subarray(at, at + DECODED_AT_ONCE), { stream: true });
  return text + decoder.decode();
}

/** The value of a field that came compressed, because `platformFetch` was asked to `pack` it. */
export async function unpacked(text: string): Promise<unknown> {
  const bytes = Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
  const whole = new Blob([bytes]).stream().pipeThrough(new DecompressionStream('deflate'));
  return new Response(whole).json();
}

const abortError = () => new DOMException('The operation was aborted.', 'AbortError');

function untilAborted<Answer>(answer: Promise<Answer>, signal?: AbortSignal | null): Promise<Answer> {
  if (!signal) return answer;
  return new Promise((resolve, reject) => {
    const abort = () => reject(abortError());
    signal.addEventListener('abort', abort, { once: true });
    answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}

/** Converts a body to a form that can be sent to the main process. */
export async function serializeFetchBody(body: unknown): Promise<WebScreenFetchBody | undefined> {
  if (body === null || body === undefined) return undefined;
  if (body instanceof URLSearchParams)
    return { text: String(body), type: 'application/x-www-form-urlencoded;charset=UTF-8' };
  if (body instanceof FormData) {
    const parts = [...body].map(async ([name, value]): Promise<[string, string | SentFile]> => [
      name,
      typeof value === 'string' ? value : await sentFile(value),
    ]);
    return { form: await Promise.all(parts) };
  }
  if (body instanceof Blob) return { data: await bytesOf(body), type: body.type };
  if (body instanceof ArrayBuffer) return { data: new Uint8Array(body) };
  if (ArrayBuffer.isView(body))
    return { data: new Uint8Array(body.buffer, body.byteOffset, body.byteLength) };
  return { text: String(body) };
}

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer());

const sentFile = async (file: File) => ({
  name: file.name || 'file',
  type: file.type || 'application/octet-stream',
  data: await bytesOf(file),
});

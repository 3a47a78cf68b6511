/** Requests of the web screens, which work like `fetch`: an error status is an answer, not an exception. */
import { promisify } from 'node:util';
import { deflate } from 'node:zlib';
import type { Content } from '../platform/request-body.ts';
import { abortable, request } from '../platform/request.ts';
import { checkedPath } from '../shared/platform-path.ts';
import {
  METHODS,
  type WebScreenFetchBody,
  type WebScreenFetchRequest,
  type WebScreenFetchResponse,
} from '../shared/records/screen.ts';
import { answerHeaders, headersNamed, methodName } from './request-rules.ts';

/** The headers that a page may set. */
const PASS = [
  'accept',
  'content-type',
  'if-none-match',
  'if-match',
  'x-qv-client-request-id',
  'idempotency-key',
  'x-idempotency-key',
  'accept-language',
  'x-app-id',
];
/** The headers that a page may read. */
const BACK = [
  'content-type',
  'content-disposition',
  'content-length',
  'etag',
  'cache-control',
  'retry-after',
  'x-request-id',
];
const LIMIT = 200 * 1024 * 1024;
const OF_ONE_BUSINESS = /^\/api\/(agents(\/|$)|voice\/agents-overview$)/;

export async function webScreenFetch(asked: WebScreenFetchRequest): Promise<WebScreenFetchResponse> {
  const method = methodName(asked.method);
  if (![...METHODS, 'HEAD'].includes(method)) throw new Error('web screen: method not allowed');
  const path = String(asked.path ?? '');
  const bare = checkedPath(path);
  if (!bare?.startsWith('/api/') || /[\s#\\]/.test(path)) throw new Error('web screen: path not allowed');
  const given = asked.body ? contentOf(asked.body) : {};
  if (given && sizeOf(given) > LIMIT) throw new Error('web screen: request too large');
  const sent = method === 'GET' || method === 'HEAD' ? {} : given;
  if (!sent) throw new Error('web screen: body not understood');

  const { type, ...content }: TypedContent = sent;
  const headers = Object.fromEntries(
    headersNamed(PASS, asked.headers).map(([name, value]) => [name.toLowerCase(), value]),
  );
  if (type) headers['content-type'] ||= type;
  if (OF_ONE_BUSINESS.test(bare)) {
    if (typeof asked.business !== 'string') throw new Error('business_missing');
    headers['X-Business-Id'] = asked.business;
  }
  return abortable({ timeoutMs: Number(asked.timeoutMs) || 0 }, async (signal) =>
    forPage(await request(path, { method, headers, business: false, signal, ...content }), method, asked),
  );
}

type TypedContent = Content & { type?: string };

/** The content of a request's body; undefined for a body of an unknown form. */
function contentOf(given: WebScreenFetchBody): TypedContent | undefined {
  const body: WebScreenFetchBody = Object(given);
  if ('text' in body && typeof body.text === 'string') return { body: body.text, type: body.type };
  if ('data' in body && body.data instanceof Uint8Array) return { body: body.data, type: body.type };
  if ('form' in body && Array.isArray(body.form) && body.form.every(isFormPart)) return { form: body.form };
  return undefined;
}

function isFormPart(part: unknown): boolean {
  if (!Array.isArray(part) || typeof part[0] !== 'string') return false;
  return typeof part[1] === 'string' || Object(part[1]).data instanceof Uint8Array;
}

/** The size in bytes; of texts, in characters. */
function sizeOf({ body, form = [] }: Content): number {
  const values = form.map(([, value]) => (typeof value === 'string' ? value : value.data));
  return [body, ...values].reduce((sum, value) => sum + (value?.length ?? 0), 0);
}

async function forPage(
  answer: Response,
  method: string,
  asked: Pick<WebScreenFetchRequest, 'omit' | 'pack'>,
): Promise<WebScreenFetchResponse> {
  const whole = new Uint8Array(await answer.arrayBuffer());
  const body = answer.ok && (asked.omit || asked.pack) ? await shortened(whole, asked) : whole;
  const headers = answerHeaders(BACK, answer);
  // the header may have the compressed length, but the page gets the body uncompressed
  if (headers['content-length'] && method !== 'HEAD') headers['content-length'] = String(body.length);
  return { status: answer.status, statusText: answer.statusText, headers, body };
}

/** Leaves out or packs parts of an answer's records, as the screen has asked, if the answer is JSON. */
async function shortened(
  body: Uint8Array,
  { omit, pack }: Pick<WebScreenFetchRequest, 'omit' | 'pack'>,
): Promise<Uint8Array> {
  let answer: unknown;
  try {
    answer = JSON.parse(Buffer.from(body).toString());
  } catch {
    return body;
  }
  const lists = Object.values(Object(answer)).filter(Array.isArray);
  const records = lists.flat().map(Object) as Record<string, unknown>[];
  if (omit) for (const record of records) delete record[omit];
  if (pack)
    await Promise.all(
      records.map(async (record) => {
        if (record[pack] !== undefined) record[pack] = await packed(record[pack]);
      }),
    );
  return Buffer.from(JSON.stringify(answer));
}

const packed = async (value: unknown) => (await promisify(deflate)(JSON.stringify(value))).toString('base64');

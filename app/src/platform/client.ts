/** The one way from here to the platform: every call carries the session and the business it belongs to. */
import { dataAddress } from '../foundation/data-address.ts';
import { sentMethod, type Method } from '../shared/records/screen.ts';
import { isWebPage } from '../shared/web-page.ts';
import { apiBase } from './address.ts';
import { keepEarlyAnswer, takeEarlyAnswer } from './early-answers.ts';
import type { FormPart } from './request-body.ts';
import { abortable, request, type Limits, type RequestOptions } from './request.ts';

export { apiBase };

export interface CallOptions extends Limits, Pick<RequestOptions, 'lookUp' | 'id'> {
  /** Win over the business header: the whole account is asked with `X-Business-Id` empty. */
  headers?: Record<string, string>;
  /** The next call of the same kind gets this answer too, unless it has limits of its own. */
  early?: boolean;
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

  /**
   * The status when the platform itself refused, and says why. Ask for this, not for `status`, before something ends for
   * good: a web server before the platform answers 404 and 503 too.
   */
  get refusal(): number | undefined {
    return 'detail' in Object(this.data) ? this.status : undefined;
  }
}

/** `Answer` says which fields the caller reads; the platform decides what is really there. */
export function api<Answer = unknown>(
  method: Method,
  path: string,
  body?: unknown,
  { headers, early, lookUp, id, ...limits }: CallOptions = {},
): Promise<Answer> {
  const ask = () =>
    abortable(limits, async (signal) => {
      const answer = await request(path, { method, json: body, headers, signal, early, lookUp, id });
      const data = await readData(answer);
      if (!answer.ok)
        throw new PlatformError(`${sentMethod(method)} ${path} -> ${answer.status}`, answer.status, data);
      return data as Answer;
    });
  const asked = { method, path, body, headers };
  if (early) {
    const answer = ask();
    keepEarlyAnswer(asked, answer);
    return answer;
  }
  const ahead = limits.signal || limits.timeoutMs ? undefined : takeEarlyAnswer(asked);
  return ahead ? (ahead as Promise<Answer>).catch(ask) : ask();
}

/** A file that only the next call uses. */
export function apiUpload<Answer = unknown>(
  path: string,
  filename: string,
  buffer: Uint8Array<ArrayBuffer>,
  contentType: string,
  fields: Record<string, string> = {},
  { signal }: Pick<CallOptions, 'signal'> = {},
): Promise<Answer> {
  return abortable({ signal }, async (signal) => {
    const file: FormPart = ['file', { name: filename, type: contentType, data: buffer }];
    const answer = await request(path, { method: 'ASK', form: [file, ...Object.entries(fields)], signal });
    const data = parsed(await textOf(answer), {});
    if (!answer.ok) throw new PlatformError(`upload ${path} -> ${answer.status}`, answer.status, data);
    return data as Answer;
  });
}

/** The file as a data address; empty when the platform refuses it or it is empty. */
export async function apiDataUrl(path: string, mime = 'image/jpeg'): Promise<string> {
  const answer = await request(path);
  if (!answer.ok) {
    await answer.body?.cancel();
    return '';
  }
  const bytes = Buffer.from(await answer.arrayBuffer());
  return bytes.length ? dataAddress(mime, bytes) : '';
}

/** An answer's JSON value. An empty answer is an empty record, and other text is `raw`. */
export async function readData(answer: Response): Promise<unknown> {
  const text = await textOf(answer);
  return text ? parsed(text, { raw: text }) : {};
}

/** Fails when something between here and the platform has answered. */
export async function textOf(answer: Response): Promise<string> {
  const text = await answer.text();
  if (answer.ok && isWebPage(text))
    throw new Error('The network answered with a web page in place of the platform');
  return text;
}

export function parsed(text: string, otherwise: unknown): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return otherwise;
  }
}

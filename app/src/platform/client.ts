/** Calls the platform. Each call is sent with the owner's session and the business of the current work. */
import { dataAddress } from '../foundation/data-address.ts';
import { parsed } from '../shared/json-text.ts';
import { sentMethod, type Method } from '../shared/records/screen.ts';
import { isWebPage } from '../shared/web-page.ts';
import { apiBase } from './address.ts';
import { keepEarlyAnswer, takeEarlyAnswer } from './early-answers.ts';
import type { FormPart } from './request-body.ts';
import { abortable, request, type Limits, type RequestOptions } from './request.ts';

export { apiBase };

export interface CallOptions extends Limits, Pick<RequestOptions, 'lookUp' | 'id'> {
  /** Further headers. An `X-Business-Id` here replaces the usual one; an empty one stands for the whole account. */
  headers?: Record<string, string>;
  /** Makes the call ahead of time: the next identical call gets the same answer, see `early-answers.ts`. */
  early?: boolean;
}

/** The platform answered with an error status. Without any answer, a call fails with another error. */
export class PlatformError extends Error {
  readonly status: number;
  /** The answer's parsed JSON. */
  readonly data: unknown;

  constructor(fallback: string, status: number, data: unknown) {
    const { detail } = Object(data) as { detail?: unknown };
    super(typeof detail === 'string' && detail ? detail : fallback);
    this.status = status;
    this.data = data;
  }

  /**
   * The status if the platform itself refused the call with a reason. Undefined for the error page of a web server in
   * front of it, which may also send 404 or 503: check this and not `status` before giving something up.
   */
  get refusal(): number | undefined {
    return 'detail' in Object(this.data) ? this.status : undefined;
  }
}

/** Calls the platform. Nothing checks that the answer has the type `Answer`. */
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

/**
 * Uploads a file. That changes nothing on the platform until a later call names the file, so it does no harm to upload
 * it twice.
 */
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

/** A file of the platform as a data address. Empty if the platform refuses the file or the file is empty. */
export async function apiDataUrl(path: string, mime = 'image/jpeg'): Promise<string> {
  const answer = await request(path);
  if (!answer.ok) {
    await answer.body?.cancel();
    return '';
  }
  const bytes = Buffer.from(await answer.arrayBuffer());
  return bytes.length ? dataAddress(mime, bytes) : '';
}

/** The answer's JSON value; `{}` for an empty answer, `{ raw }` for text that isn't JSON. */
export async function readData(answer: Response): Promise<unknown> {
  const text = await textOf(answer);
  return text ? parsed(text, { raw: text }) : {};
}

/** The answer's text. Fails if it is a web page, which comes from a network's sign-in page or a proxy. */
export async function textOf(answer: Response): Promise<string> {
  const text = await answer.text();
  if (answer.ok && isWebPage(text))
    throw new Error('The network answered with a web page in place of the platform');
  return text;
}

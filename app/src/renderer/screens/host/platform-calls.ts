// A screen's calls to the platform. The main process adds the session and the business.
import { teamOrigin } from '../../../shared/own-origin.ts';
import type { FormFields, HeaderValues, Method, ScreenUploadFile } from '../../../shared/records/screen.ts';
import { tellUnfinished } from '../../controls/unfinished.ts';
import { filesOf } from '../../shared/page-files.ts';
import { qv2 } from '../../shared/qv2.ts';
import { t } from '../../words/lookup.ts';
import { errorText } from './failed-call.ts';
import type { ScreenOpening } from './screen.ts';

interface Change {
  call: string;
  business: string;
  body: unknown;
  hasLeft: () => boolean;
  answer: Promise<unknown>;
}

/** Changes that wait for their answer, whichever screen began them. */
const underWay = new Set<Change>();

export function platformCalls({ business, title }: ScreenOpening, signal: AbortSignal) {
  /**
   * Timers and listeners end at the leave, so what calls after it is the next step of something that the owner began. It
   * goes out, to the business that the screen was opened for. A change that fails then is told here: the screen can't.
   * Opened again, the screen doesn't know what it has begun: the same change, with the same `body`, isn't sent once more
   * while the first is under way, and gets its answer.
   */
  function send<Answer>(
    call: string,
    headers: HeaderValues | undefined,
    go: (headers?: HeaderValues) => Promise<Answer>,
    body?: unknown,
  ): Promise<Answer> {
    const isThis = (one: Change) =>
      one.hasLeft() && one.call === call && one.business === business && isEqual(one.body, body);
    const mayBeThis = body !== undefined && call.startsWith('POST ');
    const begun = mayBeThis ? [...underWay].find(isThis) : undefined;
    if (begun) return begun.answer as Promise<Answer>;

    const answer = go(signal.aborted ? { 'x-business-id': business, ...headers } : headers);
    if (call.startsWith('GET ')) return answer;
    const change = { call, business, body, hasLeft: () => signal.aborted, answer };
    underWay.add(change);
    answer
      .catch((failure) => signal.aborted && tellUnfinished(t(title), errorText(failure)))
      .finally(() => underWay.delete(change));
    return answer;
  }

  const api = (method: Method, path: string, body?: unknown, headers?: HeaderValues) =>
    send(`${method} ${path}`, headers, (sent) => qv2.screen.api(method, path, body, sent), body);

  return {
    /** Make every path that holds an id with `route`. */
    api,
    get: (path: string, headers?: HeaderValues) => api('GET', path, undefined, headers),
    upload: (path: string, files: ScreenUploadFile[], fields?: FormFields, headers?: HeaderValues) =>
      send(`POST ${path}`, headers, (sent) => qv2.screen.upload(path, files, fields, sent)),
    /** For a kit whose calls take another door: the rule of `send` holds for them too. */
    send,
    filesOf,
    media,
  };
}

/** An address under which the page can show a file of the platform. Any other address stays as it is. */
const media = (path: string | null | undefined) => (path?.startsWith('/') ? teamOrigin + path : (path ?? ''));

const isEqual = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

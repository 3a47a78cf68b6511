// A screen's calls to the platform. The main process adds the session and the business.
import { teamOrigin } from '../../../shared/own-origin.ts';
import type { FormFields, HeaderValues, Method, ScreenUploadFile } from '../../../shared/records/screen.ts';
import { filesOf } from '../../shared/page-files.ts';
import { qv2 } from '../../shared/qv2.ts';
import type { ScreenOpening } from './screen.ts';

export function platformCalls({ business, outlives }: ScreenOpening, signal: AbortSignal) {
  /**
   * A call under way is answered after the leave too, but none starts then: it never answers, so the work that waits
   * for it ends there. What the screen's row names still goes out, to the business that the screen was opened for.
   */
  function send<Answer>(
    call: string,
    headers: HeaderValues | undefined,
    go: (headers?: HeaderValues) => Promise<Answer>,
  ) {
    if (!signal.aborted) return go(headers);
    if (outlives.some((named) => isCallOf(named, call))) return go({ 'x-business-id': business, ...headers });
    return new Promise<Answer>(() => {});
  }

  const api = (method: Method, path: string, body?: unknown, headers?: HeaderValues) =>
    send(`${method} ${path}`, headers, (sent) => qv2.screen.api(method, path, body, sent));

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

/** `named` is like "PUT /api/notes/{note}". */
function isCallOf(named: string, call: string) {
  const wanted = named.split('/');
  const given = call.replace(/\?.*/, '').split('/');
  return wanted.length === given.length && wanted.every((part, at) => part === given[at] || part[0] === '{');
}

// A screen's calls to the platform, all in the business that it was opened for. The main process adds the session.
import { mediaAddress } from '../../../shared/own-origin.ts';
import type { FormFields, HeaderValues, Method, ScreenUploadFile } from '../../../shared/records/screen.ts';
import { endIfGone } from '../../controls/settled-copies.ts';
import { tellUnfinished } from '../../controls/unfinished.ts';
import { filesOf } from '../../shared/page-files.ts';
import { qv2, qv2OfVisit } from '../../shared/qv2.ts';
import { t } from '../../words/lookup.ts';
import { errorText } from './failed-call.ts';
import type { ScreenOpening } from './screen.ts';

/** How a change that failed after the leave is told. */
export interface LeftPlace {
  /** As the owner knows it. */
  title(): string;
  why(failure: unknown): string;
}

export function platformCalls(opening: ScreenOpening, signal: AbortSignal, place: Partial<LeftPlace> = {}) {
  const { business } = opening;
  const visit = crypto.randomUUID();
  const own = qv2OfVisit(business, visit);
  signal.addEventListener('abort', () => void qv2.leaveVisit(visit), { once: true });
  const left = { title: () => t(opening.title), why: errorText, ...place };
  const tell = (failure: unknown) => tellUnfinished(left.title(), left.why(failure));
  /**
   * Timers and listeners end at the leave, so what calls after it is the next step of something that the owner began. It
   * goes out too, and a change that fails then is told here: the screen can't. Opened again, the screen doesn't know what it
   * has begun; the main process does, and gives it that answer in place of sending the same once more.
   */
  function send<Answer>(call: string, answer: Promise<Answer>): Promise<Answer> {
    const [, read] = /^GET (.*)$/.exec(call) ?? [];
    answer.catch((failure) => {
      if (read) void endIfGone({ business, path: read });
      else if (signal.aborted) tell(failure);
    });
    return answer;
  }

  const api = (method: Method, path: string, body?: unknown, headers?: HeaderValues) =>
    send(`${method} ${path}`, own.screen.api(method, path, body, headers));

  /** A part that is left before its screen, and opened again, doesn't know what it has begun either. */
  function callsOfPart(ended: AbortSignal, ofPart?: Partial<LeftPlace>) {
    const { api, get, upload, send, qv2 } = platformCalls(opening, ended, { ...place, ...ofPart });
    return { api, get, upload, send, qv2 };
  }

  return {
    /** What isn't about the whole account or this computer, see `shared/channels/`. */
    qv2: own,
    callsOfPart,
    /** Make every path that holds an id with `route`. */
    api,
    get: (path: string, headers?: HeaderValues) => api('GET', path, undefined, headers),
    upload: (path: string, files: ScreenUploadFile[], fields?: FormFields, headers?: HeaderValues) =>
      send(`POST ${path}`, own.screen.upload(path, files, fields, headers)),
    /** For a kit whose calls take another door: the rule of `send` holds for them too. */
    send,
    /** For what failed in a part that was left. Once the whole screen was left, `send` has told it. */
    partFailed: (failure: unknown) => signal.aborted || tell(failure),
    filesOf,
    /** An address under which the page can show a file of the platform. Any other address stays as it is. */
    media: (path: string | null | undefined) =>
      path?.startsWith('/') ? mediaAddress(business, path) : (path ?? ''),
  };
}

// A screen's calls to the platform, all in the business that it was opened for. The main process adds the session.
import { mediaAddress } from '../../../shared/own-origin.ts';
import type { FormFields, HeaderValues, Method, ScreenUploadFile } from '../../../shared/records/screen.ts';
import { endIfGone } from '../../controls/obsolete-copies.ts';
import { reportLateFailure } from '../../controls/late-failures.ts';
import { countChange } from '../../shared/changes-made.ts';
import { filesOf } from '../../shared/page-files.ts';
import { qv2, qv2OfVisit } from '../../shared/qv2.ts';
import { t } from '../../words/lookup.ts';
import { errorText } from './failed-call.ts';
import type { ScreenOpening } from './screen.ts';

/** The words for a change that failed after the view was left. */
export interface LeftPlace {
  /** The name of the view or its record, in the owner's language. */
  title(): string;
  why(failure: unknown): string;
}

export function platformCalls(opening: ScreenOpening, signal: AbortSignal, place: Partial<LeftPlace> = {}) {
  const { business } = opening;
  const visit = crypto.randomUUID();
  const own = qv2OfVisit(business, visit);
  signal.addEventListener('abort', () => void qv2.leaveVisit(visit), { once: true });
  const left = { title: () => t(opening.title), why: errorText, ...place };
  const tell = (failure: unknown) => reportLateFailure(left.title(), left.why(failure), failure);
  /**
   * Returns the call's answer. If a change fails after the screen was left, the window tells the owner. Calls made
   * after the screen was left are sent, too: timers have ended, so such a call is the next step of something that the
   * owner began. If the screen is opened again and repeats a change that is still being sent, the main process gives it
   * the first call's answer.
   */
  function send<Answer>(call: string, answer: Promise<Answer>): Promise<Answer> {
    const [, read] = /^GET (.*)$/.exec(call) ?? [];
    countChange(call.split(' ', 1)[0]!, answer);
    answer.catch((failure) => {
      if (read) void endIfGone({ business, path: read });
      else if (signal.aborted) tell(failure);
    });
    return answer;
  }

  const api = (method: Method, path: string, body?: unknown, headers?: HeaderValues) =>
    send(`${method} ${path}`, own.screen.api(method, path, body, headers));

  /** The same calls for a part that may close before its screen. The main process treats it like a separate screen. */
  function callsOfPart(ended: AbortSignal, ofPart?: Partial<LeftPlace>) {
    const { api, get, upload, send, qv2 } = platformCalls(opening, ended, { ...place, ...ofPart });
    return { api, get, upload, send, qv2 };
  }

  return {
    /** The calls to the main process for this screen's business, see `shared/channels/`. */
    qv2: own,
    callsOfPart,
    /** Paths that hold an id have to be made with `route`. */
    api,
    get: (path: string, headers?: HeaderValues) => api('GET', path, undefined, headers),
    upload: (path: string, files: ScreenUploadFile[], fields?: FormFields, headers?: HeaderValues) =>
      send(`POST ${path}`, own.screen.upload(path, files, fields, headers)),
    /**
     * For parts that several screens share (`kits/`) and that call the platform through another channel, so that their
     * failures are told in the same way.
     */
    send,
    /** Tells the owner that a call of a closed view failed. If the whole screen was left, `send` has told them. */
    partFailed: (failure: unknown) => signal.aborted || tell(failure),
    filesOf,
    /** An address with which the page can show a file of the platform. Other addresses stay as they are. */
    media: (path: string | null | undefined) =>
      path?.startsWith('/') ? mediaAddress(business, path) : (path ?? ''),
  };
}

// A screen's calls to the platform, all in the business that it was opened for. The main process adds the session.
import { mediaAddress } from '../../../shared/own-origin.ts';
import type { FormFields, HeaderValues, Method, ScreenUploadFile } from '../../../shared/records/screen.ts';
import { tellUnfinished } from '../../controls/unfinished.ts';
import { filesOf } from '../../shared/page-files.ts';
import { qv2In } from '../../shared/qv2.ts';
import { t } from '../../words/lookup.ts';
import { errorText } from './failed-call.ts';
import type { ScreenOpening } from './screen.ts';

interface Change {
  /** What was sent where. The screen may go on with the same body, so it is written down at once. */
  sent: string;
  /** That went along. */
  files: Uint8Array[];
  /** The visit that waits for the answer. */
  visit: AbortSignal;
  answer: Promise<unknown>;
}

/** Changes that wait for their answer, whichever screen began them. */
const underWay = new Set<Change>();

/** How a change that failed after the leave is told. */
export interface LeftPlace {
  /** As the owner knows it. */
  title(): string;
  why(failure: unknown): string;
}

export function platformCalls(opening: ScreenOpening, signal: AbortSignal, own: Partial<LeftPlace> = {}) {
  const { business } = opening;
  const qv2 = qv2In(business);
  const left = { title: () => t(opening.title), why: errorText, ...own };
  const tell = (failure: unknown) => tellUnfinished(left.title(), left.why(failure));
  /**
   * Timers and listeners end at the leave, so what calls after it is the next step of something that the owner began. It
   * goes out too. A change that fails then is told here: the screen can't.
   * Opened again, the screen doesn't know what it has begun: the same change, with the same `body`, isn't sent once more
   * while the first is under way, and gets its answer. Pressed yet another time, it is meant as another one.
   */
  function send<Answer>(
    call: string,
    go: () => Promise<Answer>,
    body?: unknown,
    files: Uint8Array[] = [],
  ): Promise<Answer> {
    const mayBeBegun = body !== undefined && call.startsWith('POST ');
    const sent = mayBeBegun ? JSON.stringify([business, call, body]) : '';
    const begun = [...underWay].find(
      (one) => sent && one.sent === sent && isLeft(one) && areSame(one.files, files),
    );
    if (begun) {
      begun.visit = signal;
      return begun.answer as Promise<Answer>;
    }

    const answer = go();
    if (call.startsWith('GET ')) return answer;
    const change: Change = { sent, files, visit: signal, answer };
    underWay.add(change);
    answer.catch((failure) => change.visit.aborted && tell(failure)).finally(() => underWay.delete(change));
    return answer;
  }
  /** A screen's own next steps, which go on after the leave, may be alike. */
  const isLeft = ({ visit }: Change) => visit.aborted && visit !== signal;

  const api = (method: Method, path: string, body?: unknown, headers?: HeaderValues) =>
    send(`${method} ${path}`, () => qv2.screen.api(method, path, body, headers), body);

  /** A part that is left before its screen, and opened again, doesn't know what it has begun either. */
  function callsOfPart(ended: AbortSignal, place?: Partial<LeftPlace>) {
    const { api, get, upload, send } = platformCalls(opening, ended, { ...own, ...place });
    return { api, get, upload, send };
  }

  return {
    /** What isn't about the whole account or this computer, see `shared/channels/`. */
    qv2,
    callsOfPart,
    /** Make every path that holds an id with `route`. */
    api,
    get: (path: string, headers?: HeaderValues) => api('GET', path, undefined, headers),
    upload: (path: string, files: ScreenUploadFile[], fields?: FormFields, headers?: HeaderValues) =>
      send(
        `POST ${path}`,
        () => qv2.screen.upload(path, files, fields, headers),
        { fields, names: files.map(({ name }) => name) },
        files.map(({ data = new Uint8Array() }) => data),
      ),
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

const areSame = (some: Uint8Array[], others: Uint8Array[]) =>
  some.length === others.length &&
  some.every((one, at) => {
    const other = others[at]!;
    return one.length === other.length && one.every((byte, place) => byte === other[place]);
  });

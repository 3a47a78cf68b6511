/**
 * Sends changes (requests that write). A change ends in one of three ways: it is answered, it was never sent, or its
 * result is unknown (`NO_ANSWER`). If it is unknown, the app looks on the platform whether the change was done. If the
 * platform can't tell, the app asks the owner, once and in the main window, before it sends the same change again.
 *
 * The method of a request says what happens if it is sent again. `ASK` changes nothing. `SET` has the same result
 * however often it is sent: it stops, pauses, sets or removes something, or has an id by which the platform recognises
 * it. `POST` does something each time.
 *
 * Two changes are the same if they have the same `id`, which the caller creates when the owner presses the button;
 * without ids, if their content is the same and only some minutes lie between them. If one route serves many things,
 * the path's fragment names the thing: `/api/content/slots#7`.
 *
 * The code that looks whether a change was done is in `traceable-writes.ts` for messages, decisions, runs and mail, in
 * `listedAt` for new entries of a panel's list, and in `orFound` for changes that a screen looks up itself.
 */
import { subscribe } from 'node:diagnostics_channel';
import { setTimeout as pause } from 'node:timers/promises';
import { tellWindow } from '../foundation/event-hub.ts';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER, NOT_ARRIVED } from '../shared/no-answer.ts';
import type { UnansweredWrite } from '../shared/records/problem.ts';
import { callerGone, callersVisit, isLeft } from './caller.ts';
import {
  ALIKE_MS,
  noteAnswer,
  noteLost,
  noteSent,
  saysTheSame,
  removeChange,
  triesBefore,
  type NewChange,
  type Underway,
  type WholeAnswer,
} from './change-register.ts';
import { isRun } from './traceable-writes.ts';

/** Asks the owner whether to send a change again that may have been done already. */
type Question = (write: UnansweredWrite) => Promise<boolean>;

/** Errors of connections that failed before anything could be sent. */
const unconnected = new WeakSet<object>();
subscribe('undici:client:connectError', (told) => void unconnected.add((told as { error: Error }).error));

/** The longest time that a change waits for its answer. */
const LONGEST_MS = 60 * 60_000;
/** How long after a lost answer the app looks whether the change was done. The platform may need a moment for it. */
const LOOKS_AFTER_MS = [0, 1500, 4000];

/** Stands for the result if the check on the platform has failed. */
const UNKNOWN = {};

const questions = new WeakMap<Underway, Promise<boolean>>();
let askOwner: Question = () => Promise.resolve(false);

export const askAboutRepetition = (question: Question) => void (askOwner = question);

/** The code that sends a request. `patiently` stops the request's time limit while the owner answers a question. */
interface Caller {
  signal?: AbortSignal;
  patiently<Result>(question: Promise<Result>): Promise<Result>;
}

/** The answer to an earlier try of this change, if any. Fails if the owner wants to check that try first. */
export async function answeredBefore(next: NewChange, caller: Caller): Promise<Response | undefined> {
  for (const earlier of triesBefore(next)) {
    const isMeant = earlier.id === next.id || isStillMeant(earlier);
    if (!isMeant && isRun(next.sent.path) && earlier.state !== 'left') {
      removeChange(earlier);
      continue;
    }
    if ((isOnTime(earlier) || earlier.answer) && !saysTheSame(earlier, next)) continue;
    // an open screen may send the same thing twice on purpose, but one that was closed and opened again has no record
    // of what it sent
    const isInSight = !isLeft(earlier.visit) || earlier.visit === callersVisit();
    const isHeard = earlier.listeners > 0 && isInSight && earlier.id !== next.id;
    if (isOnTime(earlier) && isHeard) continue; // the owner has pressed the button again to make a second change
    // the same change is tried again, or nobody waits for its answer any more: this caller gets the answer
    if (isOnTime(earlier)) {
      earlier.visit = callersVisit();
      await waitForEarlier(earlier, caller.signal);
      if (earlier.answer) return toResponse(earlier.answer);
      if (earlier.state === 'left') continue; // the earlier change was never sent
    }
    const found = earlier.answer ? undefined : await caller.patiently(findEarlier(earlier, next));
    const answer = earlier.answer ? toResponse(earlier.answer) : found && Response.json(found);
    removeChange(earlier);
    if (answer && isMeant) return answer;
  }
  return undefined;
}

/**
 * Whether the same request, sent again, counts as another try of this change. After some minutes it is a new change,
 * unless this one was sent before a restart of the app and doesn't start a run.
 */
const isStillMeant = ({ sentAt, isInherited, sent }: Underway) =>
  Date.now() - sentAt < ALIKE_MS || (isInherited && !isRun(sent.path));

/** Whether the answer may still come. Until then the platform may not show the change yet. */
const mayStillCome = ({ state }: Underway) => state === 'left';

const isOnTime = ({ state, isLate }: Underway) => state === 'left' && !isLate;

async function waitForEarlier(earlier: Underway, signal: AbortSignal | undefined) {
  try {
    await untilCallerLeaves(earlier, signal, earlier.over);
  } catch (thrown) {
    throw failureOf(thrown, earlier);
  }
}

/** Looks for the earlier change on the platform. Undefined if it wasn't done, or if the owner wants to repeat it. */
async function findEarlier(earlier: Underway, next: NewChange): Promise<object | undefined> {
  const found = await earlier.lookUp?.().catch((thrown: unknown) => {
    if (isAway(thrown)) throw thrown; // no connection, so the new change couldn't be sent either
    return UNKNOWN;
  });
  if (!earlier.lookUp || found === UNKNOWN || (!found && mayStillCome(earlier))) {
    await askFirst(earlier);
    return undefined;
  }
  if (found && earlier.sent.path !== next.sent.path)
    throw failure('The first decision has arrived', DECIDED_BEFORE);
  return found;
}

async function askFirst(earlier: Underway) {
  const question =
    questions.get(earlier) ??
    askOwner({ sentAt: earlier.sentAt }).finally(() => void questions.delete(earlier));
  questions.set(earlier, question);
  if (await question) return;
  tellWindow('platform:outdated');
  throw failure('An earlier try may have been done', CHECK_FIRST);
}

/** Sends a change by `go` and waits for the whole answer, even if the caller no longer does. */
export async function sendChange(
  change: NewChange,
  signal: AbortSignal | undefined,
  go: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  signal?.throwIfAborted();
  const one = noteSent(change);
  one.visit = callersVisit();
  try {
    return await untilCallerLeaves(one, signal, sendToTheEnd(one, signal, go));
  } catch (thrown) {
    const end = failureOf(thrown, one);
    if (end === thrown) throw end;
    return lostAnswer(one, end);
  }
}

async function sendToTheEnd(
  one: Underway,
  signal: AbortSignal | undefined,
  go: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  const connection = new AbortController();
  const limit = setTimeout(
    () => connection.abort(new DOMException('It took too long', 'TimeoutError')),
    LONGEST_MS,
  );
  limit.unref();
  try {
    const answer = await go(connection.signal);
    if (isGateways(answer)) throw new Error(`a gateway answered ${answer.status}`);
    if (isStream(answer)) {
      // a stream is cut off if the caller aborts; any other answer is read to the end even then
      const cutOff = () => connection.abort(signal?.reason);
      if (signal?.aborted) cutOff();
      signal?.addEventListener('abort', cutOff, { once: true });
      return watchedStream(answer, {
        ended: () => noteAnswer(one),
        broken(thrown) {
          if (nameOf(thrown) === 'AbortError') removeChange(one);
          else noteLost(one);
          return failureOf(thrown, one);
        },
      });
    }
    const { status, statusText, headers } = answer;
    const whole = { status, statusText, headers, bytes: await answer.arrayBuffer() };
    noteAnswer(one, whole);
    return toResponse(whole);
  } catch (thrown) {
    if (hasNeverLeft(thrown)) removeChange(one);
    else noteLost(one);
    throw thrown;
  } finally {
    clearTimeout(limit);
  }
}

/** Waits for the answer until the caller aborts or its page is closed. The request itself goes on. */
function untilCallerLeaves<Answer>(
  one: Underway,
  signal: AbortSignal | undefined,
  answer: Promise<Answer>,
): Promise<Answer> {
  const gone = callerGone();
  let isHeard = !gone?.aborted;
  if (isHeard) one.listeners++;
  function stopListening() {
    if (isHeard) one.listeners--;
    isHeard = false;
  }
  gone?.addEventListener('abort', stopListening);
  return new Promise<Answer>((resolve, reject) => {
    function leave() {
      stopListening();
      one.isLate ||= nameOf(signal?.reason) === 'TimeoutError';
      reject(signal?.reason as Error);
    }
    signal?.addEventListener('abort', leave, { once: true });
    answer.then(resolve, reject).finally(() => signal?.removeEventListener('abort', leave));
  }).finally(() => gone?.removeEventListener('abort', stopListening));
}

const NO_BODY = [204, 205, 304];

const toResponse = ({ bytes, ...head }: WholeAnswer) =>
  new Response(NO_BODY.includes(head.status) ? null : bytes, head);

const isStream = ({ ok, headers }: Response) =>
  ok && /event-stream|ndjson/.test(headers.get('content-type') ?? '');

/** Whether this is a gateway's error page: it got no answer from the platform, whose own errors are JSON. */
const isGateways = ({ status, headers }: Response) =>
  (status === 502 || status === 504) && !headers.get('content-type')?.includes('json');

interface StreamWatcher {
  /** Called when the stream breaks off. Returns the error that the reader of the stream gets. */
  broken(thrown: unknown): unknown;
  /** Called when the stream has ended, also if its reader has cancelled it. */
  ended?(): void;
}

/** Returns the same response with a stream that tells the watcher how it ends. A refusal isn't watched. */
function watchedStream(answer: Response, { broken, ended }: StreamWatcher): Response {
  const reader = answer.ok ? answer.body?.getReader() : undefined;
  if (!reader) return answer;
  const body = new ReadableStream<Uint8Array>({
    async pull(stream) {
      try {
        const { done, value } = await reader.read();
        if (!done) return stream.enqueue(value);
        ended?.();
        stream.close();
      } catch (failure) {
        stream.error(broken(failure));
      }
    },
    cancel(reason) {
      ended?.();
      return reader.cancel(reason);
    },
  });
  return new Response(body, answer);
}

/**
 * Turns a failure into `NO_ANSWER`, unless the change was never sent or the caller has aborted. If the app has no means
 * to look up whether the change was done, the window's views then read their data again.
 */
function failureOf(thrown: unknown, one?: Underway): unknown {
  const name = nameOf(thrown);
  if (name === 'AbortError' || Object(thrown).code === NO_ANSWER || hasNeverLeft(thrown)) return thrown;
  if (one && !one.lookUp) tellWindow('platform:outdated');
  // keeps the original error's name, such as "TimeoutError"
  return Object.assign(failure('No answer came', NO_ANSWER, thrown), name && { name });
}

/**
 * Looks on the platform whether a change without an answer was done, and returns an answer made from what it finds.
 * Fails with `NOT_ARRIVED` if the change wasn't done, and with `end` if that can't be told.
 */
async function lostAnswer(one: Underway, end: unknown): Promise<Response> {
  let failed = end;
  for (const ms of one.lookUp ? LOOKS_AFTER_MS : []) {
    await pause(ms);
    const found = one.answer ? undefined : await one.lookUp?.().catch(() => UNKNOWN);
    if (one.answer || (found && found !== UNKNOWN)) {
      removeChange(one);
      return one.answer ? toResponse(one.answer) : Response.json(found);
    }
    failed = found || mayStillCome(one) ? end : failure('It has not arrived', NOT_ARRIVED, end);
  }
  if (one.lookUp) tellWindow('platform:outdated');
  throw failed;
}

/** Whether the connection failed or broke off: then `fetch` throws a `TypeError`. */
const isAway = (thrown: unknown) => thrown instanceof TypeError;

const hasNeverLeft = (thrown: unknown) => unconnected.has(Object((Object(thrown) as Error).cause));

const nameOf = (thrown: unknown) => (Object(thrown) as { name?: string }).name;

const failure = (message: string, code: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code });

/**
 * How a change leaves and how it ends: it is answered, it never left, or nobody knows (`NO_ANSWER`). In the last case the
 * platform is asked what has become of it, or the same change once more waits for the owner.
 *
 * The method of a call says what it does: `ASK` changes nothing; `SET` leaves the same behind however often it comes
 * (it stops, pauses, sets or takes back, or has an id by which the platform knows it again); `POST` does something each
 * time. A change is the same one by the `id` that its caller made at the press, without an id by its words and for some
 * minutes. Where one route serves many things, the path's fragment names the thing: `/api/content/slots#7`.
 *
 * What is repeated is looked up first: `traceable-writes.ts` for messages, decisions, runs and mail, `listedAt` for
 * what joins a panel's list, `orFound` in a screen. Else the owner is asked, once and in the main window.
 */
import { subscribe } from 'node:diagnostics_channel';
import { setTimeout as pause } from 'node:timers/promises';
import { tellWindow } from '../foundation/event-hub.ts';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER, NOT_ARRIVED } from '../shared/no-answer.ts';
import type { UnansweredWrite } from '../shared/records/problem.ts';
import { askerGone, askersVisit, isLeft } from './asker.ts';
import {
  ALIKE_MS,
  isAnswered,
  isLost,
  leaves,
  saysTheSame,
  take,
  triesBefore,
  type NewChange,
  type Underway,
  type WholeAnswer,
} from './change-register.ts';
import { isRun } from './traceable-writes.ts';

/** True when it is to be done again. */
type Question = (write: UnansweredWrite) => Promise<boolean>;

/** Why connections never came about. Nothing has left on them, whatever their code. */
const unconnected = new WeakSet<object>();
subscribe('undici:client:connectError', (told) => void unconnected.add((told as { error: Error }).error));

/** No platform is at it for longer. */
const LONGEST_MS = 60 * 60_000;
/** A busy platform may still be at it. */
const LOOKS_AFTER_MS = [0, 1500, 4000];

/** What has become of an earlier try can't be read. */
const UNKNOWN = {};

const questions = new WeakMap<Underway, Promise<boolean>>();
let askOwner: Question = () => Promise.resolve(false);

export const askAboutRepetition = (question: Question) => void (askOwner = question);

/** Who asks: until when they wait, and how their time stands still while the owner is asked something. */
export interface Asker {
  signal?: AbortSignal;
  patiently<Result>(question: Promise<Result>): Promise<Result>;
}

/**
 * Answers what an earlier try of the same change has been answered, or nothing when it is to leave. Fails when the owner
 * wants to look first.
 */
export async function answeredBefore(next: NewChange, asker: Asker): Promise<Response | undefined> {
  for (const earlier of triesBefore(next)) {
    const isMeant = earlier.id === next.id || isStillMeant(earlier);
    if (!isMeant && isRun(next.sent.path) && earlier.state !== 'left') {
      take(earlier);
      continue;
    }
    if ((isOnTime(earlier) || earlier.answer) && !saysTheSame(earlier, next)) continue;
    // a screen's own next steps may be alike; the one that was opened since doesn't know what is under way
    const isInSight = !isLeft(earlier.visit) || earlier.visit === askersVisit();
    const isHeard = earlier.listeners > 0 && isInSight && earlier.id !== next.id;
    if (isOnTime(earlier) && isHeard) continue; // pressed once more while it runs, it is meant as another
    // whoever began it has gone: who asks now hears the rest
    if (isOnTime(earlier)) {
      earlier.visit = askersVisit();
      await hearRest(earlier, asker.signal);
      if (earlier.answer) return toResponse(earlier.answer);
      if (earlier.state === 'left') continue; // it never did
    }
    const found = earlier.answer ? undefined : await asker.patiently(becameOf(earlier, next));
    const answer = earlier.answer ? toResponse(earlier.answer) : found && Response.json(found);
    take(earlier);
    if (answer && isMeant) return answer;
  }
  return undefined;
}

/** Words that an earlier start has left come back to their box, however much later. */
const isStillMeant = ({ sentAt, isInherited, sent }: Underway) =>
  Date.now() - sentAt < ALIKE_MS || (isInherited && !isRun(sent.path));

/** The platform may be at it for long: that it shows nothing of it says nothing yet. */
const mayStillCome = ({ state }: Underway) => state === 'left';

const isOnTime = ({ state, isLate }: Underway) => state === 'left' && !isLate;

async function hearRest(earlier: Underway, signal: AbortSignal | undefined) {
  try {
    await listened(earlier, signal, earlier.over);
  } catch (thrown) {
    throw endOf(thrown, earlier);
  }
}

/** What the platform shows of it. Nothing when it wasn't done, or is to be done again. */
async function becameOf(earlier: Underway, next: NewChange): Promise<object | undefined> {
  const found = await earlier.lookUp?.().catch((thrown: unknown) => {
    if (isAway(thrown)) throw thrown; // this wouldn't get through either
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

/** Sends it, and hears it out whoever stops listening. `go` is one request. */
export async function sendChange(
  change: NewChange,
  signal: AbortSignal | undefined,
  go: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  signal?.throwIfAborted();
  const one = leaves(change);
  one.visit = askersVisit();
  try {
    return await listened(one, signal, heardToItsEnd(one, signal, go));
  } catch (thrown) {
    const end = endOf(thrown, one);
    if (end === thrown) throw end;
    return lostAnswer(one, end);
  }
}

async function heardToItsEnd(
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
    if (isStream(answer) && !signal?.aborted) {
      // it is over when it ends; who listens to it may stop it
      signal?.addEventListener('abort', () => connection.abort(signal.reason), { once: true });
      return heardOut(answer, {
        ended: () => isAnswered(one),
        broken(thrown) {
          if (nameOf(thrown) === 'AbortError') take(one);
          else isLost(one);
          return endOf(thrown, one);
        },
      });
    }
    const { status, statusText, headers } = answer;
    const whole = { status, statusText, headers, bytes: await answer.arrayBuffer() };
    isAnswered(one, whole);
    return toResponse(whole);
  } catch (thrown) {
    if (hasNeverLeft(thrown)) take(one);
    else isLost(one);
    throw thrown;
  } finally {
    clearTimeout(limit);
  }
}

/** Until the asker has had enough or is gone, which only ends the listening. */
function listened<Answer>(
  one: Underway,
  signal: AbortSignal | undefined,
  answer: Promise<Answer>,
): Promise<Answer> {
  const gone = askerGone();
  let isHeard = !gone?.aborted;
  if (isHeard) one.listeners++;
  function isAlone() {
    if (isHeard) one.listeners--;
    isHeard = false;
  }
  gone?.addEventListener('abort', isAlone);
  return new Promise<Answer>((resolve, reject) => {
    function leave() {
      isAlone();
      one.isLate ||= nameOf(signal?.reason) === 'TimeoutError';
      reject(signal?.reason as Error);
    }
    signal?.addEventListener('abort', leave, { once: true });
    answer.then(resolve, reject).finally(() => signal?.removeEventListener('abort', leave));
  }).finally(() => gone?.removeEventListener('abort', isAlone));
}

const NO_BODY = [204, 205, 304];

const toResponse = ({ bytes, ...head }: WholeAnswer) =>
  new Response(NO_BODY.includes(head.status) ? null : bytes, head);

const isStream = ({ ok, headers }: Response) =>
  ok && /event-stream|ndjson/.test(headers.get('content-type') ?? '');

/** It says that it got no answer either. The platform's own refusals are JSON. */
const isGateways = ({ status, headers }: Response) =>
  (status === 502 || status === 504) && !headers.get('content-type')?.includes('json');

interface Hearing {
  /** Answers how reading it fails. */
  broken(thrown: unknown): unknown;
  /** Also when its reader has heard enough. */
  ended?(): void;
}

/** The same answer. When it breaks off, reading it fails as a change without an answer does. */
function heardOut(answer: Response, { broken, ended }: Hearing): Response {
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

/** The failure of a change, told apart: one that never left stays as it is, and so does that of who stopped listening. */
function endOf(thrown: unknown, one?: Underway): unknown {
  const name = nameOf(thrown);
  if (name === 'AbortError' || Object(thrown).code === NO_ANSWER || hasNeverLeft(thrown)) return thrown;
  if (one && !one.lookUp) tellWindow('platform:outdated');
  // a deadline that has passed is still told by the failure's name
  return Object.assign(failure('No answer came', NO_ANSWER, thrown), name && { name });
}

/** What the lost answer would have said. Fails with `end`, or says that nothing was done where that is seen. */
async function lostAnswer(one: Underway, end: unknown): Promise<Response> {
  let failed = end;
  for (const ms of one.lookUp ? LOOKS_AFTER_MS : []) {
    await pause(ms);
    const found = one.answer ? undefined : await one.lookUp?.().catch(() => UNKNOWN);
    if (one.answer || (found && found !== UNKNOWN)) {
      take(one);
      return one.answer ? toResponse(one.answer) : Response.json(found);
    }
    failed = found || mayStillCome(one) ? end : failure('It has not arrived', NOT_ARRIVED, end);
  }
  if (one.lookUp) tellWindow('platform:outdated');
  throw failed;
}

/** Nothing gets through to the platform. */
const isAway = (thrown: unknown) => thrown instanceof TypeError;

const hasNeverLeft = (thrown: unknown) => unconnected.has(Object((Object(thrown) as Error).cause));

const nameOf = (thrown: unknown) => (Object(thrown) as { name?: string }).name;

const failure = (message: string, code: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code });

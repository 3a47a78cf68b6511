// Calls to the platform. The app sends the calls on with its signed-in session; on the platform's site the browser has
// the session. In both cases the page sends a short-lived token made from that session.
import { parsed } from '../../../shared/json-text.ts';
import { sentMethod, type Method } from '../../../shared/records/screen.ts';
import { noAnswerIn, type NoAnswer } from '../../../shared/no-answer.ts';
import type { TeamOutcome } from '../../../shared/records/team.ts';
import { isWebPage } from '../../../shared/web-page.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { makeLanes, type Lane } from './connections.ts';
import { desktop, fromAddress } from './environment.ts';
import { t, type CanvasWord } from '../words/words.ts';
import { clip, str } from './text.ts';

const TOKEN_KEY = 'qve2_token';
const HOME = 'default';
const BUSINESS = /^[\w-]{1,80}$/;
const TIME_LIMIT = 15_000;

/** A call that failed. `status` is 0 if no usable answer came, for example because the platform was out of reach. */
export class HttpError extends Error {
  readonly status: number;
  readonly detail: string;

  constructor(status: number, detail = '') {
    super(detail || `HTTP ${status}`);
    this.status = status;
    this.detail = detail;
  }
}

export interface CallOptions {
  method?: Method;
  /** What the call sends. A form is sent as it is, any other value as JSON. */
  body?: unknown;
  timeout?: number;
  lane?: Lane;
  /** True if the call has to fail when the answer is cut off or isn't JSON, instead of returning nothing. */
  whole?: boolean;
  /** True if the call has to return `UNCHANGED` when the answer is the same as last time. */
  onlyNews?: boolean;
  /**
   * The wait may be cut off when other long calls need the connection. The call then returns `LET_GO`, while the work
   * on the platform goes on.
   */
  mayLetGo?: boolean;
  /** An id for the change that the call makes, by which the page can ask later whether the change was made. */
  changeId?: string;
  /** Reads a successful answer that isn't JSON. */
  take?(answer: Response): Promise<unknown>;
}

export const UNCHANGED = Symbol('as last time');
const LET_GO = Symbol('nobody waits for the answer');

/** The text for each code in `shared/no-answer.ts`. */
const LOST_WORDS = {
  NO_ANSWER: 'noAnswer',
  NOT_ARRIVED: 'notArrived',
  CHECK_FIRST: 'checkFirst',
  DECIDED_BEFORE: 'decidedBefore',
} as const satisfies Record<NoAnswer, CanvasWord>;

/** The last answers by path, by which calls with `onlyNews` find out whether anything has changed. */
const lastAnswers = new Map<string, string>();

export const inLane = makeLanes();

/** The sign-in token. In the app it never reaches the disk; on the platform's site the browser stores it too. */
let heldToken = '';
let redirecting = false;
let businessFallback = false;
let sessionTokenCall: Promise<string> | undefined;
/** True once the page is being closed or reloaded. */
let isPageOver = false;

const getToken = () => (desktop ? heldToken : (storedChoice(TOKEN_KEY) ?? heldToken));

function keepToken(token: string) {
  heldToken = token;
  if (!desktop) storeChoice(TOKEN_KEY, token || null);
}

/**
 * When a page ends, the browser cuts off its calls. They may still succeed, so from then on no call reports a failure.
 */
export function endCallsWithPage() {
  addEventListener('pagehide', () => (isPageOver = true));
  addEventListener('pageshow', () => (isPageOver = false));
}

/** Gets a token for the signed-in session. Empty if the platform refuses to give one; any other failure throws. */
function sessionToken(): Promise<string> {
  return (sessionTokenCall ??= readSessionToken().finally(() => (sessionTokenCall = undefined)));
}

async function readSessionToken(): Promise<string> {
  const { status, value } = await exchange('/api/auth/session-token', { headers: {} }, TIME_LIMIT);
  if (status === 401 || status === 403) return '';
  if (status < 200 || status > 299 || value === undefined) throw new HttpError(0);
  const token = str(Object(value).token);
  if (token) keepToken(token);
  return token;
}

export const readyToken = async () => getToken() || sessionToken();

/** The account that the token belongs to. */
function tokenSub(): string {
  try {
    const claims = getToken().split('.')[1]!.replaceAll('-', '+').replaceAll('_', '/');
    return str(JSON.parse(atob(claims)).sub);
  } catch {
    return '';
  }
}

/**
 * The business whose agents are shown. In the app, the page's address names the business, and the main process reads it
 * there too.
 */
export function openBusiness(): string {
  if (businessFallback) return HOME;
  const account = tokenSub();
  const chosen = account ? (storedChoice(`qve2_business:${account}`) ?? '') : '';
  return fromAddress('business', BUSINESS) || (BUSINESS.test(chosen) ? chosen : HOME);
}

const ofBusiness = /^\/api\/(agents|voice)(?=[/?]|$)/;

function withBusiness(path: string, headers: Record<string, string>): Record<string, string> {
  return ofBusiness.test(path) ? { ...headers, 'X-Business-Id': openBusiness() } : headers;
}

/** Leads to the platform's sign-in page, at most once. */
export function goLogin() {
  if (redirecting) return;
  redirecting = true;
  keepToken('');
  const { pathname, search, hash } = location;
  location.replace(`/login?next=${encodeURIComponent(pathname + search + hash)}`);
}

/** The platform's reason for a refusal. */
export function detailOf(answer: unknown): string {
  const { detail, error, message } = Object(answer);
  const said = detail ?? error ?? message;
  if (Array.isArray(said)) {
    const each = said.map((one) => str(Object(one).msg ?? Object(one).message));
    return clip(each.filter(Boolean).join('; '), 300);
  }
  if (typeof said !== 'object') return clip(said, 300);
  const inside = Object(said);
  return clip(inside.message ?? inside.detail ?? inside.error, 300);
}

/** Calls the platform. Returns the parsed JSON, or undefined if the answer isn't JSON. */
export async function api(path: string, options: CallOptions = {}): Promise<unknown> {
  return call(path, options, {});
}

async function call(
  path: string,
  options: CallOptions,
  repeat: { renewed?: boolean; home?: boolean },
): Promise<unknown> {
  const { method = 'GET', body, timeout, whole = false, onlyNews = false, mayLetGo, take } = options;
  const lane = options.lane ?? (method === 'GET' ? 'read' : 'send');
  const token = await readyToken();
  if (!token) return signIn();
  const headers = withBusiness(path, { Authorization: `Bearer ${token}`, Accept: 'application/json' });
  const business = headers['X-Business-Id'];
  const isForm = body instanceof FormData;
  const hasJson = body !== undefined && !isForm;
  const request = {
    method,
    headers: {
      ...headers,
      ...(hasJson && { 'Content-Type': 'application/json' }),
      ...(options.changeId && { 'X-Change-Id': options.changeId }),
    },
    ...(isForm && { body }),
    ...(hasJson && { body: JSON.stringify(body) }),
  };
  const known = onlyNews ? lastAnswers.get(path) : undefined;
  const limit = timeout || TIME_LIMIT;
  const isChange = method !== 'GET';
  const given = isChange && desktop ? await giveToApp(path, request, limit) : undefined;
  const { status, value, text } = await inLane(
    lane,
    (letGo) =>
      given
        ? exchange(given, {}, 0, { letGo, take, isChange })
        : exchange(path, request, limit, { known, letGo, take, isChange }),
    mayLetGo,
  );
  if (value === UNCHANGED || value === LET_GO) return value;

  const detail = detailOf(value);
  if (
    !desktop && // in the app the business is always the one in this page's address
    status === 404 &&
    business &&
    business !== HOME &&
    !repeat.home &&
    detail === 'business_not_found'
  ) {
    businessFallback = true;
    return call(path, options, { ...repeat, home: true });
  }
  if (status === 401) {
    const renewed = !repeat.renewed && (await sessionToken());
    return renewed && renewed !== token ? call(path, options, { ...repeat, renewed: true }) : signIn();
  }
  // the app answers with 502 and "network" if it can't reach the platform
  if (status === 502 && detail === 'network') throw new HttpError(0);
  const lost = status === 502 && noAnswerIn({ code: detail });
  if (lost) throw new HttpError(0, t(LOST_WORDS[lost]));
  if (status < 200 || status > 299) throw new HttpError(status, detail || `HTTP ${status}`);
  if ((whole && value === undefined) || isWebPage(text)) throw new HttpError(0);
  if (onlyNews) lastAnswers.set(path, text);
  return value;
}

/** Reads an answer that the main process got for the page. Throws the same errors as a call of the page itself. */
export function answerIn({ status = 0, data, lost }: Pick<TeamOutcome, 'status' | 'data' | 'lost'>): unknown {
  if (lost) throw new HttpError(0, t(LOST_WORDS[lost]));
  if (status < 200 || status > 299)
    throw new HttpError(status, status ? detailOf(data) || `HTTP ${status}` : '');
  return data;
}

function signIn(): never {
  goLogin();
  throw new HttpError(401);
}

/**
 * Hands a change to the app's main process, which completes it even if this page ends. It also ends changes that take
 * too long, remembers those without an answer, and may have to ask the owner first. Returns the address where the
 * answer will be.
 */
async function giveToApp(path: string, request: RequestInit & { method: string }, timeout: number) {
  const id = crypto.randomUUID();
  const headers = {
    ...(request.headers as Record<string, string>),
    'X-Answer-At': id,
    'X-Time-Limit': String(timeout),
    'X-Call-Method': request.method, // servers don't accept our own methods, such as ASK
  };
  const given = await fetch(path, { ...request, method: sentMethod(request.method), headers }).catch(
    () => {},
  );
  if (!given?.ok) throw new HttpError(0);
  return `/agents-live/answers/${id}`;
}

interface Waiting extends Pick<CallOptions, 'take'> {
  known?: string;
  letGo?: AbortSignal;
  isChange?: boolean;
}

/** Makes one request. The time limit covers the whole answer. If the answer isn't JSON, `value` is undefined. */
async function exchange(
  path: string,
  request: RequestInit,
  timeout: number,
  { known, letGo, take, isChange = false }: Waiting = {},
) {
  const clocks = [letGo, timeout ? AbortSignal.timeout(timeout) : undefined];
  try {
    const answer = await fetch(path, {
      ...request,
      method: sentMethod(request.method ?? 'GET'),
      credentials: 'same-origin',
      cache: 'no-store',
      signal: AbortSignal.any(clocks.filter((clock) => clock !== undefined)),
    });
    if (answer.ok && take) return { status: answer.status, text: '', value: await take(answer) };
    const text = await answer.text();
    const isKnown = answer.status === 200 && text === known;
    return { status: answer.status, text, value: isKnown ? UNCHANGED : parsed(text) };
  } catch {
    if (isPageOver) await new Promise(() => {});
    if (letGo?.aborted) return { status: 0, text: '', value: LET_GO };
    throw new HttpError(0, isChange && globalThis.navigator?.onLine ? t('noAnswer') : '');
  }
}

/**
 * The text to show for a failed call: the reason that the failure gives, else `network`. Empty if the sign-in page is
 * about to open.
 */
export function failureWords(failure: unknown, network: string): string {
  if (!(failure instanceof HttpError)) return network;
  return failure.status === 401 ? '' : failure.detail || network;
}

/**
 * Like `failureWords`, but `place` puts the reason into a sentence such as "Couldn't send: …". If no answer came, the
 * outcome is unknown, so the reason is returned without that sentence.
 */
export function failureBehind(failure: unknown, place: (detail: string) => string): string {
  const words = failureWords(failure, t('network'));
  const isUnheard = failure instanceof HttpError && !failure.status && failure.detail !== '';
  return words && !isUnheard ? place(words) : words;
}

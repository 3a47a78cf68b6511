// The one way to the platform. In the app the requests are sent on with the signed-in session; on the platform's site the
// browser's session serves. Either way the page carries a short-lived token made of that session.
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

/** `status` is 0 when no whole answer came in time. */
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
  /** A form goes out as it is, any other value as JSON. */
  body?: unknown;
  timeout?: number;
  lane?: Lane;
  /** An answer that is cut off or no JSON is a failed call, not an empty one. */
  whole?: boolean;
  /** Answers `UNCHANGED` when the platform says the very same as last time. */
  onlyNews?: boolean;
  /** The wait may be cut when other long calls need the connection. Answers `LET_GO` then; what it began goes on. */
  mayLetGo?: boolean;
  /** The name of a change, see `taking`. */
  changeId?: string;
  /** Reads a good answer that is no JSON. */
  take?(answer: Response): Promise<unknown>;
}

export const UNCHANGED = Symbol('as last time');
export const LET_GO = Symbol('nobody waits for the answer');

/** What became of a change that got no answer of its own. */
const LOST_WORDS = {
  NO_ANSWER: 'noAnswer',
  NOT_ARRIVED: 'notArrived',
  CHECK_FIRST: 'checkFirst',
  DECIDED_BEFORE: 'decidedBefore',
} as const satisfies Record<NoAnswer, CanvasWord>;

/** By path: the last answer of those who only want news. */
const lastAnswers = new Map<string, string>();

export const inLane = makeLanes();

/** In the app the token never reaches the disk. On the site the key is the site's own. */
let heldToken = '';
let redirecting = false;
let businessFallback = false;
let sessionTokenCall: Promise<string> | undefined;

export const getToken = () => (desktop ? heldToken : (storedChoice(TOKEN_KEY) ?? heldToken));

function keepToken(token: string) {
  heldToken = token;
  if (!desktop) storeChoice(TOKEN_KEY, token || null);
}

/** Makes a token of the signed-in session. Empty when that is refused; any other failure is a failed call. */
export function sessionToken(): Promise<string> {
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

/** The account that the token speaks for. */
export function tokenSub(token = getToken()): string {
  try {
    const claims = token.split('.')[1]!.replaceAll('-', '+').replaceAll('_', '/');
    return str(JSON.parse(atob(claims)).sub);
  } catch {
    return '';
  }
}

/** Whose agents are shown. In the app the address names them, and the main process reads it there. */
export function openBusiness(): string {
  if (businessFallback) return HOME;
  const account = tokenSub();
  const chosen = account ? (storedChoice(`qve2_business:${account}`) ?? '') : '';
  return fromAddress('business', BUSINESS) || (BUSINESS.test(chosen) ? chosen : HOME);
}

const ofBusiness = /^\/api\/(agents|voice)(?=[/?]|$)/;

export function withBusiness(path: string, headers: Record<string, string>): Record<string, string> {
  return ofBusiness.test(path) ? { ...headers, 'X-Business-Id': openBusiness() } : headers;
}

/** Hands the owner to the platform's sign-in page, once in the page's life. */
export function goLogin() {
  if (redirecting) return;
  redirecting = true;
  keepToken('');
  const { pathname, search, hash } = location;
  location.replace(`/login?next=${encodeURIComponent(pathname + search + hash)}`);
}

/** What the platform says about a refusal. */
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

/** One platform call. Answers the parsed JSON, or nothing for an answer without any. */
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
    !desktop && // there the address alone tells the business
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
  // what the app answers when it can't reach the platform
  if (status === 502 && detail === 'network') throw new HttpError(0);
  const lost = status === 502 && noAnswerIn({ code: detail });
  if (lost) throw new HttpError(0, t(LOST_WORDS[lost]));
  if (status < 200 || status > 299) throw new HttpError(status, detail || `HTTP ${status}`);
  if ((whole && value === undefined) || isWebPage(text)) throw new HttpError(0);
  if (onlyNews) lastAnswers.set(path, text);
  return value;
}

/** What the main process was answered for the page, or its failure as if the page had asked. */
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
 * In the app a change leaves at once, however many answers this page waits for, and whether or not it goes on. The main
 * process also ends one that takes too long: it remembers which ones got no answer, and may have to ask the owner first.
 * Answers where the answer will be.
 */
async function giveToApp(path: string, request: RequestInit & { method: string }, timeout: number) {
  const id = crypto.randomUUID();
  const headers = {
    ...(request.headers as Record<string, string>),
    'X-Answer-At': id,
    'X-Time-Limit': String(timeout),
    'X-Call-Method': request.method, // no server takes a method of our own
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

/** The time limit covers the whole answer. A body that is no JSON counts as none. */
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
    if (letGo?.aborted) return { status: 0, text: '', value: LET_GO };
    throw new HttpError(0, isChange && globalThis.navigator?.onLine ? t('noAnswer') : '');
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** What a failed call has to say to the owner; empty when the page is on its way to sign-in. */
export function failureWords(failure: unknown, network: string): string {
  if (!(failure instanceof HttpError)) return network;
  return failure.status === 401 ? '' : failure.detail || network;
}

/** The same behind words of the place, such as "Couldn't send: …". Where no answer came, those would claim too much. */
export function failureBehind(failure: unknown, place: (detail: string) => string): string {
  const words = failureWords(failure, t('network'));
  const isUnheard = failure instanceof HttpError && !failure.status && failure.detail !== '';
  return words && !isUnheard ? place(words) : words;
}

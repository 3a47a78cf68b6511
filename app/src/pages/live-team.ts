// The origin of the team canvas: its page, and below "/api/" the platform as the owner sees it. The app's own screens
// show private files from there too. The shell lets only requests in that carry this launch's secret.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { serveFiles } from '../foundation/serve-files.ts';
import { apiBase } from '../platform/address.ts';
import { canvasHeaders } from '../platform/business-scope.ts';
import { outcomesOf } from '../platform/change-register.ts';
import { abortable, request } from '../platform/request.ts';
import { currentLang } from '../settings/main-words.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { noAnswerIn } from '../shared/no-answer.ts';
import { teamOrigin } from '../shared/own-origin.ts';
import { checkedPath } from '../shared/platform-path.ts';
import { MAIN_BUSINESS } from '../shared/records/basics.ts';
import { sentMethod } from '../shared/records/screen.ts';
import { shell } from '../shell/index.ts';
import { partitions } from './partitions.ts';
import { samePlatform } from './platform-address.ts';
import { requireSession } from './session-cookie.ts';
import { answerOfFile, dropFile, readTeamFile } from './team-files.ts';

/** The same on the canvas's origin and on the platform's website. */
export const canvasPath = '/agents-live';

/** How long the page waits for a change: it is ended here, so that a late one is known as unanswered. */
const TIME_LIMIT = 'x-time-limit';
/** What the call does, see `Method`. */
const CALL_METHOD = 'x-call-method';
/** Where the page will ask for the answer of a change, which doesn't end with it. */
const ANSWER_AT = 'x-answer-at';
/** By which the next page can ask what became of a change. */
const CHANGE_ID = 'x-change-id';
/** Never sent on. The browser takes more packings than this process can unpack. */
const HOP = [
  'host',
  'origin',
  'referer',
  'cookie',
  'connection',
  'content-length',
  'accept-encoding',
  TIME_LIMIT,
  CALL_METHOD,
  CHANGE_ID,
  ANSWER_AT,
];
/** The page's own reads, not what the browser loads or saves for it. */
const readModes = ['cors', 'same-origin'];
/** Never passed back. */
const KEPT_BACK = [
  'set-cookie',
  'connection',
  'content-encoding',
  'content-length',
  'transfer-encoding',
  'content-security-policy',
];
/** The browser would keep an answer on disk, past a change of business and past the sign-out. */
const neverStored = { 'cache-control': 'no-store' };

/** The page's script, style, fonts and words, and no way out of their folder. */
const pageParts = /^\/agents-live\/[\w-][\w.-]*\.(js|css|woff2)$/;

/** How the app's own screens ask for a file, see `mediaAddress`. */
const ofBusiness = /^\/of\/([\w%-]{1,80})(\/.*)$/;

const answerOfChange = /^\/agents-live\/answers\/([\w-]{1,80})$/;
const answers = new Map<string, Promise<Response>>();
/** The page asks for no more than a few at once, each for some minutes. */
const ANSWERS_KEPT_MS = 15 * 60_000;

/** One that goes with a message. */
const fileOfMessage = /^\/agents-live\/files\/([\w-]{1,80})$/;

let hasPage = false;

export const hasTeamCanvas = () => hasPage;

export function serveTeamCanvas(pageFile: string) {
  hasPage = existsSync(pageFile);
  const files = serveFiles(dirname(pageFile));
  shell.partition(partitions.team).serve(teamOrigin, (asked) => {
    const { pathname } = new URL(asked.url);
    if (pathname === canvasPath || pathname === `${canvasPath}/`) return canvasPage(pageFile);
    if (pageParts.test(pathname)) return files(new Request(teamOrigin + pathname.slice(canvasPath.length)));
    if (pathname === `${canvasPath}/outcomes`) return outcomes(asked);
    const place = answerOfChange.exec(pathname)?.[1];
    if (place) return answers.get(place) ?? notFound();
    const file = fileOfMessage.exec(pathname)?.[1];
    if (file) return takeFile(file, asked);
    const [, business = businessOfPage(asked.headers.get('referer')), path = pathname] =
      ofBusiness.exec(pathname) ?? [];
    if (!checkedPath(path)?.startsWith('/api/')) return notFound();
    return forward(asked, path, decodeURIComponent(business));
  });
}

/** What a screen puts in front of a private file's "/api/" path. */
export function mediaOrigin(): string {
  requireSession();
  return teamOrigin;
}

export const isCanvas = (address: string) => samePlatform(address, teamOrigin);

/** The platform's own page for an address of the canvas. */
export function websiteFor(address: string): string {
  const { pathname, search, hash } = new URL(address);
  return apiBase() + pathname + search + hash;
}

/** Tells the canvas the owner's language, and which computer "my computer" is. Empty, or with its "?". */
export function canvasQuery(more: Record<string, string> = {}): string {
  const [lang, deviceId] = [currentLang(), loadConfig().device_id ?? ''];
  const query = new URLSearchParams({
    ...(/^[a-z]{2}(-[a-z]{2})?$/.test(lang) && { lang }),
    ...(/^[\w-]{4,80}$/.test(deviceId) && { desktop_device: deviceId }),
    ...more,
  });
  return query.size ? `?${query}` : '';
}

const notFound = () => new Response(null, { status: 404 });

async function canvasPage(file: string): Promise<Response> {
  const headers = { 'content-type': 'text/html; charset=utf-8', ...neverStored };
  return readFile(file).then((page) => new Response(page, { headers }), notFound);
}

/** The page's address names the business that it was loaded for, also while it runs on after another one was opened. */
export const businessOfPage = (page: string | null) =>
  (page && new URL(page).searchParams.get('business')) || MAIN_BUSINESS;

async function outcomes({ url }: Request): Promise<Response> {
  const ids = new URL(url).searchParams.get('ids') ?? '';
  return Response.json(await outcomesOf(ids.split(',')), { headers: neverStored });
}

/** The page gives it with POST, and waits with GET for what the platform says of it. */
async function takeFile(id: string, asked: Request): Promise<Response> {
  const { method, headers, url } = asked;
  if (method === 'GET') return Response.json(await answerOfFile(id), { headers: neverStored });
  if (method === 'DELETE') dropFile(id);
  if (method === 'POST') {
    const { searchParams } = new URL(url);
    void readTeamFile(id, {
      business: businessOfPage(headers.get('referer')),
      agentId: searchParams.get('agent') ?? '',
      name: searchParams.get('name') ?? '',
      bytes: new Uint8Array(await asked.arrayBuffer()),
      type: headers.get('content-type') ?? '',
    });
  }
  return new Response(null, { status: 204 });
}

async function forward(asked: Request, pathname: string, business: string): Promise<Response> {
  const body = asked.body ? new Uint8Array(await asked.arrayBuffer()) : undefined;
  const place = asked.headers.get(ANSWER_AT);
  const answer = sendOn(asked, { pathname, business, body, signal: place ? undefined : asked.signal }).catch(
    (failure: unknown) => Response.json({ detail: noAnswerIn(failure) ?? 'network' }, { status: 502 }),
  );
  if (!place) return answer;
  answers.set(place, answer);
  setTimeout(() => answers.delete(place), ANSWERS_KEPT_MS).unref();
  return new Response(null, { status: 202 });
}

interface Forwarded {
  pathname: string;
  business: string;
  body?: Uint8Array<ArrayBuffer>;
  signal?: AbortSignal;
}

async function sendOn(asked: Request, { pathname, business, body, signal }: Forwarded): Promise<Response> {
  const said = asked.headers.get(CALL_METHOD) ?? '';
  const id = asked.headers.get(CHANGE_ID) ?? undefined;
  const method = sentMethod(said) === asked.method ? said : asked.method;
  const { search } = new URL(asked.url);
  const headers = canvasHeaders(without(HOP, asked.headers), pathname, business);
  const send = (own = signal) =>
    request(pathname + search, { method, headers, body, signal: own, id, business: false });
  const timeoutMs = Number(asked.headers.get(TIME_LIMIT));
  const answer = timeoutMs
    ? await abortable({ signal, timeoutMs }, (own) => send(own).then(whole))
    : await send();
  const passed = without(KEPT_BACK, answer.headers);
  // a saved file is called what the page says, which this header would overrule
  if (!readModes.includes(asked.headers.get('sec-fetch-mode') ?? 'cors'))
    delete passed['content-disposition'];
  return new Response(answer.body, {
    status: answer.status,
    statusText: answer.statusText,
    headers: { ...passed, ...neverStored },
  });
}

const whole = async (answer: Response) =>
  answer.body ? new Response(await answer.arrayBuffer(), answer) : answer;

const without = (names: string[], headers: Headers) =>
  Object.fromEntries([...headers].filter(([name]) => !names.includes(name)));

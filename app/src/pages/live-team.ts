// Serves the origin of the team canvas: its page, and below "/api/" the platform with the owner's session. The app's
// own screens also load private files from this origin. The server in `shell/` lets only requests through that have a
// secret of this launch.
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

/** The path of the team canvas's page, the same on this origin and on the platform's website. */
export const canvasPath = '/agents-live';

/**
 * A header of a change (a request that writes) with how many milliseconds the page waits for the answer. After that the
 * change counts as unanswered.
 */
const TIME_LIMIT = 'x-time-limit';
/** A header with the call's method, see `Method`. */
const CALL_METHOD = 'x-call-method';
/** A header with an id by which the page will fetch a change's answer. The change goes on if the page is closed. */
const ANSWER_AT = 'x-answer-at';
/** A header with the change's id, by which a page that is loaded later can ask for the result. */
const CHANGE_ID = 'x-change-id';
/** Headers that aren't forwarded. `accept-encoding` may have encodings that this process can't decode. */
const NOT_FORWARDED = [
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
/** The `sec-fetch-mode` of requests by the page's script. The browser's own requests, as for a picture, have others. */
const readModes = ['cors', 'same-origin'];
/** Headers of the platform's answers that aren't passed on to the page. */
const KEPT_BACK = [
  'set-cookie',
  'connection',
  'content-encoding',
  'content-length',
  'transfer-encoding',
  'content-security-policy',
];
/** Keeps the browser from storing answers, which must not outlive the sign-out. */
const neverStored = { 'cache-control': 'no-store' };

/** The page's own files. The pattern allows no other folder. */
const pageParts = /^\/agents-live\/[\w-][\w.-]*\.(js|css|woff2)$/;

/** Addresses of private files for the app's own screens, see `mediaAddress`. */
const ofBusiness = /^\/of\/([\w%-]{1,80})(\/.*)$/;

const answerOfChange = /^\/agents-live\/answers\/([\w-]{1,80})$/;
const answers = new Map<string, Promise<Response>>();
/** How long an answer is kept for the page. */
const ANSWERS_KEPT_MS = 15 * 60_000;

/** The path of a file that is attached to a message. */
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

/** The origin for private files: a screen puts this origin before the file's "/api/" path. */
export function mediaOrigin(): string {
  requireSession();
  return teamOrigin;
}

export const isCanvas = (address: string) => samePlatform(address, teamOrigin);

/** The address of the same page on the platform's website. */
export function websiteFor(address: string): string {
  const { pathname, search, hash } = new URL(address);
  return apiBase() + pathname + search + hash;
}

/** The team canvas's query with the owner's language and this device's id. Begins with "?" unless it is empty. */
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

/** The business for which the page was loaded, by its address. The owner may have opened another since. */
export const businessOfPage = (page: string | null) =>
  (page && new URL(page).searchParams.get('business')) || MAIN_BUSINESS;

async function outcomes({ url }: Request): Promise<Response> {
  const ids = new URL(url).searchParams.get('ids') ?? '';
  return Response.json(await outcomesOf(ids.split(',')), { headers: neverStored });
}

/** POST uploads a file, GET waits until the platform has read it, DELETE removes it. */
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
  const headers = canvasHeaders(without(NOT_FORWARDED, asked.headers), pathname, business);
  const send = (own = signal) =>
    request(pathname + search, { method, headers, body, signal: own, id, business: false });
  const timeoutMs = Number(asked.headers.get(TIME_LIMIT));
  const answer = timeoutMs
    ? await abortable({ signal, timeoutMs }, (own) => send(own).then(whole))
    : await send();
  const passed = without(KEPT_BACK, answer.headers);
  // in a download this header would replace the file name that the page has chosen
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

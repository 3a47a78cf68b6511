// Decides whether a request of the captured application may be sent: only if its method, path and parameters show that
// it reads. In doubt it is refused. Then a part of the page may stay empty, but the owner's data is safe.
import { decoded } from '../../shared/web-address.ts';
import { isFireberryReadQuery, isFireberryViewRead } from './crm-reads.ts';
import { MARKER } from './fill-marker.ts';
import { parseUrl } from './parse-url.ts';
import {
  hasOtherScheme,
  hasWriteWord,
  isActingUrl,
  isDownload,
  isUnsafeUrl,
  isWriteAction,
  isWriteParameter,
  isWriteWord,
} from './safety.ts';
import { asRead, isIdSegment } from './url-identity.ts';

export interface SealRequest {
  method?: string;
  url: string;
  body?: string;
  /** The type of the request, such as "script". Different parts of the browser use different names for the types. */
  resourceType?: string;
  /** The value of a header by which the server treats the request as one of another method. */
  methodOverride?: string;
  /** False if the request has a body that couldn't be read. */
  bodyKnown?: boolean;
}

export interface RequestDecision {
  /** Null if that can't be decided, because the request's body couldn't be read. */
  allow: boolean | null;
  reason: string;
  /** Whether the refused request shows how the application saves data, and so is recorded. */
  contract?: boolean;
}

const READS = ['GET', 'HEAD', 'OPTIONS', 'TRACE'];
const SERVER_PAGE = /\.(?:aspx|ashx|asmx|svc|php|jsp|do|action|cgi|json|xml)$/i;
const ACTION = /[?&;](?:action|op|cmd|do|mode|task|act|operation|_?method)=([^&#]+)/gi;
const ANYWHERE = 'https://relative.invalid/';

const refused = (reason: string): RequestDecision => ({ allow: false, reason, contract: true });
const read = (reason = 'read'): RequestDecision => ({ allow: true, reason, contract: false });

function partsOf(address: string) {
  const url = parseUrl(address, ANYWHERE);
  if (!url) return { path: address.split('?')[0] ?? '', query: '' };
  return { path: decoded(url.pathname), query: decoded(url.search) };
}

/**
 * Pages of WordPress that are named like actions, but only show a list or a form if the address has no query. In other
 * applications, such an address may import or update something.
 */
const KNOWN_PAGES = /\/wp-admin\/(?:import|plugin-install|theme-install|update-core)\.php$/;

/**
 * The last part of a path that may name an action, not a record's id. A long word looks like an id, but counts if it
 * has no digit and contains a word for writing.
 */
function actionOf(path: string): string {
  const segments = path.split('/').filter(Boolean).reverse();
  for (const segment of segments) {
    const name = segment.replace(SERVER_PAGE, '');
    if (!isIdSegment(segment) || (!/\d/.test(segment) && hasWriteWord(name))) return name;
  }
  return '';
}

/**
 * The method by which the server treats a request. A header or parameter may name one that writes, which then counts.
 */
function realMethod(method: string, query: string, { body = '', methodOverride = '' }: SealRequest) {
  const tunnel = /(?:^|&)_method=([a-z]{3,7})/i.exec(body) ?? /[?&;]_method=([a-z]{3,7})/i.exec(query);
  const wishes = [methodOverride, tunnel?.[1] ?? ''].map((one) => one.toUpperCase());
  const write = wishes.find((one) => one && !READS.includes(one));
  return { real: write ?? method, isTunnelled: wishes.some(Boolean) };
}

export function requestGuard(
  request: SealRequest,
  context: { filling?: boolean; sealed?: boolean } = {},
): RequestDecision {
  const { url, body = '' } = request;
  const sent = (request.method || 'GET').toUpperCase();
  const parts = partsOf(url);
  const { path, query } = parts;
  const last = actionOf(path);

  if (context.filling) {
    if (!READS.includes(sent) || hasWriteWord(last)) return refused(`filling:${sent}`);
    return { allow: false, reason: 'filling:read-held', contract: false };
  }
  if ((url + body).toUpperCase().includes(MARKER)) return refused('synthetic-marker');

  const { real, isTunnelled } = realMethod(sent, query, request);
  if (!READS.includes(real)) {
    if (real === 'POST' && sent === 'POST' && !isTunnelled) {
      if (isFireberryReadQuery(request)) return read('read:fireberry-query');
      if (isFireberryViewRead(request)) return read('read:fireberry-view');
    }
    return refused(`method:${real}`);
  }
  const isKnownPage = !/[?#]/.test(url) && KNOWN_PAGES.test(path);
  if (hasWriteWord(last) && !isStaticResource(request) && !isOwnScript(request, parts) && !isKnownPage)
    return refused(`get-action-path:${last.slice(0, 40)}`);
  for (const [, value = ''] of query.matchAll(ACTION)) {
    if (isWriteAction(value)) return refused(`get-action-param:${value.slice(0, 40)}`);
  }
  for (const [name, value] of parseUrl(asRead(url), ANYWHERE)?.searchParams ?? []) {
    if (isWriteParameter(name, value)) return refused(`get-action-param:${name.slice(0, 40)}`);
  }
  const isUnsafe = [url, path].some(isActingUrl) || (isUnsafeUrl(url) && !isDownload(url));
  if (isUnsafe && !hasOtherScheme(url)) return { allow: false, reason: 'unsafe-url', contract: false };
  return read();
}

const SUFFIXES: Record<string, RegExp> = {
  script: /\.m?js$/i,
  stylesheet: /\.css$/i,
  font: /\.(?:woff2?|ttf|otf|eot)$/i,
  image: /\.(?:png|jpe?g|gif|webp|avif|svg|ico)$/i,
  media: /\.(?:mp4|webm|ogg|mp3|wav)$/i,
};

/** A version in the query, by which an application makes browsers load a changed file of its program again. */
const VERSION = /^\?(?:v|ver|version)=[\w.-]+$/i;

/**
 * Whether the request loads a script or style sheet of the application's own site: from a typical folder, or with a
 * version. A script named only "delete.js" may be an action, even with a version.
 */
function isOwnScript({ resourceType = '' }: SealRequest, { path, query }: ReturnType<typeof partsOf>) {
  if (!/^(?:script|stylesheet)$/i.test(resourceType)) return false;
  const suffix = SUFFIXES[resourceType.toLowerCase()]!;
  const folders = path.split('/');
  const name = (folders.pop() ?? '').replace(suffix, '');
  const hasVersion = VERSION.test(query) && !isWriteWord(name.toLowerCase());
  return suffix.test(path) && (hasVersion || folders.some((folder) => SCRIPTS.test(folder)));
}

/** Names of folders with pictures. An icon there may be named after an action, such as "delete.png". */
const PICTURES = /^(?:images?|img|icons?)$/i;

/** Names of folders with a program's files. A script there may be named after an action, such as "cancel.js". */
const STATIC = /^(?:assets?|static|dist|build)$/i;
const SCRIPTS = /^(?:js|javascripts?|scripts?|lib|vendor|css|styles?)$/i;

/**
 * Whether the request loads a file of the application's program. Judged by its type, and by its folder or a fingerprint
 * in its name.
 */
export function isStaticResource({ method = 'GET', url: address, resourceType = '' }: SealRequest): boolean {
  const suffix = SUFFIXES[resourceType.toLowerCase()];
  const url = parseUrl(address);
  if (!suffix || !/^(?:GET|HEAD)$/i.test(method) || !url) return false;
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  const path = decoded(url.pathname);
  if (!suffix.test(path)) return false;
  const folders = path.split('/');
  const name = (folders.pop() ?? '').replace(suffix, '');
  if (suffix === SUFFIXES['image'] && folders.some((one) => PICTURES.test(one))) return true;
  if (folders.some((one) => STATIC.test(one))) return true;
  return !isWriteWord(name.toLowerCase()) && /[-.]\w{8,}$/.test(name);
}

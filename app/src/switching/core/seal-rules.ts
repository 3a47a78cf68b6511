// Whether a request of the captured application may leave: only what is a read by its method, path and parameters. When
// these rules err, they refuse; a panel of the captured page then stays empty, and the owner's data stays as it is.
import { isFireberryReadQuery, isFireberryViewRead } from './crm-reads.ts';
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
  /** As the browser names it, in any of its ways. */
  resourceType?: string;
  /** The value of a header that overrides the method. */
  methodOverride?: string;
  /** False when there is a body that nobody could read. */
  bodyKnown?: boolean;
}

export interface RequestDecision {
  /** Null when it can't be decided. */
  allow: boolean | null;
  reason: string;
  /** The refusal shows where the application writes, and is kept as evidence. */
  contract?: boolean;
}

const READS = ['GET', 'HEAD', 'OPTIONS', 'TRACE'];
const SERVER_PAGE = /\.(?:aspx|ashx|asmx|svc|php|jsp|do|action|cgi|json|xml)$/i;
const ACTION = /[?&;](?:action|op|cmd|do|mode|task|act|operation|_?method)=([^&#]+)/gi;
const MARKER = 'QVE2SW';
const ANYWHERE = 'https://relative.invalid/';

const refused = (reason: string): RequestDecision => ({ allow: false, reason, contract: true });
const read = (reason = 'read'): RequestDecision => ({ allow: true, reason, contract: false });

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

function partsOf(address: string) {
  const url = parseUrl(address, ANYWHERE);
  if (!url) return { path: address.split('?')[0] ?? '', query: '' };
  return { path: decoded(url.pathname), query: decoded(url.search) };
}

/**
 * The last words of a path that name what it does. The ids behind them are passed over, but a long word looks like an id:
 * without a digit it is named too when it writes.
 */
function actionOf(path: string): string {
  const segments = path.split('/').filter(Boolean).reverse();
  for (const segment of segments) {
    const name = segment.replace(SERVER_PAGE, '');
    if (!isIdSegment(segment) || (!/\d/.test(segment) && hasWriteWord(name))) return name;
  }
  return '';
}

/** A tunnel only ever makes a write of a request. */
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
  const { path, query } = partsOf(url);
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
  if (hasWriteWord(last) && !isStaticResource(request) && !isOwnScript(request, path))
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

/** Of another site these folders prove nothing. */
const isOwnScript = ({ resourceType = '' }: SealRequest, path: string) =>
  /^(?:script|stylesheet)$/i.test(resourceType) &&
  SUFFIXES[resourceType.toLowerCase()]!.test(path) &&
  path
    .split('/')
    .slice(0, -1)
    .some((folder) => SCRIPTS.test(folder));

/** Icons are called by what their buttons do. */
const PICTURES = /^(?:images?|img|icons?)$/i;

/** What programs lie in, so that a script there may be called by what it is for, as "cancel.js" is. */
const STATIC = /^(?:assets?|static|dist|build)$/i;
const SCRIPTS = /^(?:js|javascripts?|scripts?|lib|vendor|css|styles?)$/i;

/** A typed file of a static folder, or one with a fingerprint in its name. */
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

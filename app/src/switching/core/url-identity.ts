// Decides when two addresses show the same screen or the same kind of screen. The platform uses the same rules.
import { parseUrl } from './parse-url.ts';

interface UrlIdentity {
  normalized: string;
  /** `normalized` with the ids of records replaced by "{id}". */
  template: string;
  pathTemplate: string;
  /** The page that a single-page application names after "#". Empty if there is none. */
  hashRoute: string;
  origin: string;
}

const VOLATILE_KEYS = new Set(
  '_ ts timestamp nocache cachebust rand random v utm_source utm_medium utm_campaign utm_term utm_content fbclid gclid'.split(
    ' ',
  ),
);

const ID_KEYS = new Set(
  (
    'id uid guid recordid record_id objectid object_id itemid item_id contactid leadid dealid accountid key pk token ' +
    'sessionid session_id'
  ).split(' '),
);

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const isIdSegment = (segment: string) =>
  /^\d+$/.test(segment) ||
  UUID.test(segment) ||
  /^[0-9a-f]{10,}$/i.test(segment) ||
  /^[\w-]{22,}$/.test(segment);

/** Removes the random parts of names, as in "editor-dda1f792-…". */
export const withoutMadeUp = (text: string) =>
  text
    .replace(/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi, '')
    .replace(/(?<![\da-z])(?=[a-f]*\d)[\da-f]{8,}(?![\da-z])/gi, '');

export const withoutNumbers = (text: string) => withoutMadeUp(text).replace(/\d+/g, '');

export const templatePath = (path: string) =>
  path
    .split('/')
    .map((segment) => (isIdSegment(segment) ? '{id}' : segment))
    .join('/');

const isId = (key: string, value: string) => ID_KEYS.has(key.toLowerCase()) || isIdSegment(value);

const byText = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);

const known = new Map<string, UrlIdentity>();

/** Identifies an address. The results are cached, since every link of every page is compared with the whole queue. */
export function normalizeUrl(raw: string): UrlIdentity {
  const found = known.get(raw) ?? identityOf(raw);
  if (known.size > 20_000) known.clear();
  known.set(raw, found);
  return found;
}

function identityOf(raw: string): UrlIdentity {
  const text = raw.trim();
  const url = text ? parseUrl(text) : null;
  if (!url) return { normalized: text, template: text, pathTemplate: '', hashRoute: '', origin: '' };

  const fragment = url.hash.slice(1);
  const hashRoute = /^!?\//.test(fragment) ? fragment.replace(/^!/, '') : '';
  const pairs = [...url.searchParams]
    .filter(([key]) => !VOLATILE_KEYS.has(key.toLowerCase()))
    .sort(([key, value], [otherKey, otherValue]) => byText(key, otherKey) || byText(value, otherValue));
  const put = (path: string, query: string[], route: string) =>
    `${url.protocol}//${url.host.toLowerCase()}${path || '/'}` +
    (query.length ? `?${query.join('&')}` : '') +
    (route && `#${route}`);

  const pathTemplate = templatePath(url.pathname);
  return {
    normalized: put(
      url.pathname,
      pairs.map((pair) => pair.map(encodeURIComponent).join('=')),
      hashRoute,
    ),
    template: put(
      pathTemplate,
      pairs.map(([key, value]) => `${key}=${isId(key, value) ? '{id}' : value}`),
      templatePath(hashRoute),
    ),
    pathTemplate,
    hashRoute,
    origin: url.origin,
  };
}

/** The address with "&" between parameters, which some applications separate by semicolons. Only for comparisons. */
export const asRead = (address: string) =>
  address.replace(/\?[^#]*/, (query) => query.replace(/;(?=[\w.%[\]-]+=)/g, '&'));

/** A text that identifies the kind of a page: addresses that differ only in the ids of records are of one kind. */
export const kindOfPage = (address: string) => normalizeUrl(asRead(address)).template;

/** The address without the last part of its path, and with "{id}" for the ids of records. */
export const folderOf = (address: string) => {
  const { origin, pathTemplate } = normalizeUrl(address);
  return origin + pathTemplate.replace(/[^/]*$/, '');
};

/** The ids of records in the query of an address. */
export const recordIds = ({ searchParams }: URL) =>
  [...searchParams].flatMap(([key, value]) => (ID_KEYS.has(key.toLowerCase()) ? [value] : []));

/** Identifies the record that an address shows, regardless of the rest of the address. Empty if it shows none. */
export function recordOf(address: string): string {
  const { normalized, template } = normalizeUrl(asRead(address));
  const url = template.includes('{id}') && parseUrl(normalized);
  if (!url) return '';
  const ids = [...url.searchParams].filter(([key, value]) => isId(key, value));
  return [url.pathname, ...ids.map((pair) => pair.join('='))].join(' ');
}

export function sameOrigin(address: string, origins: string[]): boolean {
  const url = parseUrl(address);
  return url !== null && origins.includes(url.origin);
}

export const screenKey = (normalized: string, fingerprint = '') =>
  fingerprint ? `${normalized}#state:${fingerprint}` : normalized;

/** A short hash of a text (FNV-1a over whole UTF-16 units). Use it for keys and comparisons, not for secrets. */
export function hashString(text: string): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

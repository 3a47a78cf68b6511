// Recognises the POST requests by which one customer-management application only reads. All others count as writes.
import { parseUrl } from './parse-url.ts';

/** The application's present and former domains. The real names have to be entered here. */
const WEB_HOSTS = ['app.fireberry.example', 'app.former-fireberry.example'];
const API_HOSTS = ['api.fireberry.example', 'api.former-fireberry.example'];

interface ReadByPost {
  url: string;
  body?: string;
  resourceType?: string;
}

const MOST_CHARACTERS = 262_144;
const NAME = /^[\w.-]{1,200}$/;
const ID = '[1-9]\\d*';
const VIEW = new RegExp(
  `^/api/v2/views/${ID}/(?:default|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})/(data|count)$`,
  'i',
);
const FIELDS = new RegExp(`^/api/v2/metadata/fields/${ID}$`);

const QUERY_KEYS = (
  'objectType objecttype fields query filter orderBy groupBy pageNumber pageSize page_number page_size sort_by ' +
  'sort_type show_real_value includePrimaryField'
).split(' ');
const VIEW_KEYS = (
  'chartfilter pageNumber pageSize search filter orderBy sortBy clearConditions conditionGroups widgetId ' +
  'relatedObjectType relatedObjectId'
).split(' ');

type Fields = Record<string, unknown>;
const isObject = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const hasOnly = (value: Fields, keys: string[]) => Object.keys(value).every((key) => keys.includes(key));
const isListOf = (value: unknown, fits: (item: unknown) => boolean) =>
  Array.isArray(value) && value.length <= 500 && value.every(fits);
const isText = (value: unknown) => typeof value === 'string' && value.trim() !== '';

/**
 * The path that a page's script requests on one of the `hosts` by https. Undefined for any other request, and for an
 * address with a query, a fragment, a port or a login.
 */
function pathOn(hosts: string[], { url: address, resourceType = '' }: ReadByPost): string | undefined {
  const url = parseUrl(address);
  if (!url || !/^(?:fetch|xhr|xmlhttprequest)$/i.test(resourceType)) return undefined;
  const isBare =
    !url.port && !url.username && !url.password && !/[?#]/.test(address) && !/:\d+\//.test(address);
  return url.protocol === 'https:' && isBare && hosts.includes(url.hostname) ? url.pathname : undefined;
}

function fieldsOf(body: string): Fields | undefined {
  if (body.length > MOST_CHARACTERS) return undefined;
  try {
    const value: unknown = JSON.parse(body);
    return isObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function isFireberryReadQuery(request: ReadByPost): boolean {
  const path = pathOn([...WEB_HOSTS, ...API_HOSTS], request);
  const asked = fieldsOf(request.body ?? '');
  if (!asked || !(path === '/api/query' || path === '/api/v3/query') || !hasOnly(asked, QUERY_KEYS))
    return false;
  const type = String(asked['objectType'] ?? asked['objecttype']);
  if (!/^\d+$/.test(type) || Number(type) <= 0) return false;
  const { fields } = asked;
  const namesAll = Array.isArray(fields) && fields.length > 0;
  return isText(fields) || (namesAll && fields.every((one) => isObject(one) && isText(one['name'])));
}

export function isFireberryViewRead(request: ReadByPost): boolean {
  const path = pathOn(WEB_HOSTS, request);
  const body = request.body ?? '';
  const asked = body.trim() ? fieldsOf(body) : {};
  if (!path || !asked) return false;
  if (FIELDS.test(path)) {
    if (!body.trim()) return true;
    const { additionalFields, ...others } = asked;
    const isName = (one: unknown) => typeof one === 'string' && NAME.test(one);
    return !Object.keys(others).length && isListOf(additionalFields, isName);
  }
  const kind = VIEW.exec(path)?.[1]?.toLowerCase();
  if (!kind) return false;
  const { conditions, fields, query, summaryFieldParams, ...common } = asked;
  if (!hasOnly(common, VIEW_KEYS)) return false;
  if (kind === 'data') {
    if (query !== undefined || summaryFieldParams !== undefined) return false;
    return [conditions, fields].every((list) => list === undefined || isListOf(list, isObject));
  }
  if (conditions !== undefined || fields !== undefined) return false;
  return (
    (query === undefined || isCountQuery(query)) &&
    (summaryFieldParams === undefined || isSum(summaryFieldParams))
  );
}

const isCountQuery = (query: unknown) =>
  isObject(query) &&
  hasOnly(query, ['conditions']) &&
  (query['conditions'] === undefined || isListOf(query['conditions'], isObject));

function isSum(sum: unknown): boolean {
  if (!isObject(sum) || !hasOnly(sum, ['sfName', 'sfType'])) return false;
  const { sfName, sfType } = sum;
  return typeof sfName === 'string' && NAME.test(sfName) && ['number', 'string'].includes(typeof sfType);
}

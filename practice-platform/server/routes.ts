// Types that all parts of the practice platform share: routes, calls and replies.
import type { IncomingHttpHeaders } from 'node:http';
import { unescape } from 'node:querystring';

export interface Call {
  method: string;
  path: string;
  /** The values of the `{name}` parts of the route. */
  ids: Record<string, string>;
  query: URLSearchParams;
  body: Record<string, unknown>;
  /** The body as received. */
  bytes: Buffer;
  headers: IncomingHttpHeaders;
  /** Aborted when the caller has disconnected. */
  gone: AbortSignal;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** Text and bytes are sent as they are, anything else as JSON. */
  body?: unknown;
  /** Sent one by one instead of a body. There is no content length unless `headers` has one. */
  pieces?: Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>;
  /** After the pieces the answer stalls, or its connection breaks. */
  afterwards?: 'stall' | 'cut';
  /** Sent as an event stream instead of a body. */
  events?: AsyncIterable<unknown>;
}

/** For a completed request whose caller doesn't learn the result: the connection breaks during the answer. */
export const lostAnswer: Reply = { headers: { 'content-length': '1000' }, pieces: [], afterwards: 'cut' };

/**
 * Handlers by route, such as "GET /api/agents/{agent}". The method "*" matches any, a last part `{name*}` matches the
 * rest of the path.
 */
export type Routes = Record<string, (call: Call) => Reply | Promise<Reply>>;

/** Thrown to refuse a call. The caller gets it as `{detail}`: a sentence, or a record such as `{code, message}`. */
export class Refusal extends Error {
  readonly status: number;
  readonly detail: string | Record<string, unknown> | unknown[];

  constructor(status: number, detail: Refusal['detail']) {
    super(typeof detail === 'string' ? detail : JSON.stringify(detail));
    this.detail = detail;
    this.status = status;
  }
}

export const refuse = (status: number, code: string, message?: string) =>
  new Refusal(status, { code, ...(message && { message }) });

export function found<Row extends { id: string }>(rows: Row[], id: unknown): Row {
  const row = rows.find((one) => one.id === id);
  if (!row) throw refuse(404, 'not_found');
  return row;
}

/** The values of the route's `{name}` parts, or undefined if the request doesn't match. */
export function matchRoute(route: string, method: string, path: string) {
  const [routeMethod, routePath = ''] = route.split(' ');
  const wanted = routePath.split('/');
  const given = path.split('/');
  if (routePath.endsWith('*}')) given.push(given.splice(wanted.length - 1).join('/'));
  if ((routeMethod !== '*' && routeMethod !== method) || wanted.length !== given.length) return undefined;
  const ids: Record<string, string> = {};
  for (const [index, part] of wanted.entries()) {
    const found = given[index] ?? '';
    if (part.startsWith('{')) ids[part.replace(/[{*}]/g, '')] = unescape(found);
    else if (part !== found) return undefined;
  }
  return ids;
}

/** Sorts routes for matching. Fixed words win over `{name}` parts: "/api/agents/skills" isn't an agent's id. */
export function inMatchingOrder(routes: Routes) {
  const places = (route: string) =>
    route
      .split('/')
      .map((part) => Number(part.startsWith('{')))
      .join('');
  return Object.entries(routes).sort(([one], [other]) => places(one).localeCompare(places(other)));
}

/** The id of the caller's session, from the cookie; undefined without one. */
export const sessionOf = (headers: IncomingHttpHeaders) =>
  /(?:^|;\s*)qve2_session=([^;]*)/.exec(headers.cookie ?? '')?.[1];

/** The business that a call names. It's empty for the whole account, and undefined if the call has no such header. */
export const businessOf = (headers: IncomingHttpHeaders) => headers['x-business-id']?.toString();

export const limitOf = ({ query }: Call, usual: number) => Number(query.get('limit')) || usual;

export const asText = (value: unknown) => (typeof value === 'string' ? value : '');

/** The time this many hours from now. The platform sends its times in UTC, without a zone. */
export const timeIn = (hours: number) => timeAt(Date.now() + hours * 3600_000);

export const timeAt = (ms: number) => new Date(ms).toISOString().slice(0, -1);
export const timeNow = () => timeIn(0);

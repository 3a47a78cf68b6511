// What all parts of the practice platform share: a route, what it is called with and what it answers.
import type { IncomingHttpHeaders } from 'node:http';
import { unescape } from 'node:querystring';

export interface Call {
  method: string;
  path: string;
  /** What stood at the `{name}` places of the route. */
  ids: Record<string, string>;
  query: URLSearchParams;
  body: Record<string, unknown>;
  /** The body as it came. */
  bytes: Buffer;
  headers: IncomingHttpHeaders;
  /** Aborted once the caller no longer waits. */
  gone: AbortSignal;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** Text and bytes go out as they are, everything else as JSON. */
  body?: unknown;
  /** In place of the body: sent one by one, without a length unless the headers name one. */
  pieces?: Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>;
  /** After the pieces the answer neither goes on nor ends, or its connection breaks. */
  afterwards?: 'stall' | 'cut';
  /** An event stream in place of the body. */
  events?: AsyncIterable<unknown>;
}

/** The work was done, but the caller never hears of it: the connection breaks in the middle of the answer. */
export const lostAnswer: Reply = { headers: { 'content-length': '1000' }, pieces: [], afterwards: 'cut' };

/** "GET /api/agents/{agent}" and who answers it. The method "*" is any; a last place `{name*}` takes the rest of the path. */
export type Routes = Record<string, (call: Call) => Reply | Promise<Reply>>;

/** Thrown where a call cannot go on; the caller gets it as `{detail}`, a sentence or a record such as `{code, message}`. */
export class Refusal extends Error {
  readonly status: number;
  readonly detail: string | Record<string, unknown> | unknown[];

  constructor(status: number, detail: Refusal['detail']) {
    super(typeof detail === 'string' ? detail : JSON.stringify(detail));
    this.detail = detail;
    this.status = status;
  }
}

/** What stands at the places of `route`, or nothing when the request is another one. */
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

/** Where two routes fit, a fixed word wins over a place: "/api/agents/skills" is not an agent's id. */
export function inMatchingOrder(routes: Routes) {
  const places = (route: string) =>
    route
      .split('/')
      .map((part) => Number(part.startsWith('{')))
      .join('');
  return Object.entries(routes).sort(([one], [other]) => places(one).localeCompare(places(other)));
}

/** The session in the cookie, if one came. */
export const sessionOf = (headers: IncomingHttpHeaders) =>
  /(?:^|;\s*)qve2_session=([^;]*)/.exec(headers.cookie ?? '')?.[1];

/** The business a call names: empty for the whole account, undefined without the header. */
export const businessOf = (headers: IncomingHttpHeaders) => headers['x-business-id']?.toString();

export const limitOf = ({ query }: Call, usual: number) => Number(query.get('limit')) || usual;

export const asText = (value: unknown) => (typeof value === 'string' ? value : '');

/** The platform writes its times in UTC and leaves the zone out. */
export const timeIn = (hours: number) => timeAt(Date.now() + hours * 3600_000);

export const timeAt = (ms: number) => new Date(ms).toISOString().slice(0, -1);
export const timeNow = () => timeIn(0);

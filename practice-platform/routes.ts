// What all parts of the practice platform share: a route, what it is called with and what it answers.
import type { IncomingHttpHeaders } from 'node:http';
import { unescape } from 'node:querystring';

export interface Call {
  /** What stood at the `{name}` places of the route. */
  ids: Record<string, string>;
  query: URLSearchParams;
  body: Record<string, unknown>;
  headers: IncomingHttpHeaders;
  /** Aborted once the caller no longer waits. */
  gone: AbortSignal;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** Text goes out as it is, everything else as JSON. */
  body?: unknown;
  /** An event stream in place of the body. */
  events?: AsyncIterable<unknown>;
}

/** "GET /api/agents/{agent}" and who answers it. */
export type Routes = Record<string, (call: Call) => Reply | Promise<Reply>>;

/** Thrown where a call cannot go on; the caller gets it as `{detail}`. */
export class Refusal extends Error {
  readonly status: number;

  constructor(status: number, detail: string) {
    super(detail);
    this.status = status;
  }
}

/** What stands at the places of `route`, or nothing when the request is another one. */
export function matchRoute(route: string, method: string, path: string) {
  const [routeMethod, routePath = ''] = route.split(' ');
  const wanted = routePath.split('/');
  const given = path.split('/');
  if (routeMethod !== method || wanted.length !== given.length) return undefined;
  const ids: Record<string, string> = {};
  for (const [index, part] of wanted.entries()) {
    const found = given[index] ?? '';
    if (part.startsWith('{')) ids[part.slice(1, -1)] = unescape(found);
    else if (part !== found) return undefined;
  }
  return ids;
}

/** The session in the cookie, if one came. */
export const sessionOf = (headers: IncomingHttpHeaders) =>
  /(?:^|;\s*)qve2_session=([^;]*)/.exec(headers.cookie ?? '')?.[1];

/** The business a call names: empty for the whole account, undefined without the header. */
export const businessOf = (headers: IncomingHttpHeaders) => headers['x-business-id']?.toString();

export const asText = (value: unknown) => (typeof value === 'string' ? value : '');

/** The platform writes its times in UTC and leaves the zone out. */
export const timeNow = () => new Date().toISOString().slice(0, -1);

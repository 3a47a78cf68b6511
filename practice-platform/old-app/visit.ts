// The arguments and the answer of a page of the old application.
import type { IncomingMessage } from 'node:http';
import type { Warehouse } from './warehouse.ts';

export interface Visit {
  path: string;
  query: URLSearchParams;
  body: string;
  headers: IncomingMessage['headers'];
  warehouse: Warehouse;
  /** Addresses of the application itself, and of the other site it works with. */
  address: string;
  otherSite: string;
  signIn(): string;
  /** Marks the request as one that changed something. */
  wrote(what: string): void;
}

export interface Answer {
  status?: number;
  type?: string;
  headers?: Record<string, string>;
  body?: string | Buffer;
  goTo?: string;
  /** The request never gets an answer. */
  never?: boolean;
}

/** Pages by route, such as "GET /orders/{id}". Those that need no sign-in begin with "open ". */
export type Pages = Record<string, (visit: Visit, id: string) => Answer>;

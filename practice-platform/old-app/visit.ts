// What a page of the old application is called with, and what it answers.
import type { IncomingMessage } from 'node:http';
import type { Warehouse } from './warehouse.ts';

export interface Visit {
  path: string;
  query: URLSearchParams;
  body: string;
  headers: IncomingMessage['headers'];
  warehouse: Warehouse;
  /** The application itself, and the other site that it works with. */
  address: string;
  otherSite: string;
  signIn(): string;
  /** Marks the request in the record. */
  wrote(what: string): void;
}

export interface Answer {
  status?: number;
  type?: string;
  headers?: Record<string, string>;
  body?: string | Buffer;
  goTo?: string;
  /** Nothing ever comes. */
  never?: boolean;
}

/** "GET /orders/{id}"; a page that needs no sign-in begins with "open ". */
export type Pages = Record<string, (visit: Visit, id: string) => Answer>;

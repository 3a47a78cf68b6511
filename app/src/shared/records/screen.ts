// The types of requests that business screens send to the platform through the main process, and of the answers.
import type { Route } from '../platform-path.ts';

/**
 * HTTP methods, and two of our own that are sent as POST. The method tells what happens if a request is sent twice.
 * `ASK` changes nothing that the owner would notice: it gets a preview, or the link to a payment page. `SET` has the
 * same result however often it is sent: it stops or sets something, or has an id by which the platform recognises it.
 * Save this id together with the owner's unsent input, so that a later try has the same id. `POST` does something new
 * each time, so after a lost answer it is sent again only if the owner agrees.
 */
export const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'ASK', 'SET'] as const;
export type Method = (typeof METHODS)[number];

export const sentMethod = (method: string) => (method === 'ASK' || method === 'SET' ? 'POST' : method);
export type HeaderValues = Record<string, string>;
/** The fields of a form, whose values are converted to text. */
export type FormFields = Record<string, unknown>;

export interface ScreenApiRequest {
  method?: Method;
  path: string;
  body?: unknown;
  headers?: HeaderValues;
  timeoutMs?: number;
}

/** Where one record can be read. If `path` ends with "#" and an id, its route returns a list with that record in it. */
export interface RecordAddress {
  path: Route;
  /** The id of the record's business. Empty for a route of the whole account. */
  business: string;
  headers?: HeaderValues;
  /** For lists that still contain deleted records: the name of a field that is true until the record is deleted. */
  until?: string;
}

/** The answer when one record is read. `record` is missing if the record no longer exists. */
export interface FoundRecord {
  record?: unknown;
}

export interface SentFile {
  name?: string;
  type?: string;
  data?: Uint8Array;
}

export interface ScreenUploadFile extends SentFile {
  field?: string;
}

export interface ScreenUploadRequest {
  path: string;
  files?: ScreenUploadFile[];
  fields?: FormFields;
  headers?: HeaderValues;
}

export interface ChunkRequest {
  path: string;
  data?: Uint8Array;
  /** The value of the header `Content-Range`, such as "bytes 0-99/1000". */
  range: string;
  headers?: HeaderValues;
}

/** The answer to one part of a large upload, also an error: a 409 tells how much the platform already has. */
export interface ChunkAnswer {
  status: number;
  data: unknown;
}

/** An event of a stream, or its end (`done`). `error` is "" if the page ended it, missing if the platform did. */
export type ScreenStreamEvent =
  { id: string; event: string; data: unknown } | { id: string; done: true; error?: string };

export interface RealtimeRequest {
  model: string;
  sdp: string;
  /** The key that the platform gave to the screen, which can be used once. */
  ephemeral: string;
}

export interface SpokenAudio {
  bytes: Uint8Array;
  type: string;
}

export interface CoreLiveTicket {
  url: string;
  ticket: string;
  enabled: boolean;
}

export interface PickedFile {
  bytes: Uint8Array;
  type?: string;
  name?: string;
}

export interface FileAnswer {
  bytes: Uint8Array;
  type: string;
  headers: HeaderValues;
}

/** A file that was made on a screen: its full address, and the name under which it is saved. */
export interface MadeFile {
  address: string;
  name: string;
}

export interface SavedFiles {
  saved: number;
  failed: number;
}

/** Whether a file was saved. `saved` is false if the owner cancelled; if writing fails, the call throws. */
export type SaveOutcome = { saved: true; path: string } | { saved: false };

/** How a stream ended. `plain` is set if the platform sent no stream but a single answer, which is in `data`. */
export type StreamOutcome = { ok: true; plain?: true; data?: unknown } | { ok: false; cancelled: true };

export type WebScreenFetchBody =
  | { text: string; type?: string }
  | { data: Uint8Array; type?: string }
  | { form: [name: string, value: string | SentFile][] };

export interface WebScreenFetchRequest {
  method?: string;
  /** A path that begins with "/api/", with its query. */
  path: string;
  headers?: HeaderValues;
  body?: WebScreenFetchBody | null;
  /** The id of the request's business. Routes of agents need one. "" stands for the whole account. */
  business?: string;
  /** After this time a read fails, and a change counts as unanswered. If missing, the app waits without a limit. */
  timeoutMs?: number;
  /** A field that the page doesn't show. It is removed from all records in the answer, to make the answer shorter. */
  omit?: string;
  /**
   * A large field that the page needs only for the record that is open. In all records of the answer, its value is
   * replaced by a text a few times shorter, which `unpacked` turns back into the value.
   */
  pack?: string;
}

export interface WebScreenFetchResponse {
  status: number;
  statusText: string;
  headers: HeaderValues;
  body: Uint8Array;
}

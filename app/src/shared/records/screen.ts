// Requests of business screens to the platform, which go through the main process, and the answers.
import type { Route } from '../platform-path.ts';

/**
 * HTTP methods, and two of our own that are sent as POST. They tell whether a request may be repeated without asking:
 * `ASK` changes nothing that the owner would notice, such as a preview or the link to a payment page. `SET` has the
 * same result however often it is sent, such as stopping or setting something, or because the request has an id, which
 * must be saved with the draft. A `POST` does something new each time, so after a lost answer it is only repeated with
 * the owner's consent.
 */
export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'ASK' | 'SET';

export const sentMethod = (method: string) => (method === 'ASK' || method === 'SET' ? 'POST' : method);
export type HeaderValues = Record<string, string>;
/** Values are converted to text. */
export type FormFields = Record<string, unknown>;

export interface ScreenApiRequest {
  method?: Method;
  path: string;
  body?: unknown;
  headers?: HeaderValues;
  timeoutMs?: number;
}

/** Where a record can be read: alone, or with `#id` in the list that the route returns. */
export interface RecordAddress {
  path: Route;
  /** Empty for a route of the whole account. */
  business: string;
  headers?: HeaderValues;
  /** For lists that still contain deleted records: the name of a field that is true until the record is deleted. */
  until?: string;
}

/** The result of reading one record. `record` is missing if it no longer exists. */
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
  /** The header `Content-Range`: "bytes 0-99/1000". */
  range: string;
  headers?: HeaderValues;
}

/** Also for an error status: a 409 tells how much the platform already has. */
export interface ChunkAnswer {
  status: number;
  data: unknown;
}

/** With `done`, `error` is missing if the platform ended the stream, and "" if the caller did. */
export type ScreenStreamEvent =
  { id: string; event: string; data: unknown } | { id: string; done: true; error?: string };

export interface RealtimeRequest {
  model: string;
  sdp: string;
  /** The single-use key that the platform issued to the screen. */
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

/** A file that was made on a screen: its full address and the name to save it under. */
export interface MadeFile {
  address: string;
  name: string;
}

export interface SavedFiles {
  saved: number;
  failed: number;
}

/** `saved: false` if the owner cancelled. A failed write throws. */
export type SaveOutcome = { saved: true; path: string } | { saved: false };

/** `plain`: the platform answered with `data` instead of a stream. */
export type StreamOutcome = { ok: true; plain?: true; data?: unknown } | { ok: false; cancelled: true };

export type WebScreenFetchBody =
  | { text: string; type?: string }
  | { data: Uint8Array; type?: string }
  | { form: [name: string, value: string | SentFile][] };

export interface WebScreenFetchRequest {
  method?: string;
  /** An "/api/" path with its query. */
  path: string;
  headers?: HeaderValues;
  body?: WebScreenFetchBody | null;
  /** The business's id, required for routes of agents; "" for routes of the whole account. */
  business?: string;
  /** After this time a change counts as unanswered. No limit if missing. */
  timeoutMs?: number;
  /** A field that the page doesn't show. It is left out of the records in the answer's lists, to make them shorter. */
  omit?: string;
  /**
   * A large field that the page needs only of the record that is open. In the records of the answer's lists it comes as
   * a text a few times shorter, which `unpacked` turns back.
   */
  pack?: string;
}

export interface WebScreenFetchResponse {
  status: number;
  statusText: string;
  headers: HeaderValues;
  body: Uint8Array;
}

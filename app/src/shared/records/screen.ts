// What screens send to the platform through the main process, and what comes back.

/**
 * How a call goes to the platform. Two of them leave as POST: `ASK` changes nothing that the owner would find twice, such as a
 * preview, a file that only the next call uses, or the way to a payment page. `SET` stops, pauses, takes back or sets
 * something, or has an id by which the platform knows it again: it leaves the same behind however often it comes, so nothing
 * ever holds it back; such an id is kept with what was written, also on the disk. A POST does something new each time.
 */
export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'ASK' | 'SET';

export const sentMethod = (method: string) => (method === 'ASK' || method === 'SET' ? 'POST' : method);
export type HeaderValues = Record<string, string>;
/** Every value is sent as text. */
export type FormFields = Record<string, unknown>;

export interface ScreenApiRequest {
  method?: Method;
  path: string;
  body?: unknown;
  headers?: HeaderValues;
  timeoutMs?: number;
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
  /** "bytes 0-99/1000". */
  range: string;
  headers?: HeaderValues;
}

/** Whatever the status: a 409 tells where the platform already is. */
export interface ChunkAnswer {
  status: number;
  data: unknown;
}

/** `error` is missing when the platform ended the stream, and empty when its caller did. */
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

/** Something made, by its full address, and the name to save it under. */
export interface MadeFile {
  address: string;
  name: string;
}

export interface SavedFiles {
  saved: number;
  failed: number;
}

/** Not saved means that the owner cancelled. A write that fails is an error. */
export type SaveOutcome = { saved: true; path: string } | { saved: false };

/** `plain`: the platform answered at once, with `data`, in place of a stream. */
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
  /** Needed for routes of agents, which belong to one; "" for what is about the whole account. */
  business?: string;
  /** A change that takes longer counts as unanswered. There is no limit without one. */
  timeoutMs?: number;
}

export interface WebScreenFetchResponse {
  status: number;
  statusText: string;
  headers: HeaderValues;
  body: Uint8Array;
}

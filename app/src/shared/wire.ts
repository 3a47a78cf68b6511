// The format of messages between a page and the main process: JSON in which undefined list items and bytes are kept.
// Long texts and buffers would block other messages, so `pack` takes them out. They are sent separately, and `unpack`
// gets them in the same order.

/** A value that is sent separately from its message. */
export type Long = Uint8Array | string;

interface Packed {
  text: string;
  long: Long[];
}

/** The number of bytes above which a value is sent separately: a request to the app's own origin is then faster. */
const longBytes = 256 * 1024;
/** JSON that is longer than this even without its long texts is sent separately as a whole. */
const longMessage = 256 * 1024;
/** In longer JSON than `longMessage`, texts above this length are taken out: parsing megabytes freezes the page. */
const longInLongMessage = 64 * 1024;

// The key of an object that stands for a special value. Real records never have this key.
const mark = '\0';
type Marked = { [mark]: 'absent' | 'bytes' | 'long' | 'long text' | 'long message'; value?: string | number };

export const pack = (value: unknown): Packed => packWith(longBytes, value);

function packWith(longText: number, value: unknown): Packed {
  const long: Long[] = [];
  let hasMiddling = false;
  const text = JSON.stringify(plainBytes(value), function (this: unknown, _key, given: unknown) {
    if (given === undefined && Array.isArray(this)) return { [mark]: 'absent' } satisfies Marked;
    if (typeof given === 'string' && given.length > longText) {
      return { [mark]: 'long text', value: long.push(given) - 1 } satisfies Marked;
    }
    hasMiddling ||= typeof given === 'string' && given.length > longInLongMessage;
    const bytes = given instanceof ArrayBuffer ? new Uint8Array(given) : given;
    if (!(bytes instanceof Uint8Array)) return withPlainBytes(given);
    if (bytes.length <= longBytes) return { [mark]: 'bytes', value: toBase64(bytes) } satisfies Marked;
    return { [mark]: 'long', value: long.push(bytes) - 1 } satisfies Marked;
  });
  if (text === undefined || text.length <= longMessage) return { text: text ?? 'null', long };
  if (hasMiddling) return packWith(longInLongMessage, value);
  const whole: Marked = { [mark]: 'long message', value: long.push(text) - 1 };
  return { text: JSON.stringify(whole), long };
}

export function unpack(text: string, long: Long[] = []): unknown {
  if (!text.includes('"\\u0000"')) return JSON.parse(text);
  return JSON.parse(text, (_key, value: unknown) => {
    if (value === null || typeof value !== 'object' || !(mark in value)) return value;
    const { [mark]: kind, value: content } = value as Marked;
    if (kind === 'bytes') return fromBase64(String(content));
    if (kind === 'absent') return undefined;
    const beside = long[Number(content)];
    if (kind === 'long message') return unpack(asText(beside), long.slice(0, -1));
    return kind === 'long text' ? asText(beside) : beside;
  });
}

const asText = (long: Long | undefined) =>
  typeof long === 'string' ? long : new TextDecoder('utf-8', { ignoreBOM: true }).decode(long);

/** Whether a value is one of Node's buffers, whose `toJSON` makes a list of numbers before `pack` sees them. */
const isBuffer = (value: unknown): value is Uint8Array => value instanceof Uint8Array && 'toJSON' in value;

const plainBytes = (value: unknown) =>
  isBuffer(value) ? new Uint8Array(value.buffer, value.byteOffset, value.length) : value;

function withPlainBytes(holder: unknown): unknown {
  if (!holder || typeof holder !== 'object' || !Object.values(holder).some(isBuffer)) return holder;
  if (Array.isArray(holder)) return holder.map(plainBytes);
  return Object.fromEntries(Object.entries(holder).map(([name, value]) => [name, plainBytes(value)]));
}

function toBase64(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000)
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function fromBase64(text: string): Uint8Array {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  for (let at = 0; at < letters.length; at++) bytes[at] = letters.charCodeAt(at);
  return bytes;
}

// The rest of this file is about the messages between the bridge script and the main process.

/**
 * A message from a page to the main process. "ask" gets an answer, "say" doesn't. `long` has the ids of values that
 * were sent separately before. `business` is set for calls about a business. `visit` is set for calls of a screen: the
 * id of this opening of the screen.
 */
export type FromPage =
  | {
      kind: 'ask';
      call: number;
      channel: string;
      text: string;
      long: string[];
      business?: string;
      visit?: string;
    }
  | { kind: 'say'; channel: string; text: string; long: string[] };

/** The platform's error answer, for pages that need its data. The error that a page's call throws has these fields. */
export interface Refusal {
  status: number;
  data: unknown;
}

/** A message from the main process to a page. */
export type ToPage =
  | { kind: 'answer'; call: number; text: string; long: string[] }
  | { kind: 'failure'; call: number; message: string; refusal?: Refusal }
  | { kind: 'event'; channel: string; text: string; long: string[] };

/** The global function by which the bridge script sends messages. It hides the function from the page's own scripts. */
export const sendName = 'qvSend';
export const receiveName = 'qvReceive';

/** The path on the app's own origin where long values are uploaded and fetched. */
export const bytesPath = '/-/bytes/';
/** The header that marks an uploaded value as text instead of bytes. */
export const textHeader = 'qv-text';

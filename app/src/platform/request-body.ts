/** Encodes requests' bodies without copying them several times, as `fetch` would: an upload may have 200 MiB. */
import { randomUUID } from 'node:crypto';
import type { SentFile } from '../shared/records/screen.ts';

export type FormPart = [name: string, value: string | SentFile];

/** The content of a request: at most one of these fields. */
export interface Content {
  body?: string | Uint8Array;
  json?: unknown;
  /** The parts of a form. `Content-Type`, with the boundary between them, is set automatically. */
  form?: FormPart[];
}

/** An encoded body. Unlike a stream, it can be sent again after a redirect. */
export type Body = string | Uint8Array[];

/** Encodes `content`. Adds to `headers` the type of JSON and forms, and the length of forms and bytes. */
export function encodeBody({ body, json, form }: Content, headers: Headers): Body | undefined {
  if (json !== undefined) {
    if (!headers.has('Content-Type')) headers.set('Content-Type', 'application/json');
    return JSON.stringify(json);
  }
  if (form) {
    const boundary = `form-${randomUUID()}`;
    headers.set('Content-Type', `multipart/form-data; boundary=${boundary}`);
    const pieces = form.flatMap((part) => [`--${boundary}\r\n`, ...partOf(part), '\r\n']);
    return measured([...pieces, `--${boundary}--\r\n`], headers);
  }
  return body instanceof Uint8Array ? measured([body], headers) : body;
}

/** Turns an encoded body into one that `fetch` can send. Call this again for each request. */
export function sendable(body: Body | undefined): BodyInit | undefined {
  if (!Array.isArray(body)) return body;
  return new ReadableStream({
    start(stream) {
      for (const piece of body) if (piece.length) stream.enqueue(piece);
      stream.close();
    },
  });
}

function measured(content: (string | Uint8Array)[], headers: Headers): Uint8Array[] {
  const pieces = content.map((piece) => (typeof piece === 'string' ? Buffer.from(piece) : piece));
  headers.set('Content-Length', String(pieces.reduce((sum, { length }) => sum + length, 0)));
  return pieces;
}

/** Encodes one part of a form as browsers do, so that no name, type or line break can end the part's header early. */
function partOf([field, value]: FormPart): (string | Uint8Array)[] {
  const head = `Content-Disposition: form-data; name=${quoted(field)}`;
  if (typeof value === 'string') return [`${head}\r\n\r\n${value.replace(/\r\n?|\n/g, '\r\n')}`];
  const { name, type, data } = value;
  const safeType = type && /^[ -~]+$/.test(type) ? type : 'application/octet-stream';
  return [`${head}; filename=${quoted(name || 'file')}\r\nContent-Type: ${safeType}\r\n\r\n`, data ?? ''];
}

const quoted = (name: string) => `"${name.replace(/["\r\n]/g, encodeURIComponent)}"`;

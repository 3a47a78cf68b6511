// Sends long values between a page and this process as requests to the page's own origin, see `wire.ts`.
import { randomUUID } from 'node:crypto';
import { Readable } from 'node:stream';
import { cut } from '../../shared/cut.ts';
import { bytesPath, textHeader, type Long } from '../../shared/wire.ts';

const kept = new Map<string, { bytes: Long; timer: NodeJS.Timeout }>();

/** A value that wasn't fetched within this time is dropped. */
const keepFor = 60_000;
const lettersAtOnce = 256 * 1024;

export function leaveBytes(bytes: Long): string {
  const name = randomUUID();
  const timer = setTimeout(() => kept.delete(name), keepFor).unref();
  kept.set(name, { bytes, timer });
  return name;
}

export function takeBytes(name: string): Long {
  const found = kept.get(name);
  if (!found) throw new Error('The bytes of this message are gone');
  clearTimeout(found.timer);
  kept.delete(name);
  return found.bytes;
}

/** Answers uploads and downloads of long values. Undefined for all other addresses. */
export async function answerBytes(request: Request): Promise<Response | undefined> {
  const { pathname } = new URL(request.url);
  if (!pathname.startsWith(bytesPath)) return undefined;
  if (request.method === 'POST') return new Response(leaveBytes(await readWhole(request)));
  const name = pathname.slice(bytesPath.length);
  if (!kept.has(name)) return new Response(null, { status: 404 });
  const long = takeBytes(name);
  return new Response(Readable.toWeb(Readable.from(piecesOf(long))) as BodyInit, {
    headers: typeof long === 'string' ? { [textHeader]: '' } : {},
  });
}

/** Yields the bytes of a long value. A text is encoded in pieces, so that it doesn't block other messages. */
function* piecesOf(long: Long): Generator<Uint8Array> {
  if (typeof long !== 'string') return yield long;
  for (let at = 0; at < long.length;) {
    const piece = cut(long.slice(at, at + lettersAtOnce + 1), lettersAtOnce);
    at += piece.length;
    yield Buffer.from(piece);
  }
}

/** Reads a body into one buffer; `arrayBuffer` needs three times the memory. The app's pages always send the length. */
async function readWhole({ headers, body }: Request): Promise<Uint8Array> {
  const bytes = new Uint8Array(Number(headers.get('content-length')));
  let filled = 0;
  for await (const piece of body ?? []) {
    bytes.set(piece, filled);
    filled += piece.length;
  }
  return bytes;
}

// Long byte buffers cross between a page and this process as requests to the page's own origin.
import { randomUUID } from 'node:crypto';
import { bytesPath } from '../../shared/wire.ts';

const kept = new Map<string, { bytes: Uint8Array; timer: NodeJS.Timeout }>();

/** Bytes that nobody came for. */
const keepFor = 60_000;

export function leaveBytes(bytes: Uint8Array): string {
  const name = randomUUID();
  const timer = setTimeout(() => kept.delete(name), keepFor).unref();
  kept.set(name, { bytes, timer });
  return name;
}

export function takeBytes(name: string): Uint8Array {
  const found = kept.get(name);
  if (!found) throw new Error('The bytes of this message are gone');
  clearTimeout(found.timer);
  kept.delete(name);
  return found.bytes;
}

/** Undefined for every other address. */
export async function answerBytes(request: Request): Promise<Response | undefined> {
  const { pathname } = new URL(request.url);
  if (!pathname.startsWith(bytesPath)) return undefined;
  if (request.method === 'POST') return new Response(leaveBytes(await readWhole(request)));
  const name = pathname.slice(bytesPath.length);
  if (!kept.has(name)) return new Response(null, { status: 404 });
  const bytes = takeBytes(name);
  // as a stream, because a response copies a buffer
  const body = new ReadableStream({
    start(stream) {
      stream.enqueue(bytes);
      stream.close();
    },
  });
  return new Response(body, { headers: { 'content-length': String(bytes.length) } });
}

/** Straight into its place: `arrayBuffer` would hold the bytes three times. The bridge always names the length. */
async function readWhole({ headers, body }: Request): Promise<Uint8Array> {
  const bytes = new Uint8Array(Number(headers.get('content-length')));
  let filled = 0;
  for await (const piece of body ?? []) {
    bytes.set(piece, filled);
    filled += piece.length;
  }
  return bytes;
}

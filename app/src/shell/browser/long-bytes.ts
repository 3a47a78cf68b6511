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
  if (request.method === 'POST') return new Response(leaveBytes(new Uint8Array(await request.arrayBuffer())));
  const name = pathname.slice(bytesPath.length);
  if (!kept.has(name)) return new Response(null, { status: 404 });
  return new Response(takeBytes(name) as Uint8Array<ArrayBuffer>);
}

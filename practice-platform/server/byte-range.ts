// Supports requests for parts of a file: players need them to seek in a clip.
import type { Call, Reply } from './routes.ts';

/** Returns only the part that the call's `Range` header names. All other replies stay unchanged. */
export function withinRange(
  { method, headers: asked }: Pick<Call, 'method' | 'headers'>,
  reply: Reply,
): Reply {
  const { body, status = 200 } = reply;
  if (method !== 'GET' || status !== 200 || !(body instanceof Uint8Array)) return reply;
  const headers = { ...reply.headers, 'accept-ranges': 'bytes' };
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(asked.range ?? '') ?? [];
  if (!from && !to) return { ...reply, headers };
  const first = from ? Number(from) : Math.max(0, body.length - Number(to));
  const last = Math.min(from && to ? Number(to) : Infinity, body.length - 1);
  if (first > last) return { status: 416, headers: { 'content-range': `bytes */${body.length}` } };
  return {
    status: 206,
    headers: { ...headers, 'content-range': `bytes ${first}-${last}/${body.length}` },
    body: body.subarray(first, last + 1),
  };
}

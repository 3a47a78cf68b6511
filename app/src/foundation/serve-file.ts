// Serves files, also parts of them, without which a video player couldn't jump to another place.
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { contentTypeOf } from './content-type.ts';

/** Answers a request with a file, or the part of it that the header `Range` names; with 404 if there is no file. */
export async function serveFile(request: Request, path: string): Promise<Response> {
  const facts = await stat(path).catch(() => undefined);
  if (!facts?.isFile()) return new Response(null, { status: 404 });
  const { size } = facts;
  const headers = {
    'content-type': contentTypeOf(path).replace('text/html', '$&; charset=utf-8'),
    'accept-ranges': 'bytes',
    'cache-control': 'no-store',
    // lets any page draw the file on a canvas; the app's own server, which sends this answer, refuses requests without
    // the cookie of this launch
    'access-control-allow-origin': '*',
  };

  const range = rangeOf(request.headers.get('range') ?? '', size);
  if (range === 'outside')
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const length = { 'content-length': String(end - start + 1) };
  const part = range && { 'content-range': `bytes ${start}-${end}/${size}` };
  const hasBody = request.method !== 'HEAD' && size > 0;
  return new Response(hasBody ? bodyOf(path, start, end) : null, {
    status: range ? 206 : 200,
    headers: { ...headers, ...length, ...part },
  });
}

/** The first range of a header; further ones are ignored. `end` is the last byte, included. */
function rangeOf(header: string, size: number): { start: number; end: number } | 'outside' | undefined {
  const [, first = '', last = ''] = /bytes=(\d*)-(\d*)/.exec(header) ?? [];
  if (!first && !last) return undefined;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = Math.min(first && last ? Number(last) : Infinity, size - 1);
  return start >= size || start > end ? 'outside' : { start, end };
}

const bodyOf = (path: string, start: number, end: number) =>
  Readable.toWeb(createReadStream(path, { start, end })) as ReadableStream;

// Routes for tests of how screens reach the platform: an echo, a route that accepts only a short-lived token in place
// of the session cookie, a large upload, and streams.
import { createHash } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call, type Reply, type Routes } from '../server/routes.ts';

export interface Echo {
  method: string;
  path: string;
  query: Record<string, string>;
  /** Without the cookie, which would reveal the session to the page. */
  headers: Record<string, string>;
  size: number;
  sha256: string;
  /** The first part of the body. */
  text: string;
}

const streams: Record<string, Reply> = {
  counted: { pieces: Array.from({ length: 200 }, (_, n) => `event: step\ndata: {"n":${n}}\n\n`) },
  open: { pieces: ['data: "begun"\n\n'], afterwards: 'stall' },
  cut: { pieces: ['data: "begun"\n\n'], afterwards: 'cut' },
  text: { pieces: ['data: two\r\ndata: lines\r\n\r\n', 'data: 1\n\n'] },
  unended: { pieces: ['data: 1\n\nevent: last\ndata: 2\n'] },
  long: { pieces: [`data: "${'x🙂'.repeat(300_000)}"\n\n`] },
  endless: { pieces: ['data: ', 'x'.repeat(5 * 1024 * 1024)], afterwards: 'stall' },
};

export function echoRoutes({ accountOf, bearerAccountOf }: Accounts): Routes {
  let uploaded = 0;

  /** With "?packed" the answer is compressed. */
  function echo(call: Call): Reply {
    accountOf(call);
    const { method, path, query, bytes } = call;
    const { cookie: _, ...headers } = call.headers as Record<string, string>;
    const body: Echo = {
      method,
      path,
      query: Object.fromEntries(query),
      headers,
      size: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
      text: bytes.toString('utf8', 0, 20_000),
    };
    if (!query.has('packed')) return { body };
    const packed = { 'content-type': 'application/json', 'content-encoding': 'gzip' };
    return { headers: packed, body: gzipSync(JSON.stringify(body)) };
  }

  /** "?kind=" selects one of `streams`; any other kind gets plain JSON. */
  function events(call: Call): Reply {
    accountOf(call);
    const stream = streams[call.query.get('kind') ?? 'counted'];
    return stream
      ? { ...stream, headers: { 'content-type': 'text/event-stream' } }
      : { body: { done: true } };
  }

  return {
    '* /api/contracts/echo/{rest*}': echo,
    '* /api/audience/echo/{rest*}': echo,
    '* /api/practice/events': events,
    '* /api/generate/practice-events': events, // for screens that may call `/api/generate`, but not `/api/practice`
    '* /api/practice/bearer-only': (call) => ({ body: { owner: bearerAccountOf(call).id } }),
    'PUT /api/practice/piece': (call) => {
      accountOf(call);
      const [, first, total] = /^bytes (\d+)-\d+\/(\d+)$/.exec(call.headers['content-range'] ?? '') ?? [];
      if (!total) throw new Refusal(400, 'A piece needs its range');
      if (Number(first) !== uploaded) return { status: 409, body: { offset: uploaded } };
      const offset = uploaded + call.bytes.length;
      const done = offset >= Number(total);
      uploaded = done ? 0 : offset;
      return { body: { offset, done } };
    },
  };
}

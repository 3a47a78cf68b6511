import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { streamSSE } from './event-stream.ts';
import { startPlatform } from './test-platform.ts';

/** Reads a stream whose pieces are sent one by one, so that each arrives by itself. */
async function readStream(pieces: (string | Buffer)[]) {
  await startPlatform(async (_, response) => {
    response.socket!.setNoDelay(true);
    for (const piece of pieces) {
      response.write(piece);
      await wait(10);
    }
    response.end();
  });
  const events: unknown[] = [];
  await streamSSE('/api/events', (name, data) => events.push([name, data]));
  return events;
}

const hebrew = Buffer.from('data: "שלום"\n\n');

test.each<[string, (string | Buffer)[], unknown[]]>([
  [
    'names and defaults',
    ['event: step \ndata: {"a":1}\n\ndata:2\n\n'],
    [
      ['step', { a: 1 }],
      ['message', 2],
    ],
  ],
  [
    'CR LF in one piece',
    ['data: 1\r\n\r\ndata: 2\r\n\r\n'],
    [
      ['message', 1],
      ['message', 2],
    ],
  ],
  [
    'CR LF cut in two',
    ['data: 1\r', '\n\r', '\ndata: 2\r\n\r', '\n'],
    [
      ['message', 1],
      ['message', 2],
    ],
  ],
  [
    'lone CRs, the last one held back',
    ['data: 1\r\rdata: 2\r\r'],
    [
      ['message', 1],
      ['message', 2],
    ],
  ],
  ['several data lines', ['data: [1,\ndata: 2]\n\n'], [['message', [1, 2]]]],
  ['a letter cut in two', [hebrew.subarray(0, 8), hebrew.subarray(8)], [['message', 'שלום']]],
  ['no JSON', ['event: bad\ndata: {oops\n\ndata: 1\n\n'], [['message', 1]]],
  ['comments, ids and empty events', [':\n\nid: 7\nretry: 1\nevent: x\n\ndata: 1\n\n'], [['message', 1]]],
  ['an event without its end', ['data: 1\n\ndata: 2\n'], [['message', 1]]],
])('%s', async (_, pieces, expected) => {
  expect(await readStream(pieces)).toEqual(expected);
});

const half = 'x'.repeat(512 * 1024);

test('an event may have 1 MiB, whole or still arriving, and the next one as much again', async () => {
  const event = `data: "${half}"\n\n`;
  expect(await readStream([event + event + event])).toHaveLength(3);
  await expect(readStream([`:${half}\n`, `:${half}\n\n`])).rejects.toThrow('SSE event exceeds 1MB');
  await expect(readStream([`:${half}`, half])).rejects.toThrow('SSE event exceeds 1MB');
});

test('a refused stream fails with its status', async () => {
  await startPlatform((_, response) => response.writeHead(404).end('{"detail":"unread"}'));
  await expect(streamSSE('/api/events', () => {})).rejects.toMatchObject({
    message: 'SSE /api/events -> 404',
    status: 404,
  });
});

test('the connection ends when the caller leaves or its listener fails', async () => {
  const responses: ServerResponse[] = [];
  await startPlatform((_, response) => {
    responses.push(response);
    response.write('data: 1\n\n');
  });
  const caller = new AbortController();
  const left = streamSSE('/api/events', () => caller.abort(), { signal: caller.signal });
  await expect(left).rejects.toMatchObject({ name: 'AbortError' });
  const failed = streamSSE('/api/events', () => {
    throw new Error('cannot draw');
  });
  await expect(failed).rejects.toThrow('cannot draw');
  for (const response of responses) if (!response.closed) await once(response, 'close');
  expect(responses).toHaveLength(2);
});

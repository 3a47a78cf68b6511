// Different ways in which a download can arrive.
import { setTimeout as pause } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import type { Reply } from '../server/routes.ts';

const SLOW_PIECES = 200;
const withLength = (bytes: Buffer) => ({ 'content-length': String(bytes.length) });
const firstHalf = (bytes: Buffer) => bytes.subarray(0, bytes.length >> 1);

export const deliveries = {
  normal: (bytes) => ({ body: bytes }),
  slow: (bytes) => ({ headers: withLength(bytes), pieces: slowly(bytes) }),
  short: (bytes) => ({ pieces: [firstHalf(bytes)] }),
  long: (bytes) => ({ pieces: [bytes, 'and more'] }),
  'wrong-length': (bytes) => ({ body: firstHalf(bytes) }),
  changed: (bytes) => ({ body: Buffer.concat([Buffer.of(~bytes[0]!), bytes.subarray(1)]) }),
  stalled: (bytes) => ({ headers: withLength(bytes), pieces: [firstHalf(bytes)], afterwards: 'stall' }),
  compressed: (bytes) => ({ headers: { 'content-encoding': 'gzip' }, body: gzipSync(bytes, { level: 0 }) }),
  redirected: () => ({ status: 302, headers: { location: '/api/desktop/releases/0.0.0/payload' } }),
  /**
   * The download itself is normal, but `area.ts` names another path for the app's files and another host for the
   * installer.
   */
  foreign: (bytes) => ({ body: bytes }),
} satisfies Record<string, (bytes: Buffer) => Reply>;

export type Delivery = keyof typeof deliveries;

async function* slowly(bytes: Buffer) {
  const size = Math.ceil(bytes.length / SLOW_PIECES);
  for (let at = 0; at < bytes.length; at += size) {
    yield bytes.subarray(at, at + size);
    await pause(30);
  }
}

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { serveFile } from './serve-file.ts';

const folder = mkdtempSync(join(tmpdir(), 'served-'));
afterAll(() => rmSync(folder, { recursive: true }));

async function ask(content: string, range?: string, name = 'a.MP4') {
  const file = join(folder, name);
  writeFileSync(file, content);
  const answer = await serveFile(new Request('http://x/', { headers: range ? { range } : {} }), file);
  return [answer.status, answer.headers.get('content-range'), await answer.text()];
}

test.each([
  [undefined, 200, null, '0123456789'],
  ['bytes=-', 200, null, '0123456789'],
  ['bytes=0-', 206, 'bytes 0-9/10', '0123456789'],
  ['bytes=2-4', 206, 'bytes 2-4/10', '234'],
  ['bytes=7-500', 206, 'bytes 7-9/10', '789'],
  ['bytes=-3', 206, 'bytes 7-9/10', '789'],
  ['bytes=-30', 206, 'bytes 0-9/10', '0123456789'],
  ['bytes=0-1,5-6', 206, 'bytes 0-1/10', '01'],
  ['bytes=10-', 416, 'bytes */10', ''],
  ['bytes=5-1', 416, 'bytes */10', ''],
  ['bytes=-0', 416, 'bytes */10', ''],
])('%s answers %i', async (range, ...answer) => {
  expect(await ask('0123456789', range)).toEqual(answer);
});

test('an empty file has no range, and a folder or a missing file is not served', async () => {
  expect(await ask('')).toEqual([200, null, '']);
  expect(await ask('', 'bytes=0-')).toEqual([416, 'bytes */0', '']);
  for (const path of [folder, join(folder, 'missing')])
    expect((await serveFile(new Request('http://x/'), path)).status).toBe(404);
});

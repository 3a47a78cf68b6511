import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fillFolder, makeFolder } from '../../../tests/support/folders.ts';
import { openLineLog } from './line-log.ts';

async function recordsIn(log: ReturnType<typeof openLineLog>): Promise<unknown[]> {
  const lines: string[] = [];
  for await (const line of log.newestFirst()) if (line.length) lines.push(String(line));
  return lines.map((line) => JSON.parse(line));
}

test.runIf(process.platform === 'linux')(
  'what a full disk didn’t take is written as soon as it can be',
  async () => {
    const folder = makeFolder();
    const file = join(folder, 'log');
    fillFolder(folder, { log: { link: '/dev/full' } });
    const log = openLineLog(file, 1000);
    await log.append({ row: 1 });
    rmSync(file);
    expect(await recordsIn(log)).toEqual([{ row: 1 }]);
    await log.append({ row: 2 });
    expect(await recordsIn(log)).toEqual([{ row: 2 }, { row: 1 }]);
    expect(await recordsIn(openLineLog(file, 1000))).toHaveLength(2);
  },
);

test('a full log drops old lines, but none of the last week', async () => {
  const folder = makeFolder();
  fillFolder(folder, { log: '{"at":1}\n{"at":2}\n' });
  const log = openLineLog(join(folder, 'log'), 100);
  const young = Array.from({ length: 10 }, (_, row) => ({ at: Date.now(), row }));
  for (const each of young) await log.append(each);
  expect((await recordsIn(log)).reverse()).toEqual(young);
});

test('records of all lengths are read whole', async () => {
  const log = openLineLog(join(makeFolder(), 'log'), Infinity);
  const lengths = [0, 1, 300_000, 5, 262_100, 1_000_000, 2, 70_000, 70_000, 70_000, 70_000, 70_000];
  for (const length of lengths) await log.append({ text: 'é'.repeat(length) });
  const found = (await recordsIn(log)).map((record) => (record as { text: string }).text.length);
  expect(found.reverse()).toEqual(lengths);
});

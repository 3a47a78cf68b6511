import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fillFolder, makeFolder } from '../../../tests/support/folders.ts';
import { newestFirst, openLineLog } from './line-log.ts';

test.runIf(process.platform === 'linux')(
  'what a full disk didn’t take is written as soon as it can be',
  async () => {
    const folder = makeFolder();
    const file = join(folder, 'log');
    fillFolder(folder, { log: { link: '/dev/full' } });
    const log = openLineLog(file, 1000);
    await log.append({ row: 1 });
    rmSync(file);
    expect([...newestFirst(await log.read())]).toEqual([{ row: 1 }]);
    await log.append({ row: 2 });
    expect([...newestFirst(readFileSync(file))]).toEqual([{ row: 2 }, { row: 1 }]);
    expect([...newestFirst(await log.read())]).toHaveLength(2);
  },
);

test('a full log drops old lines, but none of the last week', async () => {
  const folder = makeFolder();
  fillFolder(folder, { log: '{"at":1}\n{"at":2}\n' });
  const log = openLineLog(join(folder, 'log'), 100);
  const young = Array.from({ length: 10 }, (_, row) => ({ at: Date.now(), row }));
  for (const each of young) await log.append(each);
  expect([...newestFirst(await log.read())].reverse()).toEqual(young);
});

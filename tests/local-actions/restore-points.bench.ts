// Whether the window stays usable while the largest possible restore point is taken.
import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { median, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openWorkFolder } from '../support/work-folder.ts';

const name = 'bridge round trip while a restore point of 4,000 files and 200 MB is taken';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const { folder, ask } = await openWorkFolder(app);
    fillToTheBounds(folder);
    await bridgeCalls(app.page, { count: 20 });

    let isWritten = false;
    void ask('write_file', { path: join(folder, 'new.md'), content: 'new' }).then(() => (isWritten = true));
    const calls: number[] = [];
    while (!isWritten) calls.push(...(await bridgeCalls(app.page, { count: 200 })));

    const [point] = (await app.qv2.checkpointList()).points;
    if (!point?.covered || point.files !== 4000) throw new Error(`no full point: ${JSON.stringify(point)}`);
    return [
      { name: `${name}: median`, unit: 'ms', value: median(calls), mark: { atMost: 20 } },
      { name: `${name}: longest`, unit: 'ms', value: Math.max(...calls), mark: { atMost: 200 } },
    ];
  } finally {
    await app.stop();
  }
}

/** Fills a folder with as much as a restore point can contain: four large files and many small ones. */
function fillToTheBounds(folder: string) {
  const [large, small] = [randomBytes(25_000_000), randomBytes(27_400)];
  for (let count = 0; count < 4000; count++) {
    const parent = join(folder, `folder-${count % 80}`);
    mkdirSync(parent, { recursive: true });
    writeFileSync(join(parent, `file-${count}`), count < 4 ? large : small);
  }
}

// How long an agent's first change waits for the restore point of a large folder.
import { mkdirSync, mkdtempSync, realpathSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { copyWithTime } from '../../app/src/foundation/atomic-write.ts';
import { before, openRestorePoints } from '../../app/src/owner-files/restore-points.ts';
import { openPolicy } from '../../app/src/permissions/policy-file.ts';
import { openSettings } from '../../app/src/settings/settings-record.ts';
import { median, times, type Figure } from '../support/figure.ts';

const ROUNDS = 3;

export async function measure(): Promise<Figure[]> {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'first-point-')));
  try {
    const folder = join(home, 'work');
    const documents = fillFolder(folder);
    const points: number[] = [];
    const copies: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const profile = join(home, `profile-${round}`);
      openSettings(profile);
      openPolicy(profile);
      await openRestorePoints(profile);
      points.push(await timeOf(() => takePoint(folder)));
      copies.push(await timeOf(() => copyEach(documents, folder, join(home, `copies-${round}`))));
    }
    const name = 'restore point of 20,000 files and 5 GB, against copying only the small ones one by one';
    return [{ name, unit: 'ms', value: median(points), ...times(1, median(copies)) }];
  } finally {
    rmSync(home, { recursive: true });
  }
}

/**
 * Fills a folder with a website, its packages, documents, photos and films. Returns the paths of all files except the
 * packages and films.
 */
function fillFolder(folder: string): string[] {
  const put = (rel: string, size: number) => {
    mkdirSync(dirname(join(folder, rel)), { recursive: true });
    writeFileSync(join(folder, rel), Buffer.alloc(size, rel));
    return rel;
  };
  const some = (count: number, size: number, name: (index: number) => string) =>
    Array.from({ length: count }, (_none, index) => put(name(index), size));
  some(16_000, 3000, (index) => `website/node_modules/package-${index % 400}/file-${index}.js`);
  for (const film of some(120, 0, (index) => `films/${index}.mp4`))
    truncateSync(join(folder, film), 40_000_000);
  return [
    put('website/package.json', 2),
    ...some(3859, 30_000, (index) => `suppliers/${index % 70}/invoice ${index}.pdf`),
    ...some(20, 4_000_000, (index) => `photos/${index}.jpg`),
  ];
}

async function takePoint(folder: string) {
  const point = await before({ folder, reason: 'run_command' });
  if (!point?.covered) throw new Error(`no restore point: ${JSON.stringify(point)}`);
}

async function copyEach(files: string[], from: string, to: string) {
  for (const folder of new Set(files.map(dirname))) mkdirSync(join(to, folder), { recursive: true });
  for (const file of files) await copyWithTime(join(from, file), join(to, file));
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const since = performance.now();
  await work();
  return performance.now() - since;
}

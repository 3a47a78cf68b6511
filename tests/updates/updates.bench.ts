// How much time a start takes because of the loader, which chooses the installed version to run, and how much a large
// download slows the page down.
import { randomBytes } from 'node:crypto';
import { cpSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { readState, versionFolder, writeState } from '../../app/src/loader/staged-state.ts';
import { MAX_PAYLOAD_BYTES } from '../../app/src/loader/update-verify.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { loaderOf } from '../../tools/payload.ts';
import { makePracticeInstallation, makePracticeRelease } from '../../tools/practice-installation.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { preparePlainStart } from '../support/plain-start.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { watch } from '../support/smoothness.ts';
import { installApp } from './installed-app.ts';

const runs = 5;
/** Room for what the archive adds to the random bytes in it. */
const ZIP_ROOM = 512 * 1024;

export const measure = async (): Promise<Figure[]> => [...(await starts()), ...(await largeDownload())];

async function starts(): Promise<Figure[]> {
  const platform = await startPracticePlatform();
  const [fresh, updated] = [makePracticeComputer(), makePracticeComputer()];
  const plainStart = preparePlainStart();
  const workshop = join(dirname(fresh.profile), 'workshop');
  // leaves out the files for tests, which a real version lacks, since the loader checks each file at every start
  const ofTests = /driven-|practice-platform/;
  const copyBuild = (code: string) =>
    cpSync(plainStart.build, code, { recursive: true, filter: (path) => !ofTests.test(basename(path)) });
  const loader = loaderOf(await makePracticeInstallation(workshop, copyBuild));
  const version = '999.0.0';
  makePracticeRelease(workshop, version, 'good');
  cpSync(join(workshop, 'releases'), join(updated.profile, 'updates'), { recursive: true });
  writeState(join(updated.profile, 'updates'), { current: { version, staged_at: '' } });

  const rounds: Record<'plain' | 'shipped' | 'staged', number>[] = [];
  for (let run = 0; run <= runs; run++) {
    rounds.push({
      plain: (await plainStart.measure(platform, fresh)).firstView,
      shipped: (await plainStart.measure(platform, fresh, loader)).firstView,
      staged: (await plainStart.measure(platform, updated, loader)).firstView,
    });
  }
  rounds.shift(); // the first start also sets up the profile and unpacks the version
  const { last_started } = readState(join(updated.profile, 'updates'));
  await platform.stop();
  for (const made of [plainStart, fresh, updated]) made.remove();
  if (last_started?.version !== version) throw new Error('The staged payload was passed over');

  const of = (name: keyof (typeof rounds)[number]) => median(rounds.map((round) => round[name]));
  return [
    {
      name: 'start through the loader, shipped payload',
      unit: 'ms',
      value: of('shipped'),
      ...times(1.05, of('plain')),
    },
    { name: 'start of a staged payload', unit: 'ms', value: of('staged'), ...times(1.15, of('plain')) },
  ];
}

async function largeDownload(): Promise<Figure[]> {
  const { launch, releases, workshop, computer, remove } = await installApp();
  try {
    // adds random bytes until the download is as large as allowed, however large the app itself is
    const own = statSync(versionFolder(join(workshop, 'releases'), await releases.publish()).archive).size;
    writeFileSync(join(workshop, 'payload', 'ballast'), randomBytes(MAX_PAYLOAD_BYTES - own - ZIP_ROOM));
    await releases.publish();
    writeState(join(computer.profile, 'updates'), { auto: false }); // downloads only when asked to
    const { page, qv2, mainView, tellWindow } = await launch();
    await mainView();
    tellWindow('open-updates', {});
    const ownNotes = await page.locator('.updates-panel > :last-child li').first().elementHandle();
    const idle = await watch(page, () => pause(2000));
    releases.deliver('slow');
    // waits until the app's first check of its own is over, since `updateCheck` would only wait for the same check
    await expectPhase(qv2, 'available');
    const { frames } = await watch(page, () => qv2.updateCheck());
    await expectPhase(qv2, 'ready');
    const redrawn = Number(!(await ownNotes!.evaluate((line) => line.isConnected)));
    return [
      {
        name: 'frames while 60 MiB download, panel open',
        unit: 'fps',
        value: frames,
        beside: idle.frames,
        mark: { atLeast: 0.9 * idle.frames },
      },
      {
        name: 'the running version’s notes drawn anew meanwhile',
        unit: 'times',
        value: redrawn,
        mark: { atMost: 0 },
      },
    ];
  } finally {
    await remove();
  }
}

async function expectPhase(qv2: PracticeApp['qv2'], wanted: string) {
  for (const until = Date.now() + 30_000; ; await pause(200)) {
    const { phase, error } = await qv2.updateStatus();
    if (phase === wanted) return;
    if (error || Date.now() > until) throw new Error(`The large update is ${phase}, not ${wanted}. ${error}`);
  }
}

import { execFileSync } from 'node:child_process';
import { lstatSync, readdirSync, readFileSync, readlinkSync, type StatsFs } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder } from '../../../tests/support/folders.ts';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { sha256 } from '../foundation/file-digest.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { closeCopy, openCopy } from './private-copy.ts';
import * as points from './restore-points.ts';

vi.mock('node:fs/promises', { spy: true });
/** These tests start a hundred programs. */
vi.setConfig({ testTimeout: 90_000 });

/** An owner's usual files. Names such as Vendor, Out and build are also those that programmers' tools use. */
const OWNERS = {
  'notes.txt': 'Call the mill\r\n',
  'Vendor/contract.txt': 'signed',
  'Out/letter.txt': 'Dear Ms. Levi',
  'out/draft.txt': 'Dear',
  'build/plan of the new oven.pdf': 'plan',
  'Suppliers/mill/invoice 1.pdf': '%PDF 1',
  'Suppliers/mill/invoice 2.pdf': '%PDF 2',
  'Suppliers/newest': { link: 'mill/invoice 2.pdf' },
  'Photos/2025/שלום.jpg': 'x'.repeat(5000),
  'Photos/2025/oven.jpg': 'y'.repeat(6000),
  'Photos/2026/': '',
  'Accounts/2025.csv': 'bread,100\n',
  'Accounts/2026.csv': 'bread,200\n',
  'Accounts/bin/old.csv': 'bread,1\n',
  'Films/oven.mp4': 'f'.repeat(40_000),
  'Films/opening.mp4': 'g'.repeat(300_000),
};
const WEBSITE = {
  '.gitignore': 'node_modules\ndist\n.env\nuploads\n',
  'package.json': '{}',
  'src/index.js': 'start()',
  'build.sh': '#!/bin/sh\n',
};
const IGNORED_BUT_OWN = { '.env': 'PASSWORD=1', 'uploads/customer.jpg': 'photo' };
const MADE_BY_TOOLS = { 'node_modules/a/index.js': 'a', 'dist/index.js': 'built' };

const COMMANDS = [
  'rm -r Vendor Out',
  'rm -rf out build',
  'mv Photos/2025 Photos/old',
  'rmdir Photos/2026',
  'mv "Photos/old/oven.jpg" oven.jpg',
  'cp Accounts/2025.csv Accounts/2026.csv',
  'rm -r Accounts/bin',
  'sed -i s/100/900/ Accounts/2025.csv',
  'printf "buy flour\\n" >> notes.txt',
  'find Suppliers -name "*1.pdf" -delete',
  'ln -sfn elsewhere Suppliers/newest',
  'mv Suppliers Partners',
  'rm Films/oven.mp4',
  'mkdir Summary && echo done > Summary/list.md',
  'chmod 600 Website/build.sh',
  'echo "PASSWORD=2" > Website/.env',
  'rm -r Website/uploads Website/package.json',
  'rm -rf Website/node_modules Website/dist',
  'mv Website/src/index.js Website/index.js',
  'rm -rf Website/.git',
  'chmod -R go+rwX Accounts',
  'mkdir -p Drafts/2027/empty',
];

async function ownersPlace() {
  const made = await makePlace();
  fillFolder(made.folder, OWNERS);
  run(made.folder, 'chmod 700 Photos/202? Accounts; chmod 2775 Suppliers/mill; chmod 600 Accounts/*.csv');
  if (process.getuid?.() === 0) run(made.folder, 'chgrp -R 1 Suppliers; chgrp 1 Vendor');
  run(made.folder, 'find Suppliers -type f -exec chmod 2755 {} +');
  fillGitFolder(made.at('Website'), {
    committed: WEBSITE,
    uncommitted: { ...IGNORED_BUT_OWN, ...MADE_BY_TOOLS },
  });
  // uses whole seconds, because a copy's time may be a millionth of a second off
  run(made.folder, `find . -depth -exec touch -h -d '2026-01-01 12:00' {} +`);
  return made;
}

/** Each file's digest, each link's target, and the mode, group and time of files and folders. */
function look(folder: string, below = ''): Record<string, string> {
  const seen: Record<string, string> = {};
  for (const name of readdirSync(join(folder, below))) {
    const rel = join(below, name);
    const path = join(folder, rel);
    const found = lstatSync(path);
    const looks = [found.mode.toString(8), found.gid, Math.round(found.mtimeMs)].join(' ');
    if (found.isDirectory()) Object.assign(seen, { [`${rel}/`]: looks }, look(folder, rel));
    else if (found.isSymbolicLink()) seen[rel] = readlinkSync(path);
    else seen[rel] = [sha256(readFileSync(path)), looks].join(' ');
  }
  return seen;
}

/** The result of `look` without the folders that tools can make again. */
function owned(seen: Record<string, string>) {
  return Object.fromEntries(
    Object.entries(seen).filter(([rel]) => !/^Website\/(node_modules|dist)\//.test(rel)),
  );
}

/** The files' digests, without links, folders and repositories. */
function filesOf(folder: string) {
  const files = Object.entries(owned(look(folder))).filter(
    ([rel, seen]) => / /.test(seen) && !rel.endsWith('/') && !rel.includes('/.git/'),
  );
  return Object.fromEntries(files.map(([rel, seen]) => [rel, seen.split(' ')[0]]));
}

/** The paths of all folders, including empty ones, without those of repositories. */
const foldersOf = (folder: string) =>
  Object.keys(owned(look(folder)))
    .filter((rel) => rel.endsWith('/') && !rel.includes('/.git/'))
    .sort();

function run(folder: string, command: string) {
  execFileSync('sh', ['-c', command], { cwd: folder });
}

test('after twenty commands a restore brings everything back except the file that it named as too large', async () => {
  const { folder, at } = await ownersPlace();
  const before = look(folder);
  vi.mocked(statfs).mockResolvedValue({ bavail: 2_000_000, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  const named = await points.uncoveredBy(folder, origin);
  const first = await points.saveFolder(folder, origin, 'run_command');
  for (const command of COMMANDS) {
    await points.saveFolder(folder, origin, 'run_command');
    run(folder, command);
  }
  run(folder, 'rm Films/opening.mp4');
  expect(named).toEqual({ names: ['Films/opening.mp4'], count: 1 });

  const lost = { names: ['Films/opening.mp4', 'Website/node_modules', 'Website/dist'], count: 3 };
  expect(await points.restore(first?.id ?? '')).toMatchObject({ ok: true, failed: [], lost });
  delete before['Films/opening.mp4'];
  expect(owned(look(folder))).toEqual(owned(before));
  expect(git(at('Website'), 'status', '--short')).toEqual([]);
});

test('the same commands in a separate copy reach the folder, and one restore takes that back', async () => {
  const { folder } = await ownersPlace();
  const before = look(folder);
  const { path } = await openCopy(talk);
  for (const command of COMMANDS) run(path, command);
  expect(look(folder)).toEqual(before);

  expect(await bringBack(talk)).toMatchObject({ failed: [], both: [] });
  expect(filesOf(folder)).toEqual(filesOf(path));
  expect(foldersOf(folder)).toEqual([...foldersOf(path), 'Photos/2026/'].sort());
  expect(look(folder)['Photos/old/שלום.jpg']).toBe(before['Photos/2025/שלום.jpg']);
  expect(lstatSync(join(folder, 'Photos/old')).mode & 0o777).toBe(0o700);
  expect(await closeCopy(talk)).toMatchObject({
    ok: false,
    bring: [],
    remove: [],
    other: ['Partners/newest'],
  });

  const [point] = await points.list();
  await points.restore(point?.id ?? '');
  expect(owned(look(folder))).toEqual(owned(before));
});

test.skipIf(process.platform !== 'linux')(
  'a file name that is not valid UTF-8 survives a copy, bringing it back and a restore',
  async () => {
    const { folder } = await makePlace();
    // four Hebrew letters, as in archives from old Windows computers
    run(folder, `n=$(printf '\\367\\371\\341\\345'); mkdir $n; echo old > $n/$n; ln -s $n $n/link`);
    const { path } = await openCopy(talk);
    const everything = (place: string) =>
      execFileSync('sh', ['-c', `find . -printf '%P %l\\n' | sort; cat */*`], { cwd: place }).toString(
        'latin1',
      );
    const before = everything(folder);
    expect(everything(path)).toBe(before);
    run(path, 'for file in */*[!k]; do echo new > $file; cp $file $file.2; done');
    expect(await bringBack(talk)).toMatchObject({ failed: [] });
    expect(everything(folder)).toBe(everything(path));
    const [row] = await log.newestRows(1, ({ created_new }) => !created_new);
    expect(await log.undo(row?.id ?? '')).toMatchObject({ ok: true });
    const [point] = await points.list();
    await points.restore(point?.id ?? '');
    expect(everything(folder)).toBe(before);
  },
);

test('taking back what came from a copy tells what other agents have done since', async () => {
  const { folder } = await makePlace({ page: 'old', prices: 'old' });
  const { path } = await openCopy(talk);
  fillFolder(path, { page: 'by Ben', added: 'by Ben' });
  await bringBack(talk);
  const request = { kind: 'run_command', agent_id: 'clara', place: [folder] } as const;
  const end = await beforeStep(folder, { ...origin, run_id: 'later', conversation_id: 'other' }, request);
  fillFolder(folder, { prices: 'by Clara', notes: 'by Clara' });
  await end?.();
  const plan = await points.preview((await points.list()).at(-1)!.id);
  const newer = plan.ok && plan.files.map(({ rel, isNewer = false }) => [rel, isNewer]);
  expect(newer).toEqual([
    ['added', false],
    ['notes', true],
    ['page', false],
    ['prices', true],
  ]);
});

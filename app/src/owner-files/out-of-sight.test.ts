/** Files and folders that can't be looked at never keep the owner from the others. */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, rmSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { changes } from './conversation-changes.ts';
import { closeCopy, copyState, openCopy } from './private-copy.ts';
import { list, preview, restore } from './restore-points.ts';
import { undo } from './undo-change.ts';

/** Makes folders in each other until their paths are too long, the last ones in small steps. */
const COPY_INTO_ITSELF = `
import os
for name in ['d' * 200] * 18 + ['Backup'] * 120:
    os.mkdir(name)
    os.chdir(name)
    open('letter', 'w').write('Dear')
    os.symlink('letter', 'link')
`;

async function agentRuns(folder: string, work: () => unknown) {
  const end = await beforeStep(folder, origin, { kind: 'run_command', agent_id: 'maya', place: [folder] });
  work();
  await end?.();
  const row = { type: 'action', status: 'completed', owner_id: talk.owner } as const;
  await log.record({ ...row, ...origin, kind: 'run_command' });
}

/** Restores the newest point as an owner does who changes nothing in the question. */
async function restoreNewest() {
  const [point] = await list();
  const shown = await preview(point!.id);
  if (!shown.ok) throw new Error(shown.reason);
  return restore(
    point!.id,
    shown.files.map((file) => (file.yours ? { ...file, keep: true } : file)),
  );
}

test('a backup that was copied into itself until its paths were too long', { timeout: 60_000 }, async () => {
  const { folder, at } = await makePlace({ list: 'rye' });
  onTestFinished(() => void execFileSync('rm', ['-rf', folder]));
  execFileSync('python3', ['-c', COPY_INTO_ITSELF], { cwd: folder });
  await agentRuns(folder, () => rmSync(at('list')));
  expect((await changes(talk)).files).toMatchObject([{ name: 'list', status: 'deleted' }]);
  expect(await restoreNewest()).toMatchObject({ ok: true, came_back: 1, removed: 0 });

  await agentRuns(folder, () => rmSync(at('list')));
  expect(await undo(talk, at('list'))).toMatchObject({ ok: true });
  const copy = await openCopy(talk);
  fillFolder(copy.path, { list: 'rye, oat' });
  expect(await copyState(talk)).toMatchObject({ bring: ['list'], remove: [], both: [], other: [] });
  expect(await bringBack(talk)).toMatchObject({ done: ['list'], failed: [] });
  expect(await closeCopy(talk)).toMatchObject({ ok: true });
});

// root can look at everything
test.runIf(process.getuid && process.getuid() !== 0)(
  'a folder and parts of a repository that were given to another account since',
  { timeout: 60_000 },
  async () => {
    const { folder, at } = await makePlace({ list: 'rye', 'data/orders': '1', 'data/old/orders': '2' });
    const run = (script: string) => execFileSync('sh', ['-ec', script], { cwd: folder });
    run(`git init -q; git add .; git -c user.name=a -c user.email=a@b commit -qm a; git tag first; git branch side
      echo exit > .git/hooks/pre-push; echo key > .git/hooks/key`);
    const closed = ['data', '.git/hooks/key', '.git/refs/tags'].map(at);
    onTestFinished(() => closed.forEach((path) => chmodSync(path, 0o700)));
    await agentRuns(folder, () => run('rm list .git/hooks/pre-push; git branch new'));
    // the app opens folders of its own account; these count as another's
    const account = process.getuid!();
    vi.spyOn(process, 'getuid').mockReturnValue(account + 1);
    onTestFinished(() => void vi.mocked(process.getuid!).mockRestore());
    for (const path of closed.slice(0, 2)) chmodSync(path, 0);

    expect((await changes(talk)).files).toContainEqual(expect.objectContaining({ name: 'list' }));
    expect(await restoreNewest()).toMatchObject({ ok: true, removed: 0 });
    expect(['list', '.git/hooks/pre-push', '.git/refs/tags/first'].map(at).filter(existsSync)).toHaveLength(
      3,
    );

    // git can't tell what is in a repository with such a part
    chmodSync(at('.git/refs/tags'), 0);
    await agentRuns(folder, () => run('rm list; git status'));
    expect(await restoreNewest()).toMatchObject({ ok: true, came_back: 1 });
    await agentRuns(folder, () => run('rm list .git/refs/heads/side'));
    expect(await restoreNewest()).toMatchObject({
      failed: [".git: parts of it can't be read"],
      came_back: 1,
    });

    for (const path of closed) chmodSync(path, 0o700);
    expect(readFolder(folder)).toMatchObject({ list: 'rye', 'data/orders': '1', 'data/old/orders': '2' });
    expect(existsSync(at('.git/refs/tags/first'))).toBe(true);
  },
);

import { execFileSync } from 'node:child_process';
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { fillGitFolder, git, gitEnvironment } from '../../../tests/support/git-folder.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { countsWrittenBytes } from '../foundation/mounts.ts';
import { beforeStep } from './before-step.ts';
import { changes } from './conversation-changes.ts';
import { undo } from './undo-change.ts';
import { watchRefs } from './lost-refs.ts';
import * as points from './restore-points.ts';

test.each([
  ['a subfolder', 'shop'],
  ['a private copy', '../copy'],
])(
  'what a script deletes from the owner’s repository in %s is told and comes back',
  async (_where, place) => {
    const { folder } = await makePlace();
    fillGitFolder(folder, { committed: { a: 'one', 'shop/b': 'two' }, uncommitted: { a: 'half done' } });
    for (const command of ['stash -q', 'tag v1', 'branch idea', 'branch kept', 'worktree add -q ../copy'])
      git(folder, ...command.split(' '));
    const look = () => [...git(folder, 'for-each-ref'), ...git(folder, 'stash', 'list')];
    const before = look();
    const cwd = join(folder, place);
    const step = () =>
      watchRefs(cwd, origin, { ...origin, kind: 'run_command', command: 'sh release.sh', cwd });

    const endFirst = await step();
    expect(await endFirst?.()).toEqual([]);
    git(folder, 'tag', 'later'); // by the owner, so the first restore point lacks it
    const end = await step();
    for (const command of ['stash clear', 'tag -d v1 later', 'branch -D idea', 'gc -q --prune=now'])
      git(cwd, ...command.split(' '));
    const repository = join(folder, '.git');
    const named = ['heads/idea', 'tags/later', 'tags/v1', 'stash'].map((name) => `refs/${name} `);
    expect(await end?.()).toMatchObject([
      {
        repository,
        point: expect.stringMatching(/^cp_/),
        lines: named.map((name) => expect.stringContaining(name)),
      },
    ]);
    expect((await changes(talk)).files).toMatchObject([{ path: repository, removed: 4 }]);

    git(folder, 'commit', '-q', '--allow-empty', '-m', 'Mine');
    const [mine] = git(folder, 'rev-parse', 'HEAD');
    expect(await undo(talk, repository)).toMatchObject({ ok: true });
    git(folder, 'tag', '-d', 'later');
    expect(look()).toEqual(before.map((line) => line.replace(/^\w+(?= commit\trefs\/heads\/main$)/, mine!)));
  },
  90_000,
);

test.each([
  ['git stash drop -q', 1],
  ['git stash pop -q', 0],
])(
  'the owner’s uncommitted work that an agent has stashed is named after "%s" unless it is back',
  async (last, count) => {
    const { folder } = await makePlace();
    fillGitFolder(folder, { committed: { menu: 'rye' }, uncommitted: { menu: 'rye and wheat' } });
    const lost: unknown[] = [];
    for (const command of ['git stash -q', last]) {
      const request = { ...origin, kind: 'run_command', command, cwd: folder, place: [folder] };
      const end = await beforeStep(folder, origin, request);
      const findLost = await watchRefs(folder, origin, request);
      git(folder, ...command.split(' ').slice(1));
      lost.push(...((await findLost?.()) ?? []));
      await end?.();
    }
    expect(lost).toHaveLength(count);
    for (const { id } of (await changes(talk)).files)
      expect(await undo(talk, id, { force: true })).toMatchObject({ ok: true });
    if (count) expect(git(folder, 'stash', 'list')).toHaveLength(1);
  },
);

test.runIf(process.platform === 'linux')(
  'a project that an agent has moved keeps its branches, and only what is gone from there is named',
  async () => {
    const { folder, at } = await makePlace({ 'archive/a': '' });
    fillGitFolder(at('shop'), { committed: { a: 'one' } });
    git(at('shop'), 'branch', 'idea');
    for (const [from, to, count] of [
      ['shop', 'archive/shop', 0],
      ['archive', 'old', 1],
    ] as const) {
      const request = {
        ...origin,
        kind: 'run_command',
        command: `mv ${from} ${to}`,
        cwd: folder,
        place: [folder],
      };
      const end = await beforeStep(folder, origin, request);
      const findLost = await watchRefs(folder, origin, request);
      renameSync(at(from), at(to));
      if (count) git(at('old/shop'), 'branch', '-D', 'idea');
      expect(await findLost?.()).toHaveLength(count);
      await end?.();
    }
  },
);

test('a colleague’s commit that `git push --force` drops from a shared repository on this computer comes back', async () => {
  const { computer, folder } = await makePlace();
  fillGitFolder(folder, { committed: { menu: 'rye' } });
  const shared = join(folder, '..', 'shop.git');
  git(folder, 'clone', '-q', '--bare', '.', shared);
  git(folder, 'remote', 'add', 'origin', shared);
  const colleagues = computer.at('anna');
  git(folder, 'clone', '-q', shared, colleagues);
  git(colleagues, 'commit', '-q', '--allow-empty', '-m', 'Anna');
  git(colleagues, 'push', '-q');
  const command = 'git push --force origin main';
  const end = await watchRefs(folder, origin, { ...origin, kind: 'run_command', command, cwd: folder });
  git(folder, 'commit', '-q', '--allow-empty', '-m', 'Agent');
  git(folder, ...command.split(' ').slice(1), '-q');
  git(shared, 'gc', '-q', '--prune=now');
  expect(await end?.()).toMatchObject([{ repository: shared, point: expect.stringMatching(/^cp_/) }]);
  expect(await undo(talk, shared)).toMatchObject({ ok: true });
  expect(git(shared, 'log', '--all', '--format=%s')).toContain('Anna');
});

test('a colleague’s branch that a command removes with its remote is named and comes back', async () => {
  const { computer, folder } = await makePlace();
  fillGitFolder(folder, { committed: { menu: 'rye' } });
  git(folder, 'clone', '-q', '.', computer.at('anna'));
  for (const branch of ['merged', 'header']) git(computer.at('anna'), 'branch', branch);
  git(computer.at('anna'), 'checkout', '-q', 'header');
  git(computer.at('anna'), 'commit', '-q', '--allow-empty', '-m', 'By Anna');
  git(folder, 'remote', 'add', '-f', 'anna', computer.at('anna'));
  git(folder, 'remote', 'set-head', 'anna', 'header');
  const before = git(folder, 'for-each-ref');

  const request = { ...origin, kind: 'run_command', command: 'sh tidy.sh', cwd: folder, place: [folder] };
  const end = await beforeStep(folder, origin, request);
  const findLost = await watchRefs(folder, origin, request);
  git(folder, 'remote', 'remove', 'anna');
  await findLost?.();
  await end?.();
  expect((await changes(talk)).files).toMatchObject([
    { path: join(folder, '.git'), removed: 1 },
    { path: join(folder, '.git/config'), removed: 3 },
  ]);
  const [point] = await points.list();
  const planned = async () => {
    const plan = await points.preview(point!.id);
    return plan.ok && plan.files.map(({ rel, yours }) => [rel, yours]);
  };
  const [repository, config] = ['.git', join('.git', 'config')];
  expect(await planned()).toEqual([
    [repository, undefined],
    [config, undefined],
  ]);
  expect(await points.restore(point!.id)).toMatchObject({ ok: true });
  expect(git(folder, 'for-each-ref')).toEqual(before);

  // now the owner removes the branches: a restore asks before it brings back those that weren't merged
  git(folder, 'remote', 'remove', 'anna');
  expect(await planned()).toContainEqual([repository, 'yes']);
});

test('a shared repository beside the folder keeps the commits on which the owner’s later ones build', async () => {
  const { computer, folder } = await makePlace();
  fillGitFolder(folder, { committed: { menu: 'rye' } });
  const shared = computer.at('git/shop.git');
  git(folder, 'branch', 'idea');
  git(folder, 'clone', '-q', '--bare', '.', shared);

  const command = `git push ${shared} main; git -C ${shared} branch -D idea`;
  const request = { ...origin, kind: 'run_command', command, cwd: folder };
  const end = await beforeStep(folder, origin, request);
  const endRefs = await watchRefs(folder, origin, request);
  git(folder, 'commit', '-q', '--allow-empty', '-m', 'by Maya');
  git(folder, 'push', '-q', shared, 'main');
  git(shared, 'branch', '-q', '-D', 'idea');
  expect(await endRefs?.()).toMatchObject([{ repository: shared }]);
  await end?.();
  git(folder, 'commit', '-q', '--allow-empty', '-m', 'by the owner');
  git(folder, 'push', '-q', shared, 'main');

  const saved = (await points.list()).filter((point) => point.folder !== folder);
  expect(saved).toMatchObject([{ only: 'shop.git' }]);
  expect(await points.restore(saved[0]!.id)).toMatchObject({ ok: true });
  expect(git(shared, 'log', '--format=%s', 'main')).toEqual(['by the owner', 'by Maya', 'Begin']);
  expect(git(shared, 'branch', '--list', 'idea')).toHaveLength(1);
});

test('a submodule that a script has begun anew is named, and gets its commits back after a question', async () => {
  const { computer, folder } = await makePlace();
  const parts = join(folder, 'parts');
  const file = join(parts, '.git');
  fillGitFolder(computer.at('library'), { committed: { menu: 'rye' } });
  fillGitFolder(folder, { committed: { a: 'one' } });
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
  git(folder, ...add, computer.at('library'), 'parts');

  const request = { ...origin, kind: 'run_command', command: 'sh tidy.sh', cwd: folder, place: [folder] };
  const end = await beforeStep(folder, origin, request);
  const findLost = await watchRefs(folder, origin, request);
  rmSync(file);
  git(parts, 'init', '-q', '-b', 'main');
  expect(await findLost?.()).toMatchObject([{ repository: file, point: expect.stringMatching(/^cp_/) }]);
  await end?.();
  expect((await changes(talk)).files).toMatchObject([{ path: file, removed: 1 }]);

  git(parts, 'commit', '-q', '--allow-empty', '-m', 'Mine');
  expect(await undo(talk, file)).toMatchObject({ ok: false, reason: 'changed_since' });
  expect(await undo(talk, file, { force: true })).toMatchObject({ ok: true });
  expect(git(parts, 'log', '--format=%s')).toEqual(['Begin']);
  expect((await changes(talk)).files).toEqual([]);
  const [beforeUndo] = await points.list();
  expect(await points.restore(beforeUndo!.id)).toMatchObject({ ok: true });
  expect(git(parts, 'log', '--format=%s')).toEqual(['Mine']);
});

/** Begins a shell of the owner's, which the app hasn't started. Returns a function that lets it run its command. */
function openShell(folder: string, signs: string, command = 'git commit -q --allow-empty -m Mine') {
  const [go, done] = [join(signs, 'go'), join(signs, 'done')];
  execFileSync('mkfifo', [go]);
  const script = `read line < "${go}"; ${command}; : > "${done}"; exec sleep 60`;
  startAside(script, folder, gitEnvironment);
  return async () => {
    writeFileSync(go, '\n');
    await expect.poll(() => existsSync(done), { timeout: 20_000 }).toBe(true);
  };
}

/** Returns a function that does an agent's work in a repository, and tells which branches and the like were lost. */
const agentIn = (folder: string) => async (command: string, work: () => unknown) => {
  const request = { ...origin, kind: 'run_command', command, cwd: folder, place: [folder] };
  const end = await beforeStep(folder, origin, request);
  const findLost = await watchRefs(folder, origin, request);
  await work();
  const lost = await findLost?.();
  await end?.();
  return lost;
};

test.runIf(process.platform === 'linux').each([
  ['git commit -m Work', 0],
  ['npm run build', 1],
  ['git add menu', 1],
])(
  'a commit from the time of "%s" is named if it is the owner’s and an agent drops it',
  async (command, count) => {
    const { computer, folder } = await makePlace();
    fillGitFolder(folder, { committed: { menu: 'rye' } });
    const commitAsOwner = count ? openShell(folder, computer.at('')) : undefined;
    const agentRuns = agentIn(folder);
    await agentRuns(
      command,
      commitAsOwner ?? (() => git(folder, 'commit', '-q', '--allow-empty', '-m', 'Work')),
    );
    const lost = await agentRuns('git reset --hard HEAD~1', () =>
      git(folder, 'reset', '-q', '--hard', 'HEAD~1'),
    );
    expect(lost).toHaveLength(count);
    const { files } = await changes(talk);
    expect(files).toHaveLength(count);
    if (count) expect(await undo(talk, files[0]!.id)).toMatchObject({ ok: true });
    expect(git(folder, 'log', '--all', '--format=%s').includes('Mine')).toBe(count > 0);
  },
);

test.runIf(process.platform === 'linux' && countsWrittenBytes(tmpdir())).each([
  ['adds an order', 'echo bread > orders', 0],
  ['makes a tag', 'git tag mine', 2],
])(
  'an agent’s tags count as the owner’s if the owner’s program %s beside its command',
  async (_what, command, count) => {
    const { computer, folder } = await makePlace();
    fillGitFolder(folder, { committed: { menu: 'rye' } });
    const workAsOwner = openShell(folder, computer.at(''), command);
    await sleep(3100); // programs that have just been started aren't looked for at first
    const agentRuns = agentIn(folder);
    await agentRuns('git tag draft', async () => {
      git(folder, 'tag', 'draft');
      await sleep(200);
      await workAsOwner();
    });
    const tags = git(folder, 'tag');
    const lost = await agentRuns('git tag -d', () => git(folder, 'tag', '-d', ...tags));
    expect(lost?.flatMap(({ lines }) => lines)).toHaveLength(count);
  },
);

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fillGitFolder, git } from '../../../tests/support/git-folder.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import * as changes from './conversation-changes.ts';
import { watchRefs } from './lost-refs.ts';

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
    expect((await changes.changes(talk)).files).toMatchObject([{ path: repository, removed: 4 }]);

    git(folder, 'commit', '-q', '--allow-empty', '-m', 'Mine');
    const [mine] = git(folder, 'rev-parse', 'HEAD');
    expect(await changes.undo(talk, repository)).toMatchObject({ ok: true });
    git(folder, 'tag', '-d', 'later');
    expect(look()).toEqual(before.map((line) => line.replace(/^\w+(?= commit\trefs\/heads\/main$)/, mine!)));
  },
  90_000,
);

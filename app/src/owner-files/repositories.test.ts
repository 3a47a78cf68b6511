import { execFile, execFileSync } from 'node:child_process';
import { chmodSync, existsSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { fillGitFolder, gitEnvironment } from '../../../tests/support/git-folder.ts';
import { startAside } from '../../../tests/support/processes.ts';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import { changes } from './conversation-changes.ts';
import { watchRefs } from './lost-refs.ts';
import * as points from './restore-points.ts';
import { undo } from './undo-change.ts';
import { watchStep } from './step-watch.ts';

vi.mock('node:child_process', { spy: true });

/** Each of these tests starts many programs. */
vi.setConfig({ testTimeout: 90_000 });

const COMMIT = 'commit -q --allow-empty -m';

/** An owner's repository: a submodule, packed and loose branches, a tag, a stash and something staged. */
async function setUp() {
  const { computer, folder } = await makePlace();
  const environment = { ...gitEnvironment, HOME: computer.at('') };
  const run = (script: string) =>
    execFileSync('sh', ['-ec', script], { cwd: folder, env: environment, encoding: 'utf8' });
  const library = fillGitFolder(computer.at('library'), { committed: { 'library.js': 'library' } });
  fillGitFolder(folder, { committed: { a: 'one', b: 'two' } });
  run(`
    git -c protocol.file.allow=always submodule --quiet add ${library} parts
    git ${COMMIT} Library
    git branch early && git tag first && git tag -a -m First release && git symbolic-ref refs/also refs/heads/early
    git notes add -m Checked && git update-ref refs/pull/7 HEAD && echo stashed > a && git stash -q && git pack-refs --all
    git checkout -q -b feature && echo more > c && git add c && git ${COMMIT} Feature && git checkout -q main
    ln -s ../../b .git/hooks/post-merge && echo staged > b && git add b`);
  // what nothing refers to may be incomplete: a command may have committed something and then ruined a part of it
  const look = () =>
    run(`git rev-list --objects --all >/dev/null; git for-each-ref; git symbolic-ref HEAD; git stash list
      git rev-parse ORIG_HEAD; git status --short; git submodule status; git config --list --local; ls .git/hooks | grep -v sample || true
      git fsck --full 2>&1 | grep -Ev '^(dangling|broken link|missing| +to )' || true
      git log -g --format='%h %gs' main | grep -c 'commit: Library'; git ls-files -v | grep -v ^H || true
      cat a b parts/library.js`);
  async function takePoint() {
    const { id } = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
    return id;
  }
  async function restore(id: string) {
    const plan = await points.preview(id);
    const result = await points.restore(id);
    expect(result).toMatchObject({ ok: true, failed: [] });
    expect(await points.preview(id)).toMatchObject({ files: [] });
    return plan.ok ? plan.files.map(({ does, rel }) => `${does} ${rel}`) : expect.unreachable(plan.reason);
  }
  /** Restores as the app proposes it: what may be the owner's stays. One click has to be enough to take that back. */
  async function restoreProposed(id: string) {
    const plan = await points.preview(id);
    if (!plan.ok) expect.unreachable(plan.reason);
    const result = await points.restore(
      id,
      plan.files.map(({ rel, seen, yours }) => ({ rel, seen, ...(yours && { keep: true as const }) })),
    );
    expect(result).toMatchObject({ ok: true, changed: [] });
    const undo = await points.preview(('undo_point' in result && result.undo_point) || '');
    expect(undo.ok && undo.files.filter(({ yours }) => yours)).toEqual([]);
    return plan.files;
  }
  async function agentRuns(id: string, command: string) {
    const who = { owner_id: talk.owner, conversation_id: talk.conversation };
    const end = await watchStep(folder, who, { id, at_ms: Date.now() });
    const endRefs = await watchRefs(folder, origin, { ...origin, kind: 'run_command', command, cwd: folder });
    run(command);
    await endRefs?.();
    await end();
  }
  return { folder, run, look, takePoint, restore, restoreProposed, agentRuns };
}

test.each([
  [
    'git submodule deinit -q -f parts',
    [
      'replace .git/config',
      'replace .git/modules/parts/config',
      'recreate parts/.git',
      'recreate parts/library.js',
    ],
  ],
  ['rm -rf .git/modules/parts', ['recreate .git/modules/parts']],
  ['git branch -q -D early; rm -rf .git/modules/parts', ['recreate .git', 'recreate .git/modules/parts']],
  ['rm -rf .git/objects/*', ['recreate .git']],
  ['git branch -q -D feature early; git tag -d first; git symbolic-ref -d refs/also', ['recreate .git']],
  ['echo "[broken" > .git/config', ['recreate .git', 'replace .git/config']],
  ['rm -r .git/HEAD .git/refs .git/packed-refs', ['recreate .git']],
  ['git update-ref -d refs/notes/commits; git update-ref -d refs/pull/7', ['recreate .git']],
  ['git stash clear; git reset -q', ['recreate .git', 'replace .git/HEAD']],
  ['git reflog expire --expire=now --all; git gc -q --prune=now', ['recreate .git']],
  ['git update-index --skip-worktree a', ['replace .git/HEAD']],
  ['rm parts/.git; git init -q parts', ['replace parts/.git']],
  ['mkdir -p .git/info; echo "* -text" > .git/info/attributes', ['remove .git/info/attributes']],
  ['git reset -q --hard HEAD~1; git reset -q', undefined],
  ['git checkout -q -f --detach; git rebase -q --exec false feature || true', undefined],
  ['printf "#!/bin/sh" > .git/hooks/pre-commit', ['remove .git/hooks/pre-commit']],
  ['rm .git/hooks/post-merge', ['recreate .git/hooks/post-merge']],
  ['rm -rf .git; git init -q; git add a; git commit -q -m New', undefined],
  ['git gc -q --prune=now; git status; git fetch -q', []],
  // replacing a text in all files also changes git's own files
  ['find . -type f -exec sed -i s/1/2/g {} +', undefined],
  ['git gc -q; find . -type f -exec sed -i s/a/b/g {} +', undefined],
  ['for file in HEAD logs/HEAD logs/refs/heads/main; do echo text >> .git/$file; done', undefined],
  [
    'git commit -q -m Mine; chmod -R u+w .git/objects; for file in .git/objects/??/*; do printf e >> $file; done',
    undefined,
  ],
  // the commit's hash has an "e", so that `sed` also ruins this hash in the branch's file: otherwise the restore could
  // keep the commit
  [
    'git commit -q -m Mine; until git rev-parse HEAD | grep -q e; do git commit -q --amend -m Mine$((i+=1)); done; ' +
      'find . -type f -exec sed -i "s/e/ee/g; s/\\r$//" {} +',
    undefined,
  ],
])(
  'what a point holds of a repository comes back after "%s"',
  async (command, expected) => {
    const { run, look, takePoint, restore } = await setUp();
    const before = look();
    const id = await takePoint();
    run(command);
    const plan = await restore(id);
    if (expected) expect(plan).toEqual(expected);
    expect(look()).toBe(before);
  },
  90_000, // these tests start git a hundred times
);

test('what the owner committed since stays, on its branch', async () => {
  const { run, takePoint, restore } = await setUp();
  run('git checkout -q feature; echo mine > a; git stash -q; git checkout -q main');
  const id = await takePoint();
  run(`git branch -q -D early; git ${COMMIT} "By the owner"
    git checkout -q --detach; git ${COMMIT} "Without a branch"; git checkout -q feature; git commit -q --amend -m Amended`);
  await restore(id);
  const branches = run(`git for-each-ref --format='%(refname:short) %(subject)' refs/heads`);
  expect(
    branches
      .replace(/-[0-9a-f]{7}/, '-…')
      .split('\n')
      .filter(Boolean),
  ).toEqual(['early Library', 'feature Amended', 'feature-… Feature', 'main By the owner']);
});

test('a moved tag comes back, and the old text of a note is added to its new one', async () => {
  const { run, takePoint, restore } = await setUp();
  const id = await takePoint();
  run(`git notes add -f -m Later; git notes add -m New feature; git tag -f first feature
    git tag -f -a -m Second release`);
  await restore(id);
  const found = run(`git notes show; git notes show feature; git tag --format='%(refname:short) %(subject)'`);
  expect(found.replace(/-[0-9a-f]{7}/g, '-…')).toBe(`Later

Checked
New
first Library
first-… Feature
release First
release-… Second
`);
  run('git notes remove; git update-ref -d refs/notes/commits');
  await restore(id);
  expect(run('git notes show')).toBe('Checked\n');
});

test('a branch whose name is taken comes back beside it, and the owner is on it again', async () => {
  const { run, takePoint, restore } = await setUp();
  run(`git stash -q; git branch shop/prices; git checkout -q feature`);
  const id = await takePoint();
  run(`git checkout -q main; git branch -m feature feature/new; git commit -q --amend -m Other; git branch -D early
    git branch -m shop/prices shop`);
  await restore(id);
  const here = run('git symbolic-ref HEAD; git log -1 --format=%s; git rev-parse -q --verify early');
  expect(here).toMatch(/^refs\/heads\/feature-[0-9a-f]{7}\nFeature\n[0-9a-f]+\n$/);
  expect(run('git branch --list "shop-*"')).toMatch(/^ +shop-prices-[0-9a-f]{7}\n$/);
});

test('git still finds what the owner has fetched since an agent let it fetch files only when needed', async () => {
  const { run, takePoint, restore } = await setUp();
  run('git config uploadpack.allowFilter true; git clone -q "file://$PWD" copy; git -C copy branch mine');
  const id = await takePoint();
  run(`git ${COMMIT} More; git -C copy fetch -q --filter=blob:none; git -C copy branch -q -D mine
    echo 9.90 > price; git add price; git commit -q -m Price; git -C copy fetch -q`);
  expect(await restore(id)).toContain('recreate copy/.git');
  expect(run('git -C copy show origin/main:price; git -C copy rev-parse -q --verify mine')).toMatch(
    /^9\.90\n/,
  );
});

test('git notices changes to files again that an agent had it leave out', async () => {
  const { folder, run, takePoint, restore } = await setUp();
  fillFolder(folder, { 'shop/price': '9.90' });
  run('git add shop; git commit -q -m Price');
  const id = await takePoint();
  run(`git sparse-checkout set docs; git ${COMMIT} "By the owner"`);
  expect(await restore(id)).toContain('recreate shop/price');
  fillFolder(folder, { 'shop/price': '10.90' });
  expect(run('git status --short shop')).toBe(' M shop/price\n');
});

test("an owner's merge, settings, links and permissions since an agent's command stay", async () => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  run(
    'git commit -q -a -m Mine; echo other > d; git add d; git commit -q -m Other; ln -s a link; ln -s a lost',
  );
  const id = await takePoint();
  await agentRuns(
    id,
    'echo agent > a; git config user.name Agent; rm lost; chmod 700 d; git branch -D early',
  );
  run(`git merge -q --no-commit feature; echo mine >> b; git add b; ln -sf b link; chmod 600 b; mkdir new
    printf '#!/bin/sh' > .git/hooks/pre-push`);
  const look = () =>
    run('git rev-parse MERGE_HEAD; git diff --cached; readlink link; stat -c %a b; ls .git/hooks');
  const before = look();
  await agentRuns(id, 'touch d; git status'); // `git status` writes the repository's index again
  const planned = await restoreProposed(id);
  const listed = (yours?: string) => planned.filter((file) => file.yours === yours).map(({ rel }) => rel);
  expect(listed()).toEqual(['.git', '.git/config', 'a', 'd', 'lost']);
  expect(listed('yes')).toEqual(['.git/HEAD', '.git/hooks/pre-push', 'b', 'c', 'link', 'new']);
  expect(look()).toBe(before);
  expect(
    run('cat a; git config user.name || echo none; readlink lost; stat -c %a d; git branch --list early'),
  ).toBe('onenone\na\n644\n  early\n');
}, 90_000);

test.each([
  ['rm .git/index; git reset -q --hard', ':'], // as a new clone does
  ['rm .git/index; git reset -q', ':'],
  ['rm .git/index; git reset -q --hard', `git ${COMMIT} Own`],
  ['rm .git/index; git reset -q', `git ${COMMIT} Own`],
])(
  'passwords that git is told to ignore stay out of later commits after "%s", "%s"',
  async (command, ownersWork) => {
    const { folder, run, takePoint, restoreProposed, agentRuns } = await setUp();
    run('git commit -q -m Mine; git update-index --assume-unchanged a; git update-index --skip-worktree b');
    const passwords = { a: 'password', b: 'password' };
    fillFolder(folder, passwords);
    const id = await takePoint();
    await agentRuns(id, `${command}; git ${COMMIT} Tidy`);
    run(ownersWork);
    await restoreProposed(id);
    expect(readFolder(folder)).toMatchObject(passwords);
    run('echo mine > mine; git add mine; git commit -q -a -m Mine');
    expect(run('git show HEAD:a HEAD:b')).not.toContain('password');
  },
);

test('“Changes” lists the keys, hooks and settings that an agent has deleted or added in a repository, and Undo takes that back', async () => {
  const { run, takePoint, agentRuns } = await setUp();
  run('mkdir -p .git/crypt/keys; echo secret > .git/crypt/keys/own; git config filter.crypt.clean encrypt');
  const look = () =>
    run('cat .git/crypt/keys/own .git/hooks/pre-commit .git/config; ls -l .git/hooks/pre-commit');
  run('printf "#!/bin/sh" > .git/hooks/pre-commit; chmod +x .git/hooks/pre-commit');
  const before = look();
  const id = await takePoint();
  await agentRuns(id, 'rm -r .git/crypt .git/hooks/pre-commit; git config --unset filter.crypt.clean');
  const { files } = await changes(talk);
  expect(files.map(({ name }) => name)).toEqual([
    '.git/config',
    '.git/crypt/keys/own',
    '.git/hooks/pre-commit',
  ]);
  for (const file of files) expect(await undo(talk, file.id)).toMatchObject({ ok: true });
  expect(look()).toBe(before);

  await agentRuns(id, 'git config core.hooksPath .husky; echo exit > .git/hooks/pre-push');
  const added = (await changes(talk)).files;
  expect(added).toMatchObject([
    { name: '.git/config', added: 1 },
    { name: '.git/hooks/pre-push', status: 'added' },
  ]);
  for (const file of added) expect(await undo(talk, file.id)).toMatchObject({ ok: true });
  expect(look()).toBe(before);
  expect(run('ls .git/hooks')).not.toMatch(/pre-push$/m);

  await agentRuns(id, 'git config branch.main.remote hub');
  expect((await changes(talk)).files).toEqual([]);
});

const STAGED = 'echo 0 > a; git rm -q b; echo more > new; git add -A';

test.each([
  [STAGED, 'an undo'],
  [STAGED, 'a restore'],
  ['echo b > .gitignore; git rm -q --cached b', 'a restore'],
  ['echo b > .gitignore; git rm -q --cached b', 'an undo'],
  ['git merge -q --no-commit feature', 'an undo'],
  ['git cherry-pick --no-commit feature; git rev-parse feature > .git/CHERRY_PICK_HEAD', 'an undo'],
])('after "%s", the owner’s next commit has nothing of what %s has taken back', async (command, how) => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  run('git add -A; git commit -q -m Mine; echo page > page');
  const id = await takePoint();
  await agentRuns(id, command);
  run('sleep 0.1; echo later > page; git add page');
  if (how === 'a restore') await restoreProposed(id);
  else
    for (const { id: file } of (await changes(talk)).files)
      expect(await undo(talk, file, { force: true })).toMatchObject({ ok: true });
  run('git commit -q -m Page; test ! -e .git/CHERRY_PICK_HEAD');
  expect(run('git show --name-only --format=%p')).toMatch(/^\w+\n\npage\n$/);
  expect(run('git status --short')).toBe('');
});

test.each(['an undo', 'a restore'])(
  'the owner’s next commit has a file that came back by %s',
  async (how) => {
    const { run, takePoint, restoreProposed, agentRuns } = await setUp();
    run('git add -A; git commit -q -m Mine');
    const id = await takePoint();
    await agentRuns(id, 'git rm -q b; git commit -q -m "Tidy up"');
    if (how === 'a restore') await restoreProposed(id);
    else for (const { id: file } of (await changes(talk)).files) await undo(talk, file, { force: true });
    run('echo later > a; git commit -q -a -m Later');
    expect(run('git show --name-only --format=; git status --short')).toBe('a\nb\n');
  },
);

test.each([
  ['a merge with a conflict', 'git merge -q other || true'],
  ['a merge without one', 'git merge -q --no-commit -X ours other'],
  ['a commit', 'echo mine > a; echo mine > added; git add a added'],
])('%s that the owner was preparing is as before after an undo', async (_what, command) => {
  const { run, takePoint, agentRuns } = await setUp();
  run(`git add -A; git commit -q -m Mine; git checkout -q -b other; echo other > a; echo other > added; git add -A
    git commit -q -m Other; git checkout -q main; echo main > a; git commit -q -a -m Main; ${command}`);
  const look = () => run('git ls-files --stage; git status --short; cat a added .git/MERGE_HEAD || true');
  const before = look();
  await agentRuns(await takePoint(), 'echo maya > a; echo maya >> added; git add -A');
  for (const { id } of (await changes(talk)).files)
    expect(await undo(talk, id, { force: true })).toMatchObject({ ok: true });
  expect(look()).toBe(before);
});

test('a branch on which the owner was just before an agent’s command doesn’t count as the agent’s work', async () => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  // git's log has whole seconds, so these lines may seem to be later than the point
  run(`git commit -q -m Mine; export GIT_COMMITTER_DATE="$(($(date +%s) + 1)) +0000"
    git checkout -q feature; git checkout -q main`);
  const id = await takePoint();
  await agentRuns(id, 'git merge -q --no-edit feature');
  const planned = await restoreProposed(id);
  expect(planned.find(({ rel }) => rel === 'c')).toMatchObject({ yours: 'maybe', isNeeded: true });
});

test('hooks run again after an agent has given all files the usual permissions', async () => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  run('cd .git; chmod 600 config; touch hooks/pre-commit hooks/pre-push; chmod 750 hooks/pre-*');
  const id = await takePoint();
  await agentRuns(id, 'find . -type f -exec chmod 644 {} +');
  run('chmod 600 .git/hooks/pre-push');
  await restoreProposed(id);
  expect(run('cd .git; stat -c %a config hooks/pre-commit hooks/pre-push')).toBe('600\n750\n600\n');
});

test('the message of a commit that a hook has refused comes back', async () => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  run('printf "#!/bin/sh\ngrep -q Fixes \\$1" > .git/hooks/commit-msg; chmod +x .git/hooks/commit-msg');
  run('git commit -m "New prices" || true');
  const id = await takePoint();
  await agentRuns(id, `git ${COMMIT} "Typo. Fixes #1"`);
  await restoreProposed(id);
  expect(run('cat .git/COMMIT_EDITMSG')).toBe('New prices\n');
  run(`git ${COMMIT} "New prices. Fixes #2"`);
  const later = await takePoint();
  run(`git ${COMMIT} "Later. Fixes #3"`);
  expect(await restoreProposed(later)).toEqual([]);
});

test('a version that was only staged comes back as the last stash after an agent’s commit', async () => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  run('git stash -q -m Newest; echo offer > b; git add b; echo try > b');
  const stashes = run('git stash list --format=%gs');
  const id = await takePoint();
  await agentRuns(id, `git commit -q -a -m All; git gc -q --prune=now`);
  await restoreProposed(id);
  expect(run('git stash list --format=%gs')).toBe(`${stashes}Staged before an agent’s commit\n`);
  expect(run('cat b; git stash show -p stash@{2}')).toMatch(/^try\n.*\+offer\n/s);
  expect(await restoreProposed(id)).toEqual([]);
});

test('files that were committed through a program such as Git LFS can still be read and sent', async () => {
  const { run, takePoint, restoreProposed, agentRuns } = await setUp();
  run('git commit -q -m Mine');
  const id = await takePoint();
  await agentRuns(
    id,
    `git config filter.films.clean "tr a-z A-Z"; git config filter.films.smudge "tr A-Z a-z"; git config user.name Agent
    echo "*.film filter=films" > .gitattributes; echo "films push" > .git/hooks/pre-push; echo new > .git/hooks/pre-commit
    git add .; git commit -q --no-verify -m Films`,
  );
  run('echo summer > summer.film; git add .; git commit -q -m Summer');
  const planned = await restoreProposed(id);
  expect(planned.flatMap(({ rel, isNeeded }) => (isNeeded ? rel : []))).toEqual([
    '.git/hooks/pre-push',
    '.gitattributes',
  ]);
  expect(run('rm summer.film; git checkout -q summer.film; cat summer.film; ls .git/hooks')).toMatch(
    /^summer\n(?!.*pre-commit\n)/s,
  );
  expect(run('git config user.name || echo none')).toBe('none\n');
});

/** Leaves one branch, and returns a command that rewrites its history as `git filter-repo` does. */
function prepareRewriting(run: (script: string) => string): string {
  run('git commit -q -m Mine; git symbolic-ref -d refs/also; git stash drop -q');
  run('git for-each-ref --format="delete %(refname)" | grep -v main | git update-ref --stdin');
  return `old=$(git rev-parse HEAD); new=$(git commit-tree HEAD^{tree} -m Rewritten); git update-ref refs/heads/main $new
    git replace $old $new; rm -f .git/ORIG_HEAD
    git reflog expire --expire=now --all; git gc -q --prune=now`;
}

test('a repository comes back with its hooks after an agent has rewritten the history', async () => {
  const { run, look, takePoint, restore, agentRuns } = await setUp();
  const rewrite = prepareRewriting(run);
  const before = look();
  const id = await takePoint();
  await agentRuns(
    id,
    `${rewrite}; git ${COMMIT} "By the agent"; echo ${'1'.repeat(40)} > .git/refs/heads/ruined`,
  );
  await restore(id);
  expect(look()).toBe(before);
});

test.each(['since', 'meanwhile'])(
  'the history that an agent has rewritten comes back beside what the owner has committed %s',
  async (when) => {
    const { folder, run, takePoint, restoreProposed, restore, agentRuns } = await setUp();
    const rewrite = prepareRewriting(run);
    const id = await takePoint();
    if (when === 'since') {
      await agentRuns(id, rewrite);
      run(`git ${COMMIT} Later`);
      await restoreProposed(id);
    } else {
      // while two agents work in a folder, any change may be somebody else's
      const other = { owner_id: talk.owner, conversation_id: 'other' };
      const end = await watchStep(folder, other, { id, at_ms: Date.now() });
      await agentRuns(id, `${rewrite}; git ${COMMIT} Later`);
      await end();
      await restore(id);
    }
    expect(run('git log --format=%s main')).toBe('Later\nRewritten\n');
    expect(run('git log --format=%s $(git branch --list --format="%(refname)" "main-*")')).toBe(
      'Mine\nLibrary\nBegin\n',
    );
  },
);

test.each(['mv tree moved', 'git worktree move tree moved'])(
  'a second working tree shares nothing with the one in which the owner has worked on after "%s"',
  async (command) => {
    const { run, takePoint, restoreProposed, agentRuns } = await setUp();
    run('git worktree add -q -b side tree; echo draft > tree/draft');
    const id = await takePoint();
    await agentRuns(id, command);
    run('cd moved; echo mine > mine; git add mine; git commit -q -m Mine; echo staged > c; git add c');
    await restoreProposed(id);
    run('cd tree; echo new > a; git add a');
    expect(run('git -C moved diff --cached --name-only; git -C moved log -1 --format=%s side')).toBe(
      'c\nMine\n',
    );
    expect(run('git -C tree diff --cached --name-only; git -C tree log -1 --format=%s')).toBe('a\nLibrary\n');
    expect(run('git worktree prune -v; git worktree list | wc -l')).toBe('3\n');
    expect(await restoreProposed(id)).not.toContainEqual(expect.objectContaining({ rel: 'tree/.git' }));
  },
);

test('a second working tree that an agent has removed comes back whole, also if a program of the owner was busy', async () => {
  const { folder, run, takePoint, restoreProposed, agentRuns } = await setUp();
  run('git worktree add -q -b side tree; cd tree; echo draft > draft; git add draft');
  startAside('while sleep .01; do echo shown > /dev/null; done', folder);
  await sleep(3100); // programs that have just been started aren't looked for at first
  const id = await takePoint();
  await agentRuns(id, 'sleep .5; git worktree remove --force tree; sleep 2.5');
  expect((await restoreProposed(id)).filter(({ yours }) => yours)).toEqual([]);
  expect(run('git -C tree status --short')).toBe('A  draft\n');
});

const hasReftable =
  Number(/2\.(\d+)/.exec(execFileSync('git', ['version'], { encoding: 'utf8' }))?.[1]) >= 45;

test.skipIf(!hasReftable)(
  'a stash comes back with git’s newer format of refs, and nothing else differs',
  async () => {
    const { run, takePoint, restore } = await setUp();
    run(`rm -rf .git && git init -q --ref-format=reftable && git add a b && git ${COMMIT} New
    for text in one two; do echo $text > a && git stash -q -m $text; done`);
    const id = await takePoint();
    const stashes = run('git stash list');
    run('git stash drop -q');
    expect(await restore(id)).toEqual(['recreate .git']);
    expect(run('git stash list')).toBe(stashes);
  },
);

test('hundreds of branches that `git fetch --prune` has dropped come back at once', async () => {
  const { run, takePoint, restore } = await setUp();
  run(
    'for n in $(seq 200); do echo "create refs/remotes/hub/$n $(git commit-tree HEAD^{tree} -m $n)"; done > list',
  );
  run('git update-ref --stdin < list; rm list');
  const branches = () => run('git for-each-ref refs/remotes');
  const before = branches();
  const id = await takePoint();
  // "hub/7" can't come back under its name, since git can't have it beside the new "hub/7/new"
  run(
    'git for-each-ref --format="delete %(refname)" refs/remotes | git update-ref --stdin; git update-ref refs/remotes/hub/7/new HEAD',
  );
  vi.mocked(execFile).mockClear();
  await restore(id);
  expect(vi.mocked(execFile).mock.calls.length).toBeLessThan(150);
  expect(branches().split('\n')).toEqual(
    expect.arrayContaining(before.split('\n').filter((line) => !line.endsWith('hub/7'))),
  );
});

test('a shallow repository gets its boundary back, and the owner can still fetch the rest', async () => {
  const { run, takePoint, restore } = await setUp();
  run('git clone -q --depth 1 "file://$PWD" copy');
  const id = await takePoint();
  run('rm copy/.git/shallow');
  expect(await restore(id)).toEqual(['recreate copy/.git']);
  expect(run('git -C copy fsck; git -C copy log --format=%s')).toBe('Library\n');
  run('git -C copy fetch -q --unshallow');
  const whole = await takePoint();
  run('git -C copy fetch -q --depth 1');
  expect(await restore(whole)).toEqual(['recreate copy/.git']);
  expect(run('git -C copy log --format=%s')).toBe('Library\nBegin\n');
  expect(await restore(id)).toEqual([]);
}, 90_000);

test("the owner's newest stash stays, also when git no longer lists it", async () => {
  const { run, takePoint, restore } = await setUp();
  const id = await takePoint();
  run('echo mine > a; git stash -q; git reflog expire --expire=now --all');
  await restore(id);
  expect(run('git stash list').trim().split('\n')).toHaveLength(2);
  expect(run('git stash show -p')).toContain('+mine');
});

test('a website that is published from a second working tree comes back, though it looks like a tool’s folder', async () => {
  const { run, takePoint, restore } = await setUp();
  run(`echo {} > package.json; echo dist > .git/info/exclude; git config extensions.worktreeConfig true
    git worktree add -q -b side dist; echo ../../../dist/.git > .git/worktrees/dist/gitdir
    cd dist; git sparse-checkout set --no-cone a b; echo staged > a; git add a; echo draft > draft`);
  const id = await takePoint();
  const look = () =>
    run('cd dist; git status --short --branch; git log --format=%s; git sparse-checkout list; cat draft');
  const before = look();
  run('cd dist; git reset -q --hard HEAD~1; git checkout -q -b other; git sparse-checkout disable');
  expect(await restore(id)).toContain('replace .git/worktrees/dist/HEAD');
  expect(look()).toBe(before);
  run('rm -r .git/worktrees');
  await restore(id);
  run('rm -r dist; mkdir dist; echo built > dist/index.html');
  await restore(id);
  expect(look()).toBe(before);
});

test('what an agent has pulled from a colleague stays unless the owner wants it gone', async () => {
  const { folder, run, takePoint } = await setUp();
  run('git worktree add -q -b side tree');
  const id = await takePoint();
  run(`git clone -q . ../anna; cd ../anna; echo Anna > a; echo Anna > new; git add .; git ${COMMIT} Anna`);
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms: Date.now() });
  run(`git ${COMMIT} Own; git pull -q --no-rebase --no-edit ../anna main
    echo Maya > c; git add c; git ${COMMIT} Maya c; cd tree; echo Maya > a; git ${COMMIT} Maya a
    git pull -q --no-rebase ../../anna main || echo Maya > b`);
  await end();
  const plan = await points.preview(id);
  expect(plan.ok && plan.files.map(({ rel, yours }) => [rel, yours])).toEqual([
    ['a', 'maybe'],
    ['c', undefined],
    ['new', 'maybe'],
    [join('tree', 'a'), 'maybe'],
    [join('tree', 'b'), undefined],
    [join('tree', 'new'), 'maybe'],
  ]);
  expect(await undo(talk, join(folder, 'a'))).toEqual({ ok: false, reason: 'needed' });
});

test('what an agent threw away before it fetched a colleague’s version comes back beside the colleague’s work', async () => {
  const { folder, run, takePoint, agentRuns, restoreProposed } = await setUp();
  fillFolder(folder, { list: 'bread 5\nroll 1\nwine 9\nbeer 3\n', note: 'one\n', old: 'old\n', same: 'x\n' });
  run(`git add .; git ${COMMIT} Lists; git clone -q . ../anna; cd ../anna; sed -i s/5/6/ list; rm old
    echo Anna | tee note new same; git add .; git ${COMMIT} Anna`);
  fillFolder(folder, {
    list: 'bread 5\nroll 1\nwine 9\nbeer 3\ntea 2\n',
    note: 'Dana',
    old: 'Dana',
    new: 'Dana',
  });
  chmodSync(join(folder, 'list'), 0o444);
  const id = await takePoint();
  await agentRuns(id, 'git reset -q --hard; rm new; git pull -q ../anna main; echo Maya >> list');
  await restoreProposed(id);
  expect(readFolder(folder)).toMatchObject({
    list: 'bread 6\nroll 1\nwine 9\nbeer 3\ntea 2\n',
    note: 'Anna\n',
    'note (2)': 'Dana',
    new: 'Anna\n',
    'new (2)': 'Dana',
    old: 'Dana',
    same: 'Anna\n',
  });
  expect(statSync(join(folder, 'list')).mode & 0o777).toBe(0o444);
});

test.each([
  [
    'the agent’s branch',
    'git pull -q ../anna main; git checkout -q -b short; echo Maya > b; git FROM Maya b',
  ],
  [
    'a merged branch',
    'git pull -q --no-rebase --no-edit ../anna main; git checkout -q early; git merge -q main',
  ],
])(
  'a branch has the files of its newer commits when a restore comes back to it from %s',
  async (_, command) => {
    const { run, takePoint, agentRuns, restoreProposed } = await setUp();
    run(`git ${COMMIT} Own
      git clone -q . ../anna; cd ../anna; echo Anna > a; echo Anna > new; git add .; git ${COMMIT} Anna`);
    const id = await takePoint();
    await agentRuns(id, command.replace('FROM', COMMIT));
    await restoreProposed(id);
    expect(run('git branch --show-current; git status --short; cat a b new')).toBe(
      'main\nAnna\nstaged\nAnna\n',
    );
  },
);

test('what a colleague has committed stays also if an agent has cloned the repository anew', async () => {
  const { run, takePoint, agentRuns } = await setUp();
  run(`git clone -q . ../anna; cd ../anna; echo Anna > a; git ${COMMIT} Anna a`);
  const id = await takePoint();
  await agentRuns(
    id,
    'rm -rf .git; git clone -q -n ../anna new; mv new/.git .; rmdir new; git reset -q --hard',
  );
  run(`echo Mine > b; git ${COMMIT} Mine b`);
  const plan = await points.preview(id);
  expect(plan.ok && plan.files.find(({ rel }) => rel === 'a')).toMatchObject({ yours: 'maybe' });
});

test('the owner searches on by bisection as if an agent had not', async () => {
  const { run, takePoint, restore } = await setUp();
  run('git bisect start main HEAD~1');
  const look = () => run('git bisect log; git for-each-ref refs/bisect');
  const [id, before] = [await takePoint(), look()];
  run('git bisect skip || true');
  expect(await restore(id)).toContain('replace .git/HEAD');
  expect(look()).toBe(before);
});

test('the owner can finish a rebase that an agent has finished', async () => {
  const { run, takePoint, restore } = await setUp();
  run(`git ${COMMIT} Staged; git checkout -q feature; git rebase -q --exec false main || true`);
  const id = await takePoint();
  const finish = () => run('git rebase --continue 2>&1; git log --format=%s; git branch --show-current');
  const finished = finish();
  run(`git ${COMMIT} Later`);
  expect(await restore(id)).toContain('replace .git/HEAD');
  expect(finish()).toBe(finished);
  expect(run('git log --all --format=%s')).toContain('Later');
});

test('a repository to which several send their commits stays whole', async () => {
  const { run, takePoint, restore } = await setUp();
  run('git clone -q --bare . shop.git; git remote add shop shop.git');
  const id = await takePoint();
  run(`git ${COMMIT} New; git push -q shop main; git -C shop.git tag -d first`);
  expect(await restore(id)).toEqual(['recreate shop.git']);
  expect(
    run('git -C shop.git fsck --no-dangling; git -C shop.git log --format=%s -1 main; git -C shop.git tag'),
  ).toBe('New\nfirst\nrelease\n');
});

test('a repository that an agent made goes, and the owner is asked about others', async () => {
  const { folder, at } = await makePlace({ page: 'page' });
  const run = (command: string) => execFileSync('sh', ['-ec', command], { cwd: folder, env: gitEnvironment });
  const { id, at_ms } = (await points.before({ folder, reason: 'run_command' })) ?? expect.unreachable();
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms });
  run(
    `mkdir site; git init -q site; git -C site ${COMMIT} Begin; echo new > site/page; git -C site add page`,
  );
  await end();
  run('git init -q own');
  const preview = await points.preview(id);
  expect(preview).toMatchObject({
    files: [{ rel: 'own/.git', yours: 'maybe' }, { rel: 'site/.git' }, { rel: 'site/page' }],
  });
  expect(preview).not.toMatchObject({ files: [{}, { yours: 'maybe' }, {}] });
  expect(await points.restore(id)).toMatchObject({ ok: true, removed: 3 });
  expect([existsSync(at('own')), existsSync(at('site'))]).toEqual([false, false]);
});

test('a repository that a restore has brought back goes when that is undone, unless the owner has committed there', async () => {
  const { folder, run, takePoint } = await setUp();
  run('git clone -q . site');
  const id = await takePoint();
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms: Date.now() });
  run('mv site website');
  await end();
  const result = await points.restore(id);
  const undoPoint = 'undo_point' in result ? result.undo_point! : expect.unreachable();
  const planned = async () => {
    const plan = await points.preview(undoPoint);
    return plan.ok && plan.files.find(({ rel }) => rel === 'site/.git');
  };
  expect(await planned()).toMatchObject({ does: 'remove' });
  expect(await planned()).not.toHaveProperty('yours');
  run(`git -C site ${COMMIT} "By the owner"`);
  expect(await planned()).toMatchObject({ yours: 'maybe' });
});

test('a project that an agent has cloned or renamed stays as a whole once the owner has committed there', async () => {
  const { folder, run, takePoint } = await setUp();
  run('git init -q --bare -b main ../shop.git; mv ../shop.git shop.git; git push -q shop.git main');
  const id = await takePoint();
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms: Date.now() });
  run('git clone -q . site; git clone -q . other; mv shop.git website.git');
  await end();
  run(`cd site; echo 9.90 > a; git commit -q -m Price a; git push -q ../website.git HEAD:prices`);
  const plan = await points.preview(id);
  const removed = plan.ok ? plan.files.filter(({ does }) => does === 'remove') : [];
  const asked = removed.flatMap(({ rel, yours }) => (yours ? rel : []));
  expect(asked).toEqual(expect.arrayContaining(['site/.git', 'site/a', 'site/b', 'website.git']));
  expect(asked.filter((rel) => rel.startsWith('other'))).toEqual([]);
});

const ANEW = `rm -rf .git; git init -q; git add a; git ${COMMIT} New`;

test.each([
  [ANEW, 'a folder'],
  ['git init -q --separate-git-dir moved.git', 'a folder'],
  [ANEW, 'a link'],
])(
  'a repository is asked about once the owner has committed there after "%s" (it was %s)',
  async (command, was) => {
    const { folder, run, takePoint } = await setUp();
    if (was === 'a link') run('mv .git ../shop.git; ln -s ../shop.git .git');
    const before = run('git log --format=%s');
    const id = await takePoint();
    const who = { owner_id: talk.owner, conversation_id: talk.conversation };
    const end = await watchStep(folder, who, { id, at_ms: Date.now() });
    run(command);
    await end();
    const planned = async () => {
      const plan = await points.preview(id);
      return plan.ok && plan.files.find(({ rel }) => rel === '.git')?.yours;
    };
    expect(await planned()).toBeUndefined();
    run(`git ${COMMIT} "By the owner"`);
    expect(await planned()).toBe('yes');
    expect(await points.restore(id)).toMatchObject({ ok: true });
    expect(run('git log --format=%s')).toContain(before);
  },
);

test.each([
  'rm -r .hg/store',
  ': > .hg/store/log',
  'printf com > .hg/store/00changelog.i; printf com > .hg/store/log',
  'echo elsewhere > .hg/dirstate; mkdir .hg/merge; echo begun > .hg/merge/state; rm .hg/bookmarks',
])('a Mercurial repository is whole after "%s"', async (command) => {
  const { folder } = await makePlace({
    '.hg/store/00changelog.i': 'commits',
    '.hg/store/log': 'commits',
    '.hg/dirstate': 'here',
    '.hg/bookmarks': 'mine',
    '.hg/cache': 'old',
  });
  const id = (await points.before({ folder, reason: 'run_command' }))!.id;
  execFileSync('sh', ['-c', `${command}; echo new > .hg/cache`], { cwd: folder });
  expect(await points.restore(id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({
    '.hg/store/00changelog.i': 'commits',
    '.hg/store/log': 'commits',
    '.hg/dirstate': 'here',
    '.hg/bookmarks': 'mine',
    '.hg/cache': 'new\n',
  });
});

test('later commits to a Mercurial repository stay', async () => {
  const { folder } = await makePlace({ '.hg/store/00changelog.i': 'one', '.hg/dirstate': 'one' });
  const { id } = (await points.before({ folder, reason: 'run_command' }))!;
  fillFolder(folder, { '.hg/store/00changelog.i': 'one two', '.hg/dirstate': 'two' });
  expect(await points.restore(id)).toMatchObject({ ok: true });
  expect(readFolder(folder)).toEqual({ '.hg/store/00changelog.i': 'one two', '.hg/dirstate': 'one' });
});

test('a Mercurial or Subversion repository is asked about if the owner worked in it after the agent', async () => {
  /** Mercurial's list of tracked files: two commits, then a file's state, its mode, size and time, and its name. */
  const tracked = (state: string, time: string) => `${'c'.repeat(40)}${state}modesize${time}\0\0\0\x04page`;
  const { folder } = await makePlace({
    'looked-at/.hg/dirstate': tracked('n', '2026'),
    'marked/.hg/dirstate': tracked('n', '2026'),
    'site/.svn/wc.db': 'files',
  });
  const { id, at_ms } = (await points.before({ folder, reason: 'run_command' }))!;
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms });
  fillFolder(folder, {
    'looked-at/.hg/dirstate': tracked('r', '2026'),
    'marked/.hg/dirstate': tracked('r', '2026'),
    'site/.svn/wc.db': 'files of the agent',
  });
  await end();
  fillFolder(folder, {
    'looked-at/.hg/dirstate': tracked('r', '2027'), // as `hg status` does
    'marked/.hg/bookmarks': 'mine',
    'site/.svn/wc.db': 'files of the agent and of the owner',
  });
  const plan = await points.preview(id);
  expect(plan.ok && plan.files.map(({ rel, yours }) => [rel, yours])).toEqual([
    ['looked-at/.hg', undefined],
    ['marked/.hg', 'yes'],
    ['site/.svn', 'yes'],
  ]);
});

test('the answer to an undo names a Subversion repository whose next commit may still delete the file', async () => {
  const { folder, at } = await makePlace({ 'site/.svn/wc.db': 'files', 'site/license': 'free' });
  const { id, at_ms } = (await points.before({ folder, reason: 'run_command' }))!;
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms });
  rmSync(at('site/license'));
  fillFolder(folder, { 'site/.svn/wc.db': 'files to delete' });
  await end();
  const changed_together = { names: ['.svn'], count: 1 };
  expect(await undo(talk, at('site/license'), { force: true })).toMatchObject({ ok: true, changed_together });
});

test('what an agent has updated from a colleague stays if the owner has worked in that checkout since', async () => {
  const checkouts = ['site/.svn/wc.db', 'shop/.hg/bookmarks', 'plan/.fslckout', 'left/.svn/wc.db'];
  const saved = {
    'site/page': '',
    'shop/page': '',
    'plan/page': '',
    'left/page': '',
    'plan.fossil': '',
    note: '',
  };
  const contentOf = (text: string, places = checkouts) =>
    Object.fromEntries(places.map((rel) => [rel, text]));
  const reverted = { 'site/.svn/pristine/1': 'as committed', 'site/list': 'as committed, and my line' };
  const { folder } = await makePlace({
    ...saved,
    ...reverted,
    ...contentOf('plan.fossil'),
  });
  const { id, at_ms } = (await points.before({ folder, reason: 'run_command' }))!;
  const who = { owner_id: talk.owner, conversation_id: talk.conversation };
  const end = await watchStep(folder, who, { id, at_ms });
  fillFolder(folder, { ...contentOf('by Anna', Object.keys(saved)), ...contentOf('plan.fossil, updated') });
  fillFolder(folder, { 'site/list': 'as committed' }); // the agent has thrown the line away
  await end();
  fillFolder(folder, contentOf('plan.fossil, updated, committed', checkouts.slice(0, 3)));
  const plan = await points.preview(id);
  expect(plan.ok && plan.files.flatMap(({ rel, yours }) => (yours === 'maybe' ? rel : []))).toEqual([
    'plan.fossil',
    'plan/page',
    'shop/page',
    'site/page',
  ]);
});

test.each(['lfs', 'annex'])('films that "git %s" keeps come back unasked', async (name) => {
  const { run, takePoint } = await setUp();
  const film = `.git/${name}/objects/1/film`;
  run(`mkdir -p .git/${name}/objects/1; echo film > ${film}`);
  const id = await takePoint();
  run(`rm ${film}`);
  const preview = await points.preview(id);
  expect(preview.ok && preview.files).toEqual([{ rel: film, does: 'recreate', seen: '' }]);
});

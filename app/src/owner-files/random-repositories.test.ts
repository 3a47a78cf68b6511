/**
 * The owner and agents work in a git repository at random, then the owner restores the folder or undoes a change. Every
 * line and every commit names who wrote it, so the test knows what has to be there afterwards. `failuresOf` tells how
 * to try more cases.
 */
import { ownersPlaces } from '../../../tests/support/no-other-programs.ts';
import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { gitEnvironment } from '../../../tests/support/git-folder.ts';
import { openRestores } from '../../../tests/support/owners-restores.ts';
import { changedNames, openTexts, type Texts } from '../../../tests/support/owners-texts.ts';
import {
  failuresOf,
  passTime,
  wordsOf,
  type Event,
  type Pick,
  type Trial,
} from '../../../tests/support/random-cases.ts';
import { origin, talk } from '../../../tests/support/work-place.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { beforeStep } from './before-step.ts';
import { changes } from './conversation-changes.ts';
import { watchRefs } from './lost-refs.ts';
import { choose } from './work-places.ts';

/** What the owner and agents do. "$T" is a new text, "$F" a file and "$B" a branch. */
const ACTS = {
  edit: 'mkdir -p sub; echo "$T" >> $F',
  write: 'mkdir -p sub; echo "$T" > $F',
  delete: 'rm -f $F',
  stage: 'git add $F',
  commit: 'git add -A; git commit -q -m "$T"',
  'commit-all': 'git commit -q -a -m "$T"',
  amend: 'git commit -q -a --amend -m "$T"',
  switch: 'git checkout -q $B || git checkout -q -b $B',
  branch: 'git branch $B',
  merge: 'git merge -q --no-edit $B',
  'merge-or-not': 'git merge -q --no-edit $B || git merge --abort',
  rebase: 'git rebase -q $B || git rebase --abort',
  stash: 'git stash -q -u -m "$T"',
  pop: 'git stash pop -q',
  drop: 'git stash drop -q',
  tag: 'git tag v-$B',
  untag: 'git tag -d v-$B',
  unstage: 'git reset -q',
  back: 'git reset -q --hard HEAD~1',
  discard: 'git checkout -q -- .',
  clean: 'git clean -q -f -d',
  'delete-branch': 'git branch -q -D $B',
  gc: 'git gc -q --prune=now',
  tidy: 'git reflog expire --expire=now --all; git gc -q --prune=now',
  pack: 'git pack-refs --all',
  detach: 'git checkout -q --detach',
  move: 'mv $F moved',
  ignore: 'echo $F >> .gitignore',
  'clean-all': 'git clean -q -f -d -x',
  pick: 'git cherry-pick $B || git cherry-pick --abort',
  revert: 'git revert --no-edit HEAD || git revert --abort',
  'switch-force': 'git checkout -q -f $B',
  'older-file': 'git checkout -q HEAD~1 -- $F',
  rename: 'git branch -M $B renamed',
  'move-branch': 'git branch -q -f $B',
  squash: 'git reset -q --soft HEAD~1; git commit -q -m "$T"',
  'reset-mixed': 'git reset -q HEAD~1',
  configure: 'git config shop.note "$T"',
  hook: 'printf "#!/bin/sh\\n# $T\\n" > "$(git rev-parse --git-dir)/hooks/pre-push"',
  push: 'git push -q origin HEAD',
  'push-force': 'git push -q -f origin HEAD',
  pull: 'git pull -q --rebase || git rebase --abort',
  deepen: 'git fetch -q --unshallow',
  flatten: 'git fetch -q --depth 1',
  'delete-all': 'find . -mindepth 1 -delete',
  /** These two delete the folder in which the command began. */
  'remove-tree': 'cd "$(git rev-parse --git-common-dir)/.."; git worktree remove -f -f tree',
  'remove-submodule': 'cd ..; git submodule deinit -q -f parts',
  'update-submodule': 'cd ..; git submodule -q update -f --checkout',
  /** The owner restores a point and goes on working. */
  'go-back': ': $F',
  'begin-anew': 'rm -rf .git; git init -q -b main; git add -A; git commit -q -m "$T"',
};
type Act = keyof typeof ACTS;
/** Hardly anybody does this to their own work. */
const ONLY_AGENTS: Act[] = ['tidy', 'begin-anew', 'delete-all'];
/** What the owner does during an agent's command. Changes to files are left out: whose they are isn't tested here. */
const MEANWHILE: Act[] = [
  'commit',
  'commit-all',
  'amend',
  'stage',
  'tag',
  'untag',
  'branch',
  'delete-branch',
  'pack',
];

/** Each text is different: see `newText`. */
const MAKE = `
  mkdir sub; echo "$A" > a; echo "$B" > sub/c; git add .; git commit -q -m "$C"
  git checkout -q -b idea; echo "$D" > d; git add d; git commit -q -m "$E"; git tag v-idea; git checkout -q main
  echo "$F" >> sub/c; git commit -q -a -m "$G"; echo "$H" >> a; git stash -q; echo "$I" > b; echo "$J" >> a`;
const WITH_SHARED = `git init -q -b main copy; cd copy; ${MAKE}; git clone -q --bare . ../shop.git; git remote add origin ../shop.git
  git fetch -q; git branch -q -u origin/main`;
/** Where things are: the work folder, the folder in which commands run, and the folders in which git is asked. */
const PLACES = {
  top: { work: '.', at: '.', asked: ['.'], make: `git init -q -b main; ${MAKE}` },
  /** The work folder is a part of a repository. */
  inside: {
    work: 'shop',
    at: 'shop',
    asked: ['.'],
    make: `git init -q -b main; mkdir shop; echo "$K" > outside; cd shop; ${MAKE}; echo "$L" >> ../outside`,
  },
  below: {
    work: '.',
    at: 'site',
    asked: ['site'],
    make: `echo "$K" > notes; git init -q -b main site; cd site; ${MAKE}`,
  },
  /** The work folder is a second working tree. */
  tree: {
    work: 'tree',
    at: 'tree',
    asked: ['main', 'tree'],
    make: `git init -q -b main main; cd main; ${MAKE}; git worktree add -q -b side ../tree; echo "$K" >> ../tree/a`,
  },
  submodule: {
    work: '.',
    at: 'parts',
    asked: ['.', 'parts'],
    make: `git init -q -b main; git init -q -b main "$PWD library"; git -C "$PWD library" commit -q --allow-empty -m "$K"
      git -c protocol.file.allow=always submodule --quiet add "$PWD library" parts; git commit -q -m "$L"
      cd parts; ${MAKE}`,
  },
  /** Two working trees in the work folder. */
  'two trees': {
    work: '.',
    at: 'tree',
    asked: ['.', 'tree'],
    make: `git init -q -b main; ${MAKE}; git worktree add -q -b side tree; echo "$K" >> tree/a; echo tree >> .git/info/exclude`,
  },
  /** Commits are sent to a shared repository in the work folder. */
  shared: {
    work: '.',
    at: 'copy',
    asked: ['copy', 'shop.git'],
    make: WITH_SHARED,
  },
  /** The shared repository itself is the work folder. */
  bare: {
    work: 'shop.git',
    at: 'copy',
    asked: ['copy', 'shop.git'],
    make: WITH_SHARED,
  },
  shallow: {
    work: 'copy',
    at: 'copy',
    asked: ['copy'],
    make: `git init -q -b main main; cd main; ${MAKE}; git stash -q; git clone -q --depth 1 "file://$PWD" ../copy; cd ../copy
      echo "$K" >> a; git branch idea; echo "$L" > b`,
  },
};
type Place = keyof typeof PLACES;

/**
 * "script" is an agent that runs a script in the work folder: its words don't tell what it does, nor where. "meanwhile"
 * is the owner, while the agent's last command still runs.
 */
type Who = 'owner' | 'agent' | 'script' | 'meanwhile';
const isAgent = (who: Who) => who === 'agent' || who === 'script';
/** `file` is a branch for acts that have one. */
type Happens = Event<Who, Act>;

const FILES = ['a', 'b', 'sub/c'];
const BRANCHES = ['main', 'idea', 'fix'];
const EDITS: Act[] = ['edit', 'edit', 'write', 'commit', 'commit'];

function make(pick: Pick) {
  const events = Array.from({ length: pick([3, 4, 5, 6, 7, 8]) }, (): Happens => {
    const who = pick(['owner', 'owner', 'owner', 'agent', 'agent', 'script', 'meanwhile'] as const);
    const how = pick(['run', '', ''] as const);
    const acts = (Object.keys(ACTS) as Act[]).filter((act) =>
      isAgent(who) ? act !== 'go-back' : !ONLY_AGENTS.includes(act),
    );
    const act = who === 'meanwhile' ? pick(MEANWHILE) : pick([pick(EDITS), pick(acts)]);
    const names = { $F: pick(FILES), $B: pick(BRANCHES) };
    const [sign] = /\$[FB]/.exec(ACTS[act]) ?? [];
    return { how, who, act, file: sign ? names[sign as '$F' | '$B'] : '', to: '' };
  });
  return { events, place: pick(Object.keys(PLACES)) };
}

/** Sequences that once showed a fault, each after its place. */
const KNOWN = `
  top: agent commit, owner delete-branch idea, owner drop: restore 0
  two trees: agent switch idea, owner delete-branch side: restore 0
  submodule: agent begin-anew, agent rename main: restore 1
  below: agent hook: restore 0
  shared: script edit b, owner commit, script reset-mixed: restore 1
  top: agent back: restore and back 0
  top: agent stage b, meanwhile commit, agent back: restore 0
  submodule: agent edit a, owner commit, run agent edit a: restore 0
  submodule: script remove-submodule: restore and back 0
  submodule: script remove-submodule, owner go-back a, owner commit: restore 0
  two trees: agent delete-all: restore and back 0
  below: script begin-anew, owner amend, script squash: restore 0
  submodule: agent begin-anew, owner amend: restore 0
  tree: agent remove-tree: restore 1
  shared: script merge-or-not idea: restore 1`;

const run = promisify(execFile);
const ENVIRONMENT = {
  ...gitEnvironment,
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_MERGE_AUTOEDIT: 'no',
  GIT_EDITOR: 'true',
};

/**
 * Prints the folder with the commits, the branches and the like, then what is checked out and staged, then all objects
 * to which these lead. A submodule's commits are also there without its folder.
 */
const LOOK = `
  git rev-parse --path-format=absolute --git-common-dir --git-dir
  git for-each-ref --format='%(refname) %(objectname)'; git stash list --format='stash %H'
  echo ----; git symbolic-ref -q HEAD || git rev-parse HEAD; git ls-files --stage; git rev-parse -q --verify MERGE_HEAD
  echo ----; {
    git rev-list --objects --all HEAD $(git stash list --format=%H)
    git ls-files --stage | cut -c 8-47
  } | cut -c 1-40 | sort -u | git cat-file --batch
  for module in "$(git rev-parse --git-common-dir)"/modules/*; do
    export GIT_DIR="$module"; git rev-list --objects --all 2>/dev/null | cut -c 1-40 | git cat-file --batch 2>/dev/null
  done; true`;

interface Look {
  /** The folders in which git finds a repository, among those that `PLACES` lists as `asked`. */
  repositories: Set<string>;
  /** The texts of files. Of a repository's own files, only settings and hooks are included. */
  files: Texts;
  /** The commits of branches, tags and stashes, by the repository's folder and their names. */
  refs: Texts;
  /** What is checked out and staged, by the path of the repository's `HEAD`. */
  checkouts: Texts;
  /** The texts that are in files, commits, stashes or staged. */
  texts: Set<string>;
}

const TEXT = /<[OA]\d+>/g;
const textsIn = (text: string): string[] => text.match(TEXT) ?? [];

function filesIn(folder: string, prefix = ''): Texts {
  const files: Texts = {};
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const [path, name] = [join(folder, entry.name), prefix + entry.name];
    if (entry.name.endsWith('.git')) continue;
    if (entry.isDirectory()) Object.assign(files, filesIn(path, `${name}/`));
    else files[name] = readFileSync(path, 'utf8');
  }
  return files;
}

async function lookAt(folder: string, places: string[]): Promise<Look> {
  const look: Look = {
    repositories: new Set(),
    files: filesIn(folder),
    refs: {},
    checkouts: {},
    texts: new Set(),
  };
  for (const place of places.filter((each) => existsSync(join(folder, each)))) {
    const options = { cwd: join(folder, place), env: ENVIRONMENT, maxBuffer: 1e8 };
    const { stdout } = await run('sh', ['-c', LOOK], { ...options, encoding: 'latin1' });
    const [refs = '', checkout = ''] = stdout.split('----\n', 2);
    const [commits = '', own = '', ...lines] = refs.split('\n').filter(Boolean);
    if (!own) continue; // an agent has deleted the repository
    look.repositories.add(place);
    const repository = relative(folder, commits);
    for (const line of lines) {
      const [name = '', commit = ''] = line.split(' ');
      if (name !== 'refs/stash') look.refs[`${repository} ${name === 'stash' ? line : name}`] = commit;
    }
    look.checkouts[join(relative(folder, own), 'HEAD')] = checkout;
    for (const name of ['config', 'hooks/pre-push'].map((each) => join(repository, each)))
      if (existsSync(join(folder, name))) look.files[name] = readFileSync(join(folder, name), 'utf8');
    for (const text of textsIn(stdout)) look.texts.add(text);
  }
  for (const text of textsIn(Object.values(look.files).join())) look.texts.add(text);
  return look;
}

const summary = ({ files, refs, checkouts }: Look) =>
  [
    ...Object.values(checkouts).map(
      (text) => `on ${text.split('\n')[0]!.replace('refs/heads/', '').slice(0, 8)}`,
    ),
    ...Object.entries(refs).map(
      ([name, commit]) => `${name.replace(/.* (refs\/(heads\/)?)?/, '').slice(0, 13)}=${commit.slice(0, 5)}`,
    ),
    ...Object.entries(files).map(
      ([name, text]) => `${name}:${textsIn(text).join('').replace(/[<>]+/g, ' ').trim()}`,
    ),
  ].join(' ');

/** Plays a case and notes the faults that it shows. */
async function tryOut(trial: Trial<Happens>) {
  const { place, events, number, folder: top, story, faults } = trial;
  const whose = { ...talk, conversation: `talk ${number}` };
  const { make, asked: places, ...where } = PLACES[place as Place];
  const [folder, at] = [join(top, where.work), join(top, where.at)];
  let countTexts = 0;
  // each text has another length, since most edits change a file's size
  const newText = (who: string) => `<${who}${++countTexts}>${'-'.repeat(countTexts)}`;
  const play = async (script: string, cwd: string, variables: Texts) => {
    await run('sh', ['-c', script], { cwd, env: { ...ENVIRONMENT, ...variables } }).catch(() => {});
  };
  await play(make, top, Object.fromEntries([...'ABCDEFGHIJKL'].map((name) => [name, newText('O')])));
  await choose(whose, folder);

  let now = await lookAt(top, places);
  const tell = async (what: string) => {
    now = await lookAt(top, places);
    story.push(`${what}: ${summary(now)}`);
  };
  story.push(`begin: ${summary(now)}`);
  /** The owner's texts that the owner hasn't deleted. */
  const mine = new Set(now.texts);
  /** `lastChangedBy` maps the names of files, refs and checkouts to who has last changed them. */
  const { lastChangedBy, leftByAgents, judge } = openTexts(trial);
  const isOwners = (name: string) => [undefined, 'owner'].includes(lastChangedBy.get(name));
  /** All texts that each file has had. */
  const hadTexts = new Map<string, Set<string>>();
  const noteTexts = ({ files }: Look) => {
    for (const [name, text] of Object.entries(files))
      hadTexts.set(name, new Set([...(hadTexts.get(name) ?? []), ...textsIn(text)]));
  };
  noteTexts(now);

  async function noteWork(who: 'owner' | 'agent' | 'meanwhile' | 'app', what: string, before = now) {
    await tell(what);
    for (const part of ['files', 'refs', 'checkouts'] as const)
      for (const name of changedNames(before[part], now[part])) {
        lastChangedBy.set(name, who);
        if (who === 'agent') leftByAgents.add(name + now[part][name]);
        // by changing the file, the owner has accepted that its earlier texts are gone, even if an agent removed them
        if (who === 'owner' && now.files[name] !== undefined)
          for (const text of hadTexts.get(name) ?? []) if (!now.texts.has(text)) mine.delete(text);
      }
    noteTexts(now);
    if (who === 'agent' || who === 'app') return;
    for (const text of before.texts) if (!now.texts.has(text)) mine.delete(text);
    for (const text of now.texts) if (text.startsWith('<O') && !before.texts.has(text)) mine.add(text);
  }

  // if a repository was begun anew or deleted, the app asks the owner about the whole folder, not about single files
  const asksAboutFolders = events.some(({ act }) => ['begin-anew', 'delete-all'].includes(act));
  const owner = openRestores<Look>(trial, { tell, asksAboutFolders });
  const { saved, isAsked } = owner;
  /** The restore points since which only agents have worked. */
  const beforeAgents = new Set<string>();
  let countRuns = 0;
  let endStep = async () => {};
  for (const event of events) {
    const { how, who, act, file } = event;
    const command = ACTS[act].replace(/\$[FB]/g, file);
    const cwd = place === 'bare' && isAgent(who) ? folder : at;
    if (who !== 'meanwhile') await endStep();
    if (!existsSync(cwd) || (place === 'bare' && act === 'begin-anew')) continue;
    if (isAgent(who)) {
      if (how === 'run') countRuns++;
      ownersPlaces.delete(folder);
      const run = { ...origin, conversation_id: whose.conversation, run_id: `${number} ${countRuns}` };
      const step = who === 'script' ? { command: 'sh work.sh', cwd: folder } : { command, cwd };
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder], ...step };
      const stop = await beforeStep(step.cwd, run, request);
      const findLost = await watchRefs(step.cwd, run, request);
      const ids = await owner.noteNew(now);
      for (const id of ids) beforeAgents.add(id);
      const taken = (await owner.points()).filter(({ id }) => ids.includes(id));
      const isIn = (repository: string) =>
        taken.some((point) => !point.only && pathBelow(point.folder, repository));
      if (taken.some((point) => point.only && isIn(join(point.folder, point.only))))
        faults.push('a repository was saved twice');
      endStep = async () => {
        endStep = async () => {};
        await findLost?.();
        await stop?.();
      };
    } else {
      ownersPlaces.add(folder);
      beforeAgents.clear();
    }
    if (act === 'go-back' && who === 'owner') {
      const before = now;
      const point = await owner.pointAt(FILES.indexOf(file));
      const { undo_point: undoPoint } = (point && (await owner.restoreTo(point.id))) ?? {};
      if (undoPoint) saved.set(undoPoint, before);
      await noteWork('app', 'the owner goes on', before);
      continue;
    }
    await play(command, cwd, { T: newText(isAgent(who) ? 'A' : 'O') });
    await noteWork(who === 'script' ? 'agent' : who, `${wordsOf(event)} (${command})`);
    await passTime();
  }
  await endStep();

  const before = now;
  const isThere = (command: string) =>
    run('sh', ['-c', command], { cwd: at, env: ENVIRONMENT }).then(
      () => true,
      () => false,
    );
  /** Whether a ref still leads to its commit from before the restore, or the owner was asked about its repository. */
  const isKept = async (name: string) =>
    now.refs[name] === before.refs[name] ||
    (asksAboutFolders && isAsked(name.split(' ')[0]!)) ||
    (name in now.refs &&
      (await isThere(`git merge-base --is-ancestor ${before.refs[name]} ${now.refs[name]}`)));
  async function checkWhole() {
    for (const each of places.filter((one) => existsSync(join(top, one)))) {
      const script =
        'git fsck --full --no-dangling 2>&1; git status 2>&1 >/dev/null; git log --all --oneline 2>&1 >/dev/null';
      const { stdout } = await run('sh', ['-c', script], { cwd: join(top, each), env: ENVIRONMENT }).catch(
        (failure: { stdout: string }) => failure,
      );
      const found = stdout
        .split('\n')
        .filter((line) => line && !/^notice: |^(Checking|dangling)|must be run in a work tree/.test(line))
        // "not a git repository" is no fault where an agent had deleted the repository before the restore: if the owner
        // then brings back only a single file, the `.git` file that leads to the repository stays missing
        .filter((line) => before.repositories.has(each) || !line.includes('not a git repository'));
      if (found.length) faults.push('the repository is damaged');
      story.push(...found);
    }
  }

  const points = await owner.points();
  const ended = await owner.finish({ whose, read: () => now.files, check: checkWhole });
  if (!ended) return;
  if (ended.isBack) {
    for (const name in before.refs)
      if (now.refs[name] !== before.refs[name] && !isAsked(name.split(' ')[0]!))
        faults.push('the undone restore changed a branch');
    for (const name in before.checkouts)
      if (now.checkouts[name] !== before.checkouts[name] && !isAsked(name))
        faults.push('the undone restore changed the checkout');
    return;
  }

  const after = now;
  const { undone, point, undoPoint } = ended;
  const scope = point ? relative(top, join(point.folder, point.only ?? '')) : '';
  const isInScope = (name: string) => name.startsWith(scope);
  const present = point && saved.get(point.id);
  const others = Object.entries(before.files).filter(([name]) => !isInScope(name));
  const inPoint = Object.entries(present?.files ?? {}).filter(([name]) => isInScope(name));
  const wanted = Object.fromEntries([...others, ...inPoint]);
  judge({ before: before.files, after: after.files, undone, saved: wanted, isAsked });
  if (present && beforeAgents.has(point.id)) {
    const { files, refs, checkouts } = present;
    const others = changedNames(files, after.files).filter(isInScope);
    // the app asks about files that came with another branch's commits, and the owner wants these back too
    if (others.length && others.every(isAsked)) await owner.restoreTo(point.id, { all: true });
    if (changedNames(files, now.files).some(isInScope)) faults.push("a file isn't as saved");
    for (const name of [...present.repositories].filter(isInScope))
      if (!after.repositories.has(name)) faults.push('a repository has not come back');
    for (const name of Object.keys(refs).filter(isInScope))
      if (!(name in after.refs)) faults.push('a branch has not come back');
    for (const name of Object.keys(checkouts).filter(isInScope))
      if (checkouts[name]!.split('\n')[0] !== after.checkouts[name]?.split('\n')[0])
        faults.push('another branch is checked out than when it was saved');
  }
  for (const name in before.refs)
    if (isOwners(name) && !(await isKept(name))) faults.push("the owner's branch was changed");
  for (const name in after.refs)
    if (!(name in before.refs) && lastChangedBy.get(name) === 'owner')
      faults.push('a branch that the owner had deleted came back');
  for (const name of changedNames(before.checkouts, after.checkouts))
    if (name in before.checkouts && lastChangedBy.get(name) === 'owner' && !isAsked(name))
      faults.push("the owner's checkout was changed");
  await changes(whose).catch(({ message }: Error) => faults.push(`"Changes" can't be listed: ${message}`));

  const missing = new Set([...mine].filter((text) => !after.texts.has(text)));
  function isFound() {
    for (const text of now.texts) missing.delete(text);
    return !missing.size;
  }
  // the texts of a repository lie in many files, which only come back together
  const ids = [undoPoint, ...(point ? [point] : points).map(({ id }) => id)].filter((id) => id !== undefined);
  const restores = ids.map((id) => () => owner.restoreTo(id, { all: true }));
  if (missing.size) await owner.canBeFound({ talks: [whose], isFound, restores });
  for (const text of missing) {
    faults.push("the owner's text is lost");
    story.push(`lost: ${text}`);
  }
}

test('a restore or an undo after random work in a repository loses nothing', { timeout: 1e7 }, async () => {
  const ends = ['restore', 'restore', 'restore and back', 'undo'] as const;
  expect(await failuresOf({ known: KNOWN, make, ends, tryOut, atOnce: 8, few: 1 })).toBe('');
});

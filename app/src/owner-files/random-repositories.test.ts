/**
 * The owner and agents work in a git repository at random, then the owner restores the folder or undoes a change. Every
 * line and every commit names who wrote it, so the test knows what has to be there afterwards. `failuresOf` tells how to
 * try more cases.
 */
import '../../../tests/support/no-other-programs.ts';
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { failuresOf, type Pick } from '../../../tests/support/random-cases.ts';
import { origin, talk } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { changes, undo } from './conversation-changes.ts';
import { watchRefs } from './lost-refs.ts';
import { list, preview, restore } from './restore-points.ts';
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
/** What the owner does while an agent's command runs. It changes no files, which would need the mocked modules above. */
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
    make: `git init -q -b main copy; cd copy; ${MAKE}; git clone -q --bare . ../shop.git; git remote add origin ../shop.git
      git fetch -q; git branch -q -u origin/main`,
  },
  /** The shared repository itself is the work folder. */
  bare: {
    work: 'shop.git',
    at: 'copy',
    asked: ['copy', 'shop.git'],
    make: `git init -q -b main copy; cd copy; ${MAKE}; git clone -q --bare . ../shop.git; git remote add origin ../shop.git
      git fetch -q; git branch -q -u origin/main`,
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

interface Event {
  /**
   * "script" is an agent that runs a script in the work folder: its words don't tell what it does, nor where. "meanwhile"
   * is the owner, while the agent's last command still runs.
   */
  who: 'owner' | 'agent' | 'script' | 'meanwhile';
  act: Act;
  file: string;
  branch: string;
  isNewRun: boolean;
}
type Who = Event['who'] | 'restore';
const isAgent = (who: Who | undefined) => who === 'agent' || who === 'script';
interface Case {
  place: Place;
  events: Event[];
  end: 'restore' | 'restore and back' | 'undo';
  /** The index of the restore point to restore, or of the change to undo. */
  which: number;
}

const FILES = ['a', 'b', 'sub/c'];
const BRANCHES = ['main', 'idea', 'fix'];
const EDITS: Act[] = ['edit', 'edit', 'write', 'commit', 'commit'];

function makeCase(pick: Pick): Case {
  const events = Array.from({ length: pick([3, 4, 5, 6, 7, 8]) }, (): Event => {
    const [who, isNewRun] = [
      pick(['owner', 'owner', 'owner', 'agent', 'agent', 'script', 'meanwhile'] as const),
      pick([true, false, false]),
    ];
    const acts = (Object.keys(ACTS) as Act[]).filter((act) =>
      isAgent(who) ? act !== 'go-back' : !ONLY_AGENTS.includes(act),
    );
    const act = who === 'meanwhile' ? pick(MEANWHILE) : pick([pick(EDITS), pick(acts)]);
    return { who, act, file: pick(FILES), branch: pick(BRANCHES), isNewRun };
  });
  const place = pick(Object.keys(PLACES) as Place[]);
  return {
    place,
    events,
    end: pick(['restore', 'restore', 'restore and back', 'undo']),
    which: pick([0, 1, 2, 3]),
  };
}

/** Sequences that once showed a fault. "run" begins a new run; the number is `which` of the `Case`. */
const KNOWN = `
  top: agent commit, owner delete-branch idea, owner drop: restore 0
  two trees: agent switch idea, owner delete-branch side: restore 0
  submodule: agent begin-anew, agent rename main: restore 1
  below: agent hook: restore 0
  shared: script edit b, owner commit, script reset-mixed: restore 1`;

/** A case as a line of `KNOWN`. */
function lineOf({ place, events, end, which }: Case): string {
  const work = events.map(({ who, act, file, branch, isNewRun }) =>
    [isNewRun && 'run', who, act, ACTS[act].includes('$F') && file, ACTS[act].includes('$B') && branch]
      .filter(Boolean)
      .join(' '),
  );
  return `${place}: ${work.join(', ')}: ${end} ${which}`;
}

function knownCases(): Case[] {
  return KNOWN.split('\n')
    .filter((line) => line.trim())
    .map((line) => {
      const [place, work = '', finish = ''] = line.trim().split(': ');
      const events = work.split(', ').map((text) => {
        const [who, act, name = ''] = text.replace('run ', '').split(' ');
        return { who, act, file: name, branch: name, isNewRun: text.startsWith('run ') } as Event;
      });
      const [, end, which] = /^(.+) (\d)$/.exec(finish) ?? [];
      return { place, events, end, which: Number(which) } as Case;
    });
}

const run = promisify(execFile);
const ENVIRONMENT = {
  PATH: process.env['PATH'],
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_MERGE_AUTOEDIT: 'no',
  GIT_EDITOR: 'true',
  ...Object.fromEntries(
    ['AUTHOR', 'COMMITTER'].flatMap((who) => [
      [`GIT_${who}_NAME`, 'Dana'],
      [`GIT_${who}_EMAIL`, 'dana@bakery.example'],
    ]),
  ),
};

/**
 * Prints the folder with the commits, the branches and the like, then what is checked out and staged, then all objects to
 * which these lead.
 */
const LOOK = `
  git rev-parse --path-format=absolute --git-common-dir --git-dir
  git for-each-ref --format='%(refname) %(objectname)'; git stash list --format='stash %H'
  echo ----; git symbolic-ref -q HEAD || git rev-parse HEAD; git ls-files --stage; git rev-parse -q --verify MERGE_HEAD
  echo ----; {
    git rev-list --objects --all HEAD $(git stash list --format=%H)
    git ls-files --stage | cut -c 8-47
  } | cut -c 1-40 | sort -u | git cat-file --batch; true`;

type Texts = Record<string, string>;
interface Look {
  /** Also settings and hooks, but no other files of repositories. */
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
  const look: Look = { files: filesIn(folder), refs: {}, checkouts: {}, texts: new Set() };
  for (const place of places.filter((each) => existsSync(join(folder, each)))) {
    const options = { cwd: join(folder, place), env: ENVIRONMENT, maxBuffer: 1e8 };
    const { stdout } = await run('sh', ['-c', LOOK], { ...options, encoding: 'latin1' });
    const [refs = '', checkout = ''] = stdout.split('----\n', 2);
    const [commits = '', own = '', ...lines] = refs.split('\n').filter(Boolean);
    if (!own) continue; // an agent has deleted the repository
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

/** Whether a path is among the others or lies below one of them. */
const isAmong = (paths: Set<string>, path: string): boolean =>
  paths.has(path) || (path.includes('/') && isAmong(paths, dirname(path)));
const namesIn = (...all: Texts[]) => new Set(all.flatMap((each) => Object.keys(each)));

let countTried = 0;

/** Plays a case. Returns what happened, and the faults that were found. */
async function tryOut({ place, events, end, which }: Case, home: string) {
  const whose = { ...talk, conversation: `talk ${++countTried}` };
  const story: string[] = [];
  const faults: string[] = [];
  let countTexts = 0;
  const top = join(home, `work ${countTried}`);
  mkdirSync(top);
  const { make, asked: places, ...where } = PLACES[place];
  const [folder, at] = [join(top, where.work), join(top, where.at)];
  // each text has another length, since most edits change a file's size
  const newText = (who: string) => `<${who}${++countTexts}>${'-'.repeat(countTexts)}`;
  const play = async (script: string, cwd: string, variables: Texts) => {
    await run('sh', ['-c', script], { cwd, env: { ...ENVIRONMENT, ...variables } }).catch(() => {});
  };
  await play(make, top, Object.fromEntries([...'ABCDEFGHIJKL'].map((name) => [name, newText('O')])));
  await choose(whose, folder);

  let now = await lookAt(top, places);
  /** The owner's texts that the owner hasn't deleted. */
  const mine = new Set(now.texts);
  const ofMeanwhile = new Set<string>();
  /** By the name of a file, a branch or the like, or a checkout. */
  const lastChangedBy = new Map<string, Who>();
  const isOwners = (name: string) => [undefined, 'owner'].includes(lastChangedBy.get(name));
  const leftByAgents = new Set<string>();
  /** All texts that each file has had. */
  const hadTexts = new Map<string, Set<string>>();
  const noteTexts = ({ files }: Look) => {
    for (const [name, text] of Object.entries(files))
      hadTexts.set(name, new Set([...(hadTexts.get(name) ?? []), ...textsIn(text)]));
  };
  noteTexts(now);
  story.push(`begin: ${summary(now)}`);

  async function noteWork(who: Who, what: string) {
    const before = now;
    now = await lookAt(top, places);
    for (const part of ['files', 'refs', 'checkouts'] as const)
      for (const name of namesIn(before[part], now[part])) {
        if (before[part][name] === now[part][name]) continue;
        lastChangedBy.set(name, who);
        if (isAgent(who)) leftByAgents.add(name + now[part][name]);
        // the owner has gone on with what an agent had made of the file
        if (who === 'owner' && now.files[name] !== undefined)
          for (const text of hadTexts.get(name) ?? []) if (!now.texts.has(text)) mine.delete(text);
      }
    noteTexts(now);
    if (!isAgent(who) && who !== 'restore') {
      for (const text of before.texts) if (!now.texts.has(text)) mine.delete(text);
      for (const text of now.texts)
        if (text.startsWith('<O') && !before.texts.has(text))
          (who === 'owner' ? mine : ofMeanwhile).add(text);
    }
    story.push(`${what}: ${summary(now)}`);
  }

  const pointsOf = async () =>
    (await list()).filter((point) => point.folder === top || point.folder.startsWith(`${top}/`));
  /** The files, checkouts and repositories about which the owner was asked. */
  const askedAbout = new Set<string>();
  const isBegunAnew = events.some(({ act }) => act === 'begin-anew');
  const asked = { has: (name: string) => (isBegunAnew ? isAmong(askedAbout, name) : askedAbout.has(name)) };
  /** Restores the files about which the owner isn't asked, and all others too if they are `ticked`. */
  async function restoreTo(id: string, ticked = false) {
    const plan = await preview(id);
    const files = plan.ok ? plan.files : [];
    for (const { rel, yours } of plan.ok ? files : [])
      if (yours) askedAbout.add(relative(top, join((plan as { folder: string }).folder, rel)));
    story.push(
      `plan: ${files.map(({ rel, does, yours = '' }) => `${does} ${rel} ${yours}`.trim()).join(', ')}`,
    );
    const confirmed = files.map((file) => (file.yours && !ticked ? { ...file, keep: true as const } : file));
    const result = await restore(id, confirmed);
    const after = await lookAt(top, places);
    story.push(`restored: ${summary(after)}`);
    if ('failed' in result && result.failed.length) story.push(`failed: ${result.failed.join(', ')}`);
    const undoPoint = 'undo_point' in result && result.ok ? result.undo_point : undefined;
    if (undoPoint) saved.set(undoPoint, now);
    return { after, undoPoint };
  }
  /** Everything as each restore point has it. */
  const saved = new Map<string, Look>();
  /** The restore points since which only agents have worked. */
  const beforeAgents = new Set<string>();
  let countRuns = 0;
  let endStep = async () => {};
  for (const event of events) {
    const { who, act, file, branch, isNewRun } = event;
    const command = ACTS[act].replaceAll('$F', file).replaceAll('$B', branch);
    const cwd = place === 'bare' && isAgent(who) ? folder : at;
    if (who !== 'meanwhile') await endStep();
    if (!existsSync(cwd) || (place === 'bare' && act === 'begin-anew')) continue;
    if (isAgent(who)) {
      if (isNewRun) countRuns++;
      const run = { ...origin, conversation_id: whose.conversation, run_id: `${countTried} ${countRuns}` };
      const asked = who === 'script' ? { command: 'sh work.sh', cwd: folder } : { command, cwd };
      const request = { kind: 'run_command', agent_id: 'maya', place: [folder], ...asked };
      const stop = await beforeStep(asked.cwd, run, request);
      const findLost = await watchRefs(asked.cwd, run, request);
      for (const { id } of await pointsOf()) {
        if (saved.has(id)) continue;
        saved.set(id, now);
        beforeAgents.add(id);
      }
      endStep = async () => {
        endStep = async () => {};
        await findLost?.();
        await stop?.();
      };
    }
    if (!isAgent(who)) beforeAgents.clear();
    if (act === 'go-back' && who === 'owner') {
      const all = await pointsOf();
      const chosen = all[FILES.indexOf(file) % all.length];
      if (chosen) await restoreTo(chosen.id);
      await noteWork('restore', 'the owner goes on');
      continue;
    }
    await play(command, cwd, { T: newText(isAgent(who) ? 'A' : 'O') });
    await noteWork(who, `${isNewRun && isAgent(who) ? 'run ' : ''}${who} ${command}`);
    await sleep(25); // the times of files are only exact to some milliseconds
  }
  await endStep();

  const before = now;
  for (const text of ofMeanwhile) if (now.texts.has(text)) mine.add(text);
  const isThere = (command: string) =>
    run('sh', ['-c', command], { cwd: at, env: ENVIRONMENT }).then(
      () => true,
      () => false,
    );
  /** Whether a branch still has a commit that it had. */
  const isKept = async (name: string) =>
    now.refs[name] === before.refs[name] ||
    (isBegunAnew && asked.has(name.split(' ')[0]!)) ||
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
        // a single file comes back without the working tree's `.git` file
        .filter((line) => end !== 'undo' || !line.includes('not a git repository'));
      if (found.length) faults.push('the repository is damaged');
      story.push(...found);
    }
  }
  /** The texts to which neither "Changes" nor these restore points lead. */
  async function lostAmong(texts: string[], ids: string[]) {
    const lost = new Set(texts);
    const look = async () => {
      for (const text of (await lookAt(top, places)).texts) lost.delete(text);
    };
    for (const { id } of lost.size ? (await changes(whose)).files : []) {
      if (lost.size) await undo(whose, id, { force: true });
      await look();
    }
    for (const id of ids) {
      if (lost.size) await restoreTo(id, true);
      if (lost.size) await look();
    }
    return [...lost];
  }

  const points = await pointsOf();
  const rows = (await changes(whose)).files;
  const [point, row] = [points[which % points.length], rows[which % rows.length]];
  let undone = '';
  let undoPoint: string | undefined;
  if (end === 'undo') {
    if (!row || !(await undo(whose, row.id)).ok) return { story, faults };
    undone = relative(top, join(folder, row.name));
    now = await lookAt(top, places);
    story.push(`undone ${undone}: ${summary(now)}`);
  } else {
    if (!point) return { story, faults };
    askedAbout.clear();
    ({ undoPoint, after: now } = await restoreTo(point.id));
    if (!undoPoint) faults.push('the restore failed');
    else if (end === 'restore and back') {
      await checkWhole();
      askedAbout.clear();
      now = (await restoreTo(undoPoint)).after;
      for (const name of namesIn(before.files, now.files))
        if (now.files[name] !== before.files[name] && !asked.has(name))
          faults.push('the undone restore changed a file');
      const areMoved = Object.keys(before.refs).some((name) => now.refs[name] !== before.refs[name]);
      for (const name in before.refs)
        if (!(await isKept(name))) faults.push('the undone restore changed a branch');
      for (const name in before.checkouts)
        if (now.checkouts[name] !== before.checkouts[name] && !asked.has(name) && !areMoved)
          faults.push('the undone restore changed the checkout');
      await checkWhole();
      return { story, faults };
    }
  }

  const after = now;
  await checkWhole();
  const scope = point && !undone ? relative(top, join(point.folder, point.only ?? '')) : '';
  for (const [name, text] of Object.entries(before.files)) {
    const isLeft = leftByAgents.has(name + text);
    if (
      after.files[name] !== text &&
      (undone
        ? !isAmong(new Set([undone]), name)
        : isOwners(name) && !isLeft && text.includes('O') && !asked.has(name))
    )
      faults.push("the owner's file was changed");
    const was = undone ? text : saved.get(point!.id)?.files[name];
    const isAgents = isAgent(lastChangedBy.get(name)) && name.startsWith(scope);
    if (after.files[name] === text && was !== text && isAgents && !asked.has(name))
      faults.push("the agent's work stayed");
  }
  if (!undone && beforeAgents.has(point!.id)) {
    const { files, refs, checkouts } = saved.get(point!.id)!;
    for (const name of namesIn(files, after.files))
      if (name.startsWith(scope) && files[name] !== after.files[name]) faults.push("a file isn't as saved");
    for (const name in refs)
      if (name.startsWith(scope) && !(name in after.refs)) faults.push('a branch has not come back');
    for (const name in checkouts)
      if (name.startsWith(scope) && checkouts[name]!.split('\n')[0] !== after.checkouts[name]?.split('\n')[0])
        faults.push('another branch is checked out than when it was saved');
  }
  for (const name in before.refs)
    if (isOwners(name) && !(await isKept(name))) faults.push("the owner's branch was changed");
  for (const name in after.refs)
    if (!(name in before.refs) && lastChangedBy.get(name) === 'owner')
      faults.push('a branch that the owner had deleted came back');
  for (const name in before.checkouts)
    if (
      lastChangedBy.get(name) === 'owner' &&
      after.checkouts[name] !== before.checkouts[name] &&
      !asked.has(name)
    )
      faults.push("the owner's checkout was changed");
  await changes(whose).catch(({ message }: Error) => faults.push(`"Changes" can't be listed: ${message}`));
  const missing = [...mine].filter((text) => !after.texts.has(text));
  const others = undone ? points : [point!];
  const ids = [...(undoPoint ? [undoPoint] : []), ...others.map(({ id }) => id)];
  for (const text of await lostAmong(missing, ids)) {
    faults.push("the owner's text is lost");
    story.push(`lost: ${text}`);
  }
  return { story, faults };
}

test('a restore or an undo after random work in a repository loses nothing', { timeout: 1e7 }, async () => {
  const simpler = (failing: Case) =>
    failing.events.flatMap((event) => {
      const events = failing.events.filter((other) => other !== event);
      return [0, 1, 2, 3].map((which) => ({ ...failing, events, which }));
    });
  expect(
    await failuresOf({ known: knownCases(), make: makeCase, tryOut, simpler, lineOf, atOnce: 8, few: 1 }),
  ).toBe('');
});

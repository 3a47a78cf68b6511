/** The git commands that restore branches, tags, notes, stashes and HEAD, and never lose a newer commit. */
import { dirname, join, resolve } from 'node:path';
import { entriesOf, readFile } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { gitIn } from './git.ts';
import type { MovedRef } from './step-changes.ts';

/** The arguments of one git command. */
type Step = string[];

/** A repository's refs by name: `commits` has the object that each names, `aliases` the target of each symbolic ref. */
interface Refs {
  commits: Map<string, string>;
  aliases: Map<string, string>;
}

interface Head {
  /** The branch that is checked out; empty when there is none. */
  branch: string;
  commit: string;
}

const STASH = 'refs/stash';

/** Begins the name of a ref that makes git show another commit in place of the one that the rest of the name tells. */
const REPLACING = 'refs/replace/';

const replacedBy = (ref: string) => ref.slice(REPLACING.length);

interface StepsBack {
  /** Commands that bring back missing branches, tags, notes and stashes. They only add, so nothing is lost. */
  steps: Step[];
  /**
   * Commands that bring back branches, tags and stashes that the owner has deleted or moved back to an earlier commit.
   */
  deleted: Step[];
  /** Commands that check out what was checked out when the repository was saved: a branch or a single commit. */
  checkout: Step[];
  /** Commands to run in place of `checkout` when the present checkout is to stay. */
  beside: Step[];
  /** Whether the owner has deleted the branch that was checked out. Then `checkout` brings it back. */
  isBranchDeleted: boolean;
}

/** Two states of a repository, both `.git` folders, and what is known of the time between them. */
export interface TwoStates {
  saved: string;
  present: string;
  /**
   * Whether the owner has deleted the branch, tag or stash, or moved it back to an earlier commit. Takes a name of
   * `namedCommits`.
   */
  isDeleted?: ((name: string) => boolean) | undefined;
  isRestored?: IsRestored | undefined;
}

/** The folders in which a repository keeps its branches, tags and stash, by their paths in the repository. */
export async function refFolders(repository: string): Promise<string[]> {
  const folders = ['refs'];
  for (const folder of folders)
    for (const { name, isFolder } of await entriesOf(join(repository, folder)).catch(() => []))
      if (isFolder) folders.push(join(folder, name));
  return folders;
}

/** Whether only restores have moved a branch or tag from one commit to another. */
export type IsRestored = (...moved: MovedRef) => boolean;

/** The commands that restore a repository; none if `present` has all that `saved` had. */
export async function stepsBack({
  saved,
  present,
  isDeleted = () => false,
  isRestored = () => false,
}: TwoStates): Promise<StepsBack> {
  const steps: Step[] = [];
  const deleted: Step[] = [];
  let isBranchDeleted = false;
  const checkout: Step[] = [];
  const beside: Step[] = [];
  const [had, has] = [await refsOf(saved), await refsOf(present)];
  const head = await headOf(saved, had);
  const checkedOut = await headOf(present, has);
  const rebased = await branchInRebase(saved);
  let loose: Promise<Set<string>> | undefined;
  /**
   * Whether a commit from another repository's branch can no longer be reached from any branch, tag or the like. The
   * first call looks up all such commits, since git may have dropped hundreds at once.
   */
  async function isLoose(commit: string): Promise<boolean> {
    loose ??= looseAmong(
      present,
      [...had.commits].flatMap(([ref, its]) => (isOthers(ref) ? its : [])),
    );
    return (await loose).has(commit);
  }
  for (const [name, commit] of had.commits) {
    const ref = freeName(name, commit, has);
    if (head.branch === name) head.branch = ref;
    const now = has.commits.get(ref);
    if (now === commit || ref === STASH) continue;
    // undoes an earlier restore of this branch or tag: nobody has built on the commits that the earlier restore brought
    // back
    if (now && isRestored(ref, commit, now)) {
      (ref === checkedOut.branch ? checkout : steps).push(['update-ref', ref, commit, now]);
      continue;
    }
    const isOwners = isDeleted(nameIn(`${name} ${commit}`));
    // if the owner has deleted a branch that was fetched from another repository, it isn't restored as long as another
    // branch or tag leads to its commits: it was merged
    if (!now && isOwners && isOthers(ref) && !(await isLoose(commit))) continue;
    // the owner can only finish the rebase if the branch is where it was when the rebase began
    if (now && ref === rebased) {
      checkout.push(['update-ref', spareName(ref, now), now], ['update-ref', ref, commit, now]);
      if (!isOwners && !(await isHeld(present, commit)))
        beside.push(['update-ref', spareName(ref, commit), commit]);
      continue;
    }
    isBranchDeleted ||= !now && isOwners && ref === head.branch;
    const others = isOwners ? deleted : steps;
    if (!now) (isOwners && ref === head.branch ? checkout : others).push(['update-ref', ref, commit]);
    // an agent may have moved the branch back and then deleted the later commits
    else if (ref === checkedOut.branch && !(await isReadable(present, commit)))
      checkout.push(['update-ref', ref, commit]);
    else if (!(await isWhole(present, now, commit))) steps.push(['update-ref', ref, commit]);
    else if (isOthers(ref)) continue;
    else if (ref.startsWith('refs/tags/'))
      // git never moves a tag by itself, so the saved one comes back and the new one gets another name
      others.push(['update-ref', spareName(ref, now), now], ['update-ref', ref, commit, now]);
    else if (ref.startsWith('refs/notes/')) steps.push(...(await notesBack(present, ref, commit)));
    else if (await leadsTo(present, now, commit)) continue;
    else if (await leadsTo(present, commit, now)) {
      (ref === checkedOut.branch ? checkout : others).push(['update-ref', ref, commit, now]);
      if (ref === checkedOut.branch && !isOwners && !(await isHeld(present, commit)))
        beside.push(['update-ref', spareName(ref, commit), commit]);
    } else if (!(await isHeld(present, commit))) others.push(['update-ref', spareName(ref, commit), commit]);
  }
  // the owner may be looking for the commit that brought a fault (`git bisect`): commits that an agent has marked as
  // good or bad don't count there
  if (await isThere(join(saved, 'BISECT_LOG')))
    for (const ref of has.commits.keys())
      if (ref.startsWith('refs/bisect/') && !had.commits.has(ref)) checkout.push(['update-ref', '-d', ref]);
  for (const [ref, other] of had.aliases) {
    if (has.aliases.has(ref) || has.commits.has(ref)) continue;
    // a ref that only points to another one is restored only together with that other one: git complains of refs that
    // lead nowhere
    const together = [steps, deleted].find((all) => all.some(([, name]) => name === other));
    (has.commits.has(other) ? steps : together)?.push(['symbolic-ref', ref, other]);
  }
  // `git filter-repo` makes git show the new commits in place of the earlier ones, which are to be seen again
  const replacing = [...has.commits.keys()].filter(
    (ref) => ref.startsWith(REPLACING) && !had.commits.has(ref),
  );
  const isHidden = ([, , commit]: Step) => replacing.includes(`${REPLACING}${commit}`);
  const back = replacing.length ? [steps, deleted].find((all) => all.some(isHidden)) : undefined;
  const lost = back && (await looseAmong(present, replacing.map(replacedBy)));
  back?.push(
    ...replacing.filter((ref) => lost?.has(replacedBy(ref))).map((ref) => ['update-ref', '-d', ref]),
  );
  const newest = has.commits.get(STASH);
  const isNew = newest !== had.commits.get(STASH);
  const stashes = await stashesBack(saved, present, { newest, isNew, isDeleted });
  steps.push(...stashes.steps);
  deleted.push(...stashes.deleted);
  checkout.push(...(await headBack(head, checkedOut, present)));
  return { steps, deleted, checkout, beside, isBranchDeleted };
}

/**
 * Runs the commands of `stepsBack`, even if one of them fails. Returns the branches and tags that they have moved, and
 * the first failure.
 */
export async function runSteps(present: string, steps: Step[]) {
  const moved: MovedRef[] = [];
  let failure: Error | undefined;
  const noteMove = ([, ref = '', now = '', was]: Step) =>
    void (was && ref.startsWith('refs/') && moved.push([ref, was, now]));
  for (const group of inGroups(steps)) {
    if (group.length > 1 && (await areMoved(present, group))) group.forEach(noteMove);
    else
      for (const step of group)
        await gitIn(present, step).then(
          () => noteMove(step),
          (reason: Error) => (failure ??= reason),
        );
  }
  return { moved, failure };
}

const movesRef = ([command, option]: Step) => command === 'update-ref' && option !== '--no-deref';

/** Puts commands that follow each other into one group if they only make, move or delete branches and the like. */
function inGroups(steps: Step[]): Step[][] {
  const groups: Step[][] = [];
  for (const step of steps) {
    const last = groups.at(-1);
    if (last && movesRef(step) && movesRef(last[0]!)) last.push(step);
    else groups.push([step]);
  }
  return groups;
}

/** Runs a group of steps as one git command, since there may be hundreds. Git does either all steps or none. */
function areMoved(present: string, group: Step[]): Promise<boolean> {
  const orders = group.map(([, ref = '', now = '', was = '']) =>
    ref === '-d' ? `delete ${now}\0${was}\0` : `update ${ref}\0${now}\0${was}\0`,
  );
  return gitIn(present, ['update-ref', '--stdin', '-z'], orders.join('')).then(
    () => true,
    () => false,
  );
}

/** The branch that is being rebased; empty if none is. */
async function branchInRebase(repository: string): Promise<string> {
  const names = ['rebase-merge', 'rebase-apply'].map((place) => join(repository, place, 'head-name'));
  const [name = ''] = await Promise.all(names.map((file) => readFile(file).catch(() => '')));
  return String(name).trim();
}

/** Git's own folder for a working tree: `place` itself, or the folder that it names if it is a `.git` file. */
export async function gitFolderOf(place: string): Promise<string> {
  const text = String(await readFile(place).catch(() => ''));
  const elsewhere = /^gitdir: (.+)/.exec(text)?.[1];
  return elsewhere ? resolve(dirname(place), elsewhere) : place;
}

export async function isAtSameCommit(saved: string, present: string): Promise<boolean> {
  return (await headOf(saved)).commit === (await headOf(present)).commit;
}

/**
 * Compares the staged files of two repositories, and those in which git is told to ignore changes. File times don't
 * count. "lost" means that git can't read the present index.
 */
export async function compareIndex(saved: string, present: string): Promise<'same' | 'changed' | 'lost'> {
  if (!(await isThere(join(present, 'index')))) return 'lost';
  const [had, has] = await Promise.all(
    [saved, present].map((repository) =>
      gitIn(repository, ['ls-files', '--stage', '-v', '-z']).catch(() => undefined),
    ),
  );
  if (had === has) return 'same';
  return has === undefined ? 'lost' : 'changed';
}

/** The latest commit of each branch, tag and the like. Throws if git finds no repository. */
export async function commitsOf(repository: string): Promise<string[]> {
  return [...(await refsOf(repository)).commits.values()];
}

/** The full names of all branches, tags and the like; none if git finds no repository. */
export async function refNames(repository: string): Promise<ReadonlySet<string>> {
  const { commits, aliases } = await refsOf(repository).catch((): Refs => ({
    commits: new Map(),
    aliases: new Map(),
  }));
  return new Set([...commits.keys(), ...aliases.keys()]);
}

async function headBack(had: Head, has: Head, present: string): Promise<Step[]> {
  const isElsewhere = has.branch !== had.branch || (!had.branch && has.commit !== had.commit);
  if (!isElsewhere) return [];
  const isLoose =
    !has.branch && (await isReadable(present, has.commit)) && !(await isHeld(present, has.commit));
  const back: Step = had.branch
    ? ['symbolic-ref', 'HEAD', had.branch]
    : ['update-ref', '--no-deref', 'HEAD', had.commit];
  return isLoose ? [['update-ref', spareName('refs/heads/detached', has.commit), has.commit], back] : [back];
}

/** Commands that add the saved notes to the notes written since. `commit` is the saved state of the notes. */
async function notesBack(present: string, ref: string, commit: string): Promise<Step[]> {
  const steps: Step[] = [];
  const has = new Map(await notesAt(present, ref));
  const textOf = (note: string) => gitIn(present, ['cat-file', 'blob', note]);
  for (const [about, note] of await notesAt(present, commit)) {
    const now = has.get(about);
    if (now === note || (now && (await textOf(now)).includes((await textOf(note)).trim()))) continue;
    steps.push(['notes', `--ref=${ref}`, 'append', '-C', note, about]);
  }
  const who = await asCommitter(present, commit);
  return steps.map((step) => [...who, ...step]);
}

/** Git's options to make a commit in the name of somebody who has made another one. */
export async function asCommitter(repository: string, commit: string): Promise<string[]> {
  const [name, address] = lines(await gitIn(repository, ['log', '-1', '--format=%cn%n%ce', commit]));
  return ['-c', `user.name=${name}`, '-c', `user.email=${address}`];
}

/** All notes, each with the name of the object that it is about. */
async function notesAt(repository: string, revision: string): Promise<[string, string][]> {
  const files = lines(await gitIn(repository, ['ls-tree', '-r', revision]));
  return files.map((line) => {
    const [facts = '', path = ''] = line.split('\t');
    return [path.replaceAll('/', ''), facts.split(' ')[2] ?? ''];
  });
}

/** Maps the name of each branch, tag or the like to a line with this name, the commit and, for a stash, its message. */
export type NamedCommits = Map<string, string>;

/**
 * Whether a line of `namedCommits`, or a name in it, stands for a branch of another repository, as it was when last
 * fetched.
 */
export const isOthers = (line: string) => line.startsWith('refs/remotes/');

/**
 * The branches, tags, notes and stashes. Tags and stashes never move by themselves, so the commit is a part of their
 * names here. Throws if git finds no repository.
 */
export async function namedCommits(repository: string): Promise<NamedCommits> {
  const { commits } = await refsOf(repository);
  const refs = [...commits].filter(([ref]) => ref !== STASH);
  const stashes = await stashesOf(repository);
  const lines = [
    ...refs.map(([ref, commit]) => `${ref} ${commit}`),
    ...stashes.reverse().map(([commit, message]) => `${STASH} ${commit} ${message}`),
  ];
  return new Map(lines.map((line) => [nameIn(line), line]));
}

export const isStash = (line: string) => line.startsWith(`${STASH} `);

/** The name in a line of `namedCommits`, which is the line's key there. */
export const nameIn = (line: string) =>
  (/^refs\/(tags\/|stash )/.test(line) ? /^\S+ \S+/ : /^\S+/).exec(line)?.[0] ?? line;

/**
 * `newest` is the commit of the present `refs/stash`. `isNew` tells whether `refs/stash` had another commit, or none,
 * when the repository was saved.
 */
async function stashesBack(
  saved: string,
  present: string,
  {
    newest,
    isNew,
    isDeleted,
  }: { newest: string | undefined; isNew: boolean; isDeleted: (name: string) => boolean },
): Promise<Pick<StepsBack, 'steps' | 'deleted'>> {
  const [had, listed] = [new Map(await stashesOf(saved)), await stashesOf(present)];
  const has = new Map<string, string>();
  for (const [commit, message] of listed) if (await isReadable(present, commit)) has.set(commit, message);
  const isAsSaved = listed.every(
    ([commit, message]) => has.has(commit) && (had.get(commit) ?? message) === message,
  );
  // a stash is listed in `refs/stash` and in its log: with only one of the two, git shows none and stores none
  const isWhole = isAsSaved && Boolean(newest) === listed.length > 0;
  // `git reflog expire --all` empties the list, and only `refs/stash` still leads to the newest stash
  if (newest && isNew && !has.has(newest) && (await isReadable(present, newest)))
    has.set(newest, (await gitIn(present, ['log', '-1', '--format=%s', newest])).trim());
  const ofOwner = [...had].filter(([commit]) => !has.has(commit) && isDeleted(`${STASH} ${commit}`));
  for (const [commit] of ofOwner) had.delete(commit);
  const missing = isWhole
    ? [...had].filter(([commit]) => !has.has(commit))
    : [...had, ...[...has].filter(([commit]) => !had.has(commit))];
  const afresh: Step[] = missing.length && !isWhole ? [['update-ref', '-d', STASH]] : [];
  const store = ([commit, message]: [string, string]) => ['stash', 'store', '-q', '-m', message, commit];
  return { steps: [...afresh, ...missing.map(store)], deleted: ofOwner.map(store) };
}

/** The stashes, the oldest first, each with its message. */
export async function stashesOf(repository: string): Promise<[commit: string, message: string][]> {
  return (await stashLog(repository)).map((line) => {
    const [, commit = ''] = line.split(' ');
    return [commit, line.slice(line.indexOf('\t') + 1)];
  });
}

async function stashLog(repository: string): Promise<string[]> {
  if (!(await isThere(join(repository, 'reftable'))))
    return lines(String(await readFile(join(repository, 'logs', STASH)).catch(() => '')));
  // the newer "reftable" format has no file for this log, so git prints the same lines, the newest first
  const asked = ['log', '-g', '--format=- %H -%x09%gs', STASH, '--'];
  return lines(await gitIn(repository, asked).catch(() => '')).reverse();
}

async function refsOf(repository: string): Promise<Refs> {
  const format = '--format=%(refname)%00%(objectname)%00%(symref)';
  const refs: Refs = { commits: new Map(), aliases: new Map() };
  for (const line of lines(await gitIn(repository, ['for-each-ref', format]))) {
    const [ref = '', commit = '', leadsOn] = line.split('\0');
    if (leadsOn) refs.aliases.set(ref, leadsOn);
    else refs.commits.set(ref, commit);
  }
  return refs;
}

export async function headOf(repository: string, refs?: Refs): Promise<Head> {
  const text = String(await readFile(join(repository, 'HEAD')).catch(() => '')).trim();
  const [, branch = ''] = /^ref: (.+)/.exec(text) ?? [];
  if (!branch.endsWith('/.invalid'))
    return {
      branch,
      commit: branch ? ((refs ?? (await refsOf(repository))).commits.get(branch) ?? '') : text,
    };
  // with the newer "reftable" format the HEAD file is only a placeholder for older programs
  const ask = (...args: string[]) =>
    gitIn(repository, args).then(
      (printed) => printed.trim(),
      () => '',
    );
  return {
    branch: await ask('symbolic-ref', '-q', 'HEAD'),
    commit: await ask('rev-parse', '-q', '--verify', 'HEAD'),
  };
}

/** Whether `earlier` is an ancestor of `later`. */
export async function leadsTo(repository: string, later: string, earlier: string): Promise<boolean> {
  const lacking = gitIn(repository, ['rev-list', '--count', '--max-count=1', earlier, `^${later}`]);
  return (await lacking.catch(() => '')).trim() === '0';
}

/** Whether all objects between two commits can be read: an agent may have damaged some. */
const isWhole = (repository: string, commit: string, earlier: string) =>
  succeeds(repository, [
    ...['rev-list', '--quiet', '--objects', '--exclude-promisor-objects'],
    ...[commit, `^${earlier}`],
  ]);

/** Whether git finds a commit. False also if an agent has deleted or renamed the file in which git stores it. */
const isReadable = (repository: string, commit: string) => succeeds(repository, ['cat-file', '-e', commit]);

const succeeds = (repository: string, step: Step) =>
  gitIn(repository, step).then(
    () => true,
    () => false,
  );

/** Whether a branch, a tag or the like leads to a commit. A stash doesn't count: it is soon gone. */
export async function isHeld(repository: string, commit: string): Promise<boolean> {
  const asked = ['for-each-ref', '--count=2', '--format=%(refname)', '--contains', commit];
  return lines(await gitIn(repository, asked).catch(() => '')).some((ref) => ref !== STASH);
}

/** The `commits` to which no branch, tag or the like leads, including those that no longer exist. */
export async function looseAmong(repository: string, commits: string[]): Promise<Set<string>> {
  const found = await gitIn(repository, ['cat-file', '--batch-check'], commits.join('\n')).catch(() => '');
  const gone = new Set(lines(found).flatMap((line) => /^\w+(?= missing$)/.exec(line) ?? []));
  const present = commits.filter((commit) => !gone.has(commit));
  if (!present.length) return gone;
  const listed = await gitIn(repository, ['rev-list', ...present, '--not', '--all']).catch(() => undefined);
  return new Set([...gone, ...(listed === undefined ? present : lines(listed))]); // git fails if an earlier one is gone
}

/** The name under which a saved ref can come back, changed if needed: git can't have "shop" beside "shop/prices". */
function freeName(ref: string, commit: string, { commits }: Refs): string {
  if (commits.has(ref)) return ref;
  const isTaken = [...commits.keys()].some(
    (other) => other.startsWith(`${ref}/`) || ref.startsWith(`${other}/`),
  );
  const flat = ref.replace(/(?<=^refs\/[^/]+\/.*)\//g, '-');
  return isTaken ? spareName(flat, commit) : ref;
}

/** A name for a commit that is kept although `ref` may already name another commit. */
export const spareName = (ref: string, commit: string) => `${ref}-${commit.slice(0, 7)}`;

const lines = (printed: string) => printed.split('\n').filter(Boolean);

/**
 * Restores repositories: missing objects, branches and stashes come back, and later commits stay. Settings and hooks
 * are restored like ordinary files.
 */
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import {
  access,
  constants,
  entriesOf,
  isTextName,
  lstat,
  readFile,
  stat,
} from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { findProgram } from '../foundation/find-program.ts';
import { fewAtOnce, mapFewAtOnce } from '../shared/few-at-once.ts';
import { isSameTime, isSince, repositoryAmong, survey } from './folder-survey.ts';
import {
  commitsOf,
  compareIndex,
  gitFolderOf,
  headOf,
  isAtSameCommit,
  nameIn,
  refNames,
  stepsBack,
  type TwoStates,
} from './git-history.ts';
import { gitIn, ignoredBack, makeWhole, type Order } from './git.ts';
import { isOwnedSo } from './other-owners.ts';
import { namesIn, openObjects, type ObjectStore } from './pack-index.ts';
import { isOfUndo, ownedAs, savedCopy, type Difference, type Saved } from './point-store.ts';
import { lossesSince, movedByRestores } from './recorded-losses.ts';
import { checkoutMark, INDEX, PASSING, UNDER_WAY } from './repository-marks.ts';
import { lacksStaged } from './stash-staged.ts';
import { changesSince } from './step-changes.ts';
import { areSettingsBack, hasNewerBranches, settingsToKeep } from './storage-settings.ts';
import { fileOfTree, hasOwnFolder } from './working-trees.ts';

/** The `.git` folder of a repository or submodule, or that of another version control program. */
export interface Repository extends TwoStates {
  rel: string;
  /** The paths of the saved files inside the repository. */
  files: string[];
  /** When the files were saved, in milliseconds since 1970. */
  savedAt: number;
}

const HISTORY = /^(objects|refs|logs|reftable|worktrees|packed-refs$|HEAD$|shallow$)/;

/** Settings of a second working tree; the first group is git's own folder for it. */
const TREE_SETTING = /^(worktrees\/[^/]+)\/(config\.worktree|info\/sparse-checkout)$/;

/** The logs of branches. The log of stashes is restored by git's own commands. */
export const BRANCH_LOG = /^(worktrees\/[^/]+\/)?logs\/(?!refs\/stash$)/;

/** Refs that change how git works or what it shows. A restore deletes new ones; see `stepsBack`. */
const DELETED_BY_RESTORES = /^refs\/(bisect|replace)\//;

const LOGGED_MS = 30 * 24 * 3600_000;

/** Files that `git lfs` and `git annex` keep in the repository's folder, such as films. */
const LARGE_FILE = /[/\\](lfs|annex)[/\\]objects[/\\]/;

/** Files that Mercurial and Subversion make again or that nobody misses. */
const PASSING_OUTSIDE_GIT = /^(w?cache|tmp)(\/|$)|(^|\/)(w?lock|undo\..*|last-message\.txt)$/;

/** The state of a merge, rebase or similar operation of Mercurial, and its bookmarks. */
const UNDER_WAY_OUTSIDE_GIT =
  /^(merge|rebasestate|histedit-state|graftstate|updatestate|unshelverebasestate|bookmarks(\.\w+)?)$/;

const COMMITS = 'store/00changelog.i';

/** Mercurial changes this file when commits are sent to others. */
const PHASES = 'store/phaseroots';

const HEAD = /^(ref: refs\/\S+|[0-9a-f]{40}([0-9a-f]{24})?)\s*$/;

/** What a line in a branch's file or in `packed-refs` looks like; the first group is the object's name. */
const REF_LINE = /^(?:\^?([0-9a-f]{40}(?:[0-9a-f]{24})?)(?: refs\/.+)?|ref: refs\/.+|# pack-refs with:.*)$/;

/** How many repositories are compared at once; each starts git a dozen times. */
const MOST_AT_ONCE = 4;

/** The file whose path stands for everything that is checked out, staged or being merged. */
const CHECKOUT = 'HEAD';

const SETTINGS = 'config';

/** The file in which git keeps the message of the latest commit, also if that commit has failed. */
const MESSAGE = 'COMMIT_EDITMSG';

/**
 * How repositories differ from the restore point. Settings, hooks and the checkout are listed by their own paths, all
 * else by the repository's folder.
 */
export async function repositoryDifferences(saved: Saved): Promise<Difference[]> {
  /** Missing repositories, which are restored with everything inside. */
  const gone: string[] = [];
  const found = await mapFewAtOnce(MOST_AT_ONCE, repositoriesIn(saved), async (repository) => {
    const { rel } = repository;
    const whole: Difference = { rel, does: 'recreate' };
    if (await isUntouched(repository, saved.point)) return { rel, differences: [] };
    const { closed, isClear } = await leaveOutClosed(repository);
    if (!(await isAlive(repository))) {
      gone.push(rel);
      // an agent may also have moved the repository and left a `.git` file that leads there
      const place = isGit(repository) ? await gitFolderOf(repository.present) : '';
      const isBegunAnew = Boolean(place) && (await isThere(join(place, CHECKOUT)));
      return { rel, differences: [{ ...whole, ...(isBegunAnew && { isBegunAnew }) }] };
    }
    Object.assign(repository, await knownSince(saved, repository));
    // what couldn't be read when the point was taken may have been there, and what can't be read now may be as it was
    const isUnclear = repositoryAmong([...(saved.point.excluded ?? []), ...closed]);
    const settings = (await settingsThatDiffer(repository, saved.point)).filter(
      (each) => each.does !== 'remove' || !isUnclear(each.rel),
    );
    // the restore names the repository as failed
    if (!isClear)
      return { rel, differences: [...settings, ...((await hasVisiblyChanged(repository)) ? [whole] : [])] };
    const behind = await whatIsBehind(repository);
    if (behind.includes('all'))
      return { rel, differences: [...settings, { ...whole, isDamaged: true as const }] };
    const lacks =
      (await lostFiles(repository)).length > 0 ||
      (await begunOutsideGit(repository)).length > 0 ||
      behind.includes('commits');
    // the checkout is restored before `whole`, which would otherwise bring back the saved state of the open branch as a
    // second branch
    const checkout = behind.includes('checkout') ? [checkoutDifference(rel, behind.includes('branch'))] : [];
    const trees = await treesBehind(repository);
    const isDeletedByOwner = !lacks && behind.includes('deleted');
    const others = lacks ? [whole] : isDeletedByOwner ? [{ ...whole, isDeletedByOwner }] : [];
    // the second working trees (`trees`) come last: what was staged there only fits their branches, which `whole`
    // brings back
    return { rel, differences: [...settings, ...checkout, ...others, ...trees] };
  });
  const isInGone = (rel: string) => gone.some((other) => rel.startsWith(other + sep));
  return found.flatMap(({ rel, differences }) => (isInGone(rel) ? [] : differences));
}

/** Whether the repository wasn't written to since the restore point. Then git, which takes a second, isn't asked. */
async function isUntouched({ rel, files, present, saved }: Repository, point: Saved['point']) {
  const folders = (point.folders ?? []).filter((each) => each.rel === rel || each.rel.startsWith(rel + sep));
  if (!folders.length && files[0] !== '') return false;
  const isAsThen = async (path: string, then: { mtimeMs: number; size?: number }) => {
    const now = await lstat(path).catch(() => undefined);
    const isSame = now && isSameTime(now, then) && !isSince(point, now.ctimeMs);
    return isSame && (then.size === undefined || then.size === now.size);
  };
  for (const each of folders)
    if (!(await isAsThen(join(present, relative(rel, each.rel)), { mtimeMs: each.mtimeMs }))) return false;
  for (const file of files)
    if (!(await isAsThen(join(present, file), await stat(join(saved, file))))) return false;
  return true;
}

/** The parts that git needs to tell what a repository has. */
const VITAL =
  /^(HEAD|config|packed-refs|shallow|index|(refs|reftable|logs|worktrees)(\/.*)?|objects(\/([0-9a-f]{2}|pack)(\/(?!tmp_).*)?)?)$/;

/** The files that tell which commits a repository's branches, tags and stashes lead to. */
const POINTS_TO_COMMITS = /^(HEAD|packed-refs|shallow|(refs|reftable)\/.*|logs\/refs\/stash)$/;

/**
 * Leaves out the parts of a repository that can't be read, as after a commit by root. They would seem to be missing or
 * damaged, and a restore would put older ones in their place. Returns their paths, and whether git can do without them.
 */
export async function leaveOutClosed(repository: Repository) {
  const { rel: own, present, files } = repository;
  const folder = dirname(present);
  const { closed, history } = await survey(folder, { only: basename(present) });
  const ofOthers = history.filter(({ uid }) => uid !== (process.getuid?.() ?? uid));
  await fewAtOnce(MOST_AT_ONCE, ofOthers, ({ rel }) =>
    access(join(folder, rel), constants.R_OK).catch(() => void closed.push(rel)),
  );
  const parts = closed.map((rel) => relative(basename(present), rel).replaceAll(sep, '/'));
  const isIn = (file: string) => parts.some((part) => file === part || file.startsWith(`${part}/`));
  if (parts.length) repository.files = files.filter((file) => !isIn(file));
  const isClear = parts.every((part) => files.includes(CHECKOUT) && !VITAL.test(part));
  return { closed: parts.map((part) => join(own, part)), isClear };
}

/** Whether a repository has lost or changed anything, as far as its files can tell without git. */
async function hasVisiblyChanged(repository: Repository): Promise<boolean> {
  for (const file of repository.files)
    if (POINTS_TO_COMMITS.test(file) && (await compare(repository, file)) !== 'same') return true;
  return (await lostFiles(repository)).length > 0;
}

/**
 * Whether the path is a git repository's folder, which stands for its commits, or a large file of a repository.
 * Restoring these only adds to the repository, so nothing is lost.
 */
export const isOfCommits = ({ history = [] }: Saved['point'], rel: string) =>
  history.includes(join(rel, 'HEAD')) || (LARGE_FILE.test(rel) && history.includes(rel));

/** Whether the path is that of a `HEAD`, which stands for the checkout of a repository or of a second working tree. */
export const isCheckout = ({ history = [] }: Saved['point'], rel: string) =>
  basename(rel) === CHECKOUT &&
  ['config', 'gitdir'].some((name) => history.includes(join(dirname(rel), name)));

/**
 * Finds out what the owner and restores have done to a repository's branches, tags and stashes since the restore point:
 * the owner has deleted what agents' commands haven't.
 */
export async function knownSince(
  { point }: Saved,
  { present }: Repository,
): Promise<Pick<TwoStates, 'isDeleted' | 'isRestored'>> {
  const lost = await lossesSince(point.at_ms, (_, { repository }) => repository === present);
  const byAgents = new Set(lost.flatMap(({ lines }) => lines.map(nameIn)));
  return {
    isDeleted: (name) => !byAgents.has(name) && !(isOfUndo(point) && DELETED_BY_RESTORES.test(name)),
    // By `isRestored`, a branch that an earlier restore has moved is moved back. That is only right if this point was
    // taken to undo a restore: after any other point, the commits that a restore has brought back may be the owner's
    // newer work.
    ...(isOfUndo(point) && { isRestored: await movedByRestores(present, point.at_ms) }),
  };
}

/**
 * Runs `bringBack`, which restores a file with a repository's settings. Keeps the settings without which git couldn't
 * read what has been committed or fetched since.
 */
export async function keepingStorage({ point, folder }: Saved, rel: string, bringBack: () => Promise<void>) {
  const [present, saved] = [dirname(join(folder, rel)), dirname(savedCopy(point.id, rel))];
  const isOfGit = basename(rel) === SETTINGS && point.history?.includes(join(dirname(rel), CHECKOUT));
  const kept =
    isOfGit && isTextName(present) && findProgram('git') ? await settingsToKeep({ saved, present }) : [];
  await bringBack();
  for (const setting of kept) await gitIn(present, ['config', '--file', join(present, SETTINGS), ...setting]);
}

/** The second working trees in which something else is checked out, staged or merged now. */
async function treesBehind(repository: Repository): Promise<Difference[]> {
  const names = repository.files.flatMap((file) => /^worktrees\/[^/]+(?=\/HEAD$)/.exec(file)?.[0] ?? []);
  const behind: Difference[] = [];
  for (const name of canAsk(repository) ? names : []) {
    const tree = inTree(repository, name);
    if (!(await isThere(join(tree.present, CHECKOUT)))) continue;
    const { checkout, isBranchDeleted } = await stepsBack(tree);
    const { gone, come, ignored } = await underWay(tree);
    if (checkout.length + gone.length + come.length + ignored.length)
      behind.push(checkoutDifference(tree.rel, isBranchDeleted));
  }
  return behind;
}

const checkoutDifference = (rel: string, isDeletedByOwner: boolean): Difference => ({
  rel: join(rel, CHECKOUT),
  does: 'replace',
  ...(isDeletedByOwner && { isDeletedByOwner }),
});

/** A second working tree as if it were a repository: git finds the commits of the first by itself. */
export function inTree({ rel, files, present, saved, ...of }: Repository, name: string): Repository {
  const own = files.filter((file) => file.startsWith(`${name}/`)).map((file) => file.slice(name.length + 1));
  const [place, copy] = [join(present, name), join(saved, name)];
  return { ...of, rel: join(rel, name), files: own, present: place, saved: copy };
}

export function repositoriesIn({ point, folder }: Saved): Repository[] {
  const { history = [], repositories, id } = point;
  const repositoryOf = repositoryAmong(repositories);
  const listed = new Set(history);
  const own = history.flatMap((file) => {
    const rel = dirname(file);
    const isOne = basename(file) === 'HEAD' && listed.has(join(rel, 'config'));
    return isOne || repositoryOf(file) === file ? [isOne ? rel : file] : [];
  });
  const folders = new Set([...history.map(repositoryOf), ...own]);
  const files = new Map([...folders].map((rel): [string, string[]] => [rel, []]));
  for (const file of history) {
    let rel = file;
    while (!folders.has(rel)) rel = dirname(rel);
    files.get(rel)?.push(relative(rel, file));
  }
  return [...files].map(([rel, names]) => ({
    rel,
    files: names.map((name) => name.replaceAll(sep, '/')),
    present: join(folder, rel),
    saved: savedCopy(id, rel),
    savedAt: point.at_ms,
  }));
}

export const isGit = ({ files }: Repository) => files.includes('HEAD');

export const canAsk = (repository: Repository) =>
  isGit(repository) && isTextName(repository.present) && Boolean(findProgram('git'));

/** Whether the present repository is still the saved one, even if damaged, and not a new one in its place. */
export async function isAlive(repository: Repository): Promise<boolean> {
  const { files, present, saved } = repository;
  if (files[0] === '') return true; // the path is a `.git` file that only names the repository's folder
  const tops = new Set(files.map((file) => file.split('/')[0] ?? ''));
  const vital = isGit(repository) ? ['HEAD', 'objects'] : [...tops];
  const found = await Promise.all(vital.map((name) => isThere(join(present, name))));
  if (!found.includes(true)) return false;
  if (!canAsk(repository)) return true;
  await makeWhole(saved);
  const commits = (await commitsOf(saved).catch(() => undefined)) ?? [];
  const others = (await commitsOf(present).catch(() => undefined)) ?? [];
  if (!commits.length || others.some((commit) => commits.includes(commit))) return true;
  // a repository that was made anew has its own commits, but none of the saved ones
  const objects = await openObjects(join(present, 'objects'));
  if (!others[0] || !(await objects.has(others[0]))) return true;
  for (const commit of commits) if (await objects.has(commit)) return true;
  return hasNewHistory(repository);
}

/** Lists the time of the repository's latest commit, in seconds since 1970. */
const LATEST = ['for-each-ref', '--sort=-committerdate', '--count=1', '--format=%(committerdate:unix)'];

/**
 * Whether an agent has rewritten all commits of the repository, as with `git filter-repo`, and somebody else has committed
 * or staged something there since, or may have committed while the agent's command ran. Without that work, the saved
 * repository can take the place of the rewritten one.
 */
async function hasNewHistory({ present, savedAt }: Repository): Promise<boolean> {
  const { birthtimeMs } = await stat(present);
  if (birthtimeMs > savedAt) return false;
  const mark = await checkoutMark(present);
  // git refuses if a branch leads to a missing commit
  const latest = await gitIn(present, LATEST).catch(() => Infinity);
  const committedUntil = 1000 * (Number(latest) + 1);
  const steps = await changesSince(
    savedAt,
    ({ conversation_id, beside, began = 0 }) =>
      conversation_id !== undefined && !(beside && committedUntil > began),
  );
  const left = steps.flatMap(({ folder, marks = [] }) =>
    marks.flatMap(([rel, its]) => (join(folder, rel) === join(present, CHECKOUT) ? its : [])),
  );
  return !left.includes(mark);
}

/** The parts of a repository that git's own commands would have to bring back to their state in the restore point. */
async function whatIsBehind(
  repository: Repository,
): Promise<('commits' | 'deleted' | 'checkout' | 'branch' | 'all')[]> {
  if (!canAsk(repository)) return [];
  const { saved, present } = repository;
  if (!(await commitsOf(saved).catch(() => undefined))) return [];
  const index = await compareIndex(saved, present);
  const hadIndex = repository.files.some((file) => INDEX.test(file));
  if ((index === 'lost' && hadIndex) || !(await isReadable(present))) return ['all'];
  try {
    const { steps, deleted, checkout, beside, isBranchDeleted } = await stepsBack(repository);
    const { gone, come, ignored } = await underWay(repository, index);
    const isElsewhere = checkout.length + gone.length + come.length + ignored.length > 0;
    const lacks =
      steps.length + beside.length > 0 ||
      (await boundaryBack(repository)) !== undefined ||
      (await lacksStaged(repository));
    return [
      ...(lacks ? ['commits' as const] : []),
      ...(deleted.length ? ['deleted' as const] : []),
      ...(isElsewhere ? ['checkout' as const] : []),
      ...(isBranchDeleted ? ['branch' as const] : []),
    ];
  } catch {
    return ['all'];
  }
}

/** Whether git can read the commit that is checked out. If it can't, nobody can have worked in the repository. */
async function isReadable(present: string): Promise<boolean> {
  const head = await headOf(present).catch(() => undefined);
  if (!head?.commit) return Boolean(head); // without a commit, only HEAD itself can be unreadable
  return gitIn(present, ['cat-file', '-e', `${head.commit}^{tree}`]).then(
    () => true,
    () => false,
  );
}

async function settingsThatDiffer(repository: Repository, point: Saved['point']): Promise<Difference[]> {
  const { rel, files, present, saved } = repository;
  const differences: Difference[] = [];
  if (!isGit(repository) && files[0] !== '') return differences;
  for (const file of files) {
    const [, tree] = TREE_SETTING.exec(file) ?? [];
    if (tree && !(await isThere(join(present, tree, CHECKOUT)))) continue;
    if (!tree && (PASSING.test(file) || HISTORY.test(file) || UNDER_WAY.test(file))) continue;
    if (file === MESSAGE && (await isCommitted(repository))) continue;
    const state = await compare(repository, file);
    if (state === 'same') {
      if (file.endsWith('.sample')) continue;
      // git skips a hook that isn't executable
      const owned = ownedAs(point, join(rel, file), await stat(join(saved, file)));
      if (isOwnedSo(owned, await stat(join(present, file)))) continue;
    }
    if (state === 'changed' && file === SETTINGS && canAsk(repository) && (await areSettingsBack(repository)))
      continue;
    if (state === 'changed' && !file && (await hasOwnFolder(repository))) continue;
    const does = state === 'missing' ? 'recreate' : 'replace';
    // a new repository may have been begun where a submodule's `.git` file was
    const isBegunAnew = !file && (await isThere(join(present, CHECKOUT)));
    differences.push({ rel: join(rel, file), does, ...(isBegunAnew && { isBegunAnew }) });
  }
  // new hooks and the like; `links-and-folders.ts` compares those that are links
  for (const file of isGit(repository) ? await hooksAndInfo(present) : [])
    if (!files.includes(file) && !(await isLink(join(present, file))))
      differences.push({ rel: join(rel, file), does: 'remove' });
  return differences;
}

/** Whether the message in the saved `MESSAGE` is that of a commit. Otherwise a hook may have refused that commit. */
async function isCommitted({ saved }: Repository): Promise<boolean> {
  const [message, log] = await Promise.all(
    [MESSAGE, 'logs/HEAD'].map(async (file) => String(await readFile(join(saved, file)).catch(() => ''))),
  );
  const [subject] = /^[^#\s].*/m.exec(message!) ?? [];
  return !subject || log!.includes(`: ${subject.trimEnd()}\n`);
}

/** A git repository's hooks, without git's samples, and its own lists of ignored files and the like. */
export async function hooksAndInfo(present: string): Promise<string[]> {
  const found = await mapFewAtOnce(2, ['hooks', 'info'], async (folder) => {
    if (await isLink(join(present, folder))) return folder;
    const entries = await entriesOf(join(present, folder)).catch(() => []);
    return entries.flatMap(({ name, isFolder }) => (isFolder ? [] : `${folder}/${name}`));
  });
  return found.flat().filter((file) => !file.endsWith('.sample') && !PASSING.test(file));
}

const isLink = async (path: string) => Boolean((await unlessMissing(lstat(path)))?.isSymbolicLink());

/** Missing or damaged files whose content isn't found elsewhere in the repository. */
export async function lostFiles(repository: Repository): Promise<string[]> {
  const { files, present, saved } = repository;
  if (files[0] === '') return [];
  if (!isGit(repository)) return lostOutsideGit(repository);
  const lost = await unreadableRefs(repository);
  const loose: string[] = [];
  const packed = new Set<string>();
  const damaged = new Set<string>();
  let named: Promise<ReadonlySet<string>> | undefined;
  const refs = () => (named ??= refNames(present));
  await fewAtOnce(4, files, async (file) => {
    if (PASSING.test(file) || UNDER_WAY.test(file) || !HISTORY.test(file)) return;
    const now = await unlessMissing(lstat(join(present, file)));
    const isObject = file.startsWith('objects/') && !file.startsWith('objects/info/');
    if (now && BRANCH_LOG.test(file)) {
      if (now.isFile() && (await logsOf(repository, file)).lost) lost.push(file);
      return;
    }
    if (now && !isObject && file !== 'HEAD') return;
    // an object's name is the digest of its content, so any difference means damage
    const isDamaged = isObject && (await compare(repository, file)) === 'changed';
    if (now && isObject && !isDamaged) return;
    const pack = file.replace(/\.[^.]*$/, '');
    if (isDamaged) damaged.add(pack);
    if (file === 'HEAD') {
      if (!now || !HEAD.test(String(await readFile(join(present, file))))) lost.push(file);
    } else if (file.startsWith('objects/pack/')) packed.add(pack);
    else if (isObject && !now) loose.push(file);
    else if (await isMissed(repository, file, refs)) lost.push(file);
  });
  if (!loose.length && !packed.size) return lost;

  const objects = await openObjects(join(present, 'objects'));
  for (const file of loose) if (!(await objects.has(file.replace(/^objects|\//g, '')))) lost.push(file);
  for (const pack of packed) {
    const ofPack = files.filter((file) => file.startsWith(`${pack}.`));
    const index = await readFile(join(saved, `${pack}.idx`)).catch(() => undefined);
    const isLost = damaged.has(pack) || !index || !(await hasAll(objects, index, await digitsOf(repository)));
    if (isLost) lost.push(...ofPack);
  }
  return lost;
}

/** Files of refs that git can't read, for example because a command replaced a text in all files of the folder. */
export async function unreadableRefs(repository: Repository, files = repository.files): Promise<string[]> {
  const { present } = repository;
  const isKnown = await objectsOf(repository);
  const unreadable: string[] = [];
  for (const file of files) {
    // with the newer "reftable" format "refs/heads" is only a placeholder for older programs
    if (!/^(refs\/|packed-refs$)/.test(file) || file === 'refs/heads') continue;
    const text = String(await readFile(join(present, file)).catch(() => ''));
    for (const line of text.split('\n').filter(Boolean)) {
      const said = REF_LINE.exec(line);
      if (said && (!said[1] || (await isKnown(said[1])))) continue;
      unreadable.push(file);
      break;
    }
  }
  return unreadable;
}

/** Returns a test: whether an object is in the present repository or in the saved one. */
export async function objectsOf({ present, saved }: Repository): Promise<ObjectStore['has']> {
  const stores = await Promise.all([present, saved].map((place) => openObjects(join(place, 'objects'))));
  return async (name) => (await stores[0]!.has(name)) || stores[1]!.has(name);
}

/** The lost files of a repository of Mercurial or the like. New commits change files in `store` without any loss. */
async function lostOutsideGit(repository: Repository): Promise<string[]> {
  const { files, present, saved } = repository;
  const hasNewCommits = await hasOnlyGrown(join(saved, COMMITS), join(present, COMMITS));
  const lost: string[] = [];
  await fewAtOnce(4, files, async (file) => {
    if (PASSING_OUTSIDE_GIT.test(file)) return;
    const state = await compare(repository, file);
    const isAddedTo = hasNewCommits && file.startsWith('store/');
    if (state === 'changed' && isAddedTo && (await lstat(join(present, file))).size) return;
    if (state !== 'same') lost.push(file);
  });
  const isOnlySent = lost.every((file) => file === PHASES) && (await isThere(join(present, PHASES)));
  return isOnlySent ? [] : lost;
}

/** Files of a merge or the like in a Mercurial repository, if it began after the restore point was taken. */
export async function begunOutsideGit(repository: Repository): Promise<string[]> {
  if (isGit(repository) || repository.files[0] === '') return [];
  const had = new Set(repository.files.map((file) => file.split('/')[0]));
  const entries = await entriesOf(repository.present).catch(() => []);
  return entries.map(({ name }) => name).filter((name) => UNDER_WAY_OUTSIDE_GIT.test(name) && !had.has(name));
}

/** Whether the present file starts with the saved file's content and only has more after it. */
async function hasOnlyGrown(copy: string, path: string): Promise<boolean> {
  const [had, has] = await Promise.all([copy, path].map((file) => readFile(file).catch(() => undefined)));
  return Boolean(had && has && has.length > had.length && has.subarray(0, had.length).equals(had));
}

async function isMissed(
  repository: Repository,
  file: string,
  refs: () => Promise<ReadonlySet<string>>,
): Promise<boolean> {
  const { present, saved, isDeleted } = repository;
  const branch = /^logs\/(refs\/(heads|remotes)\/.+)/.exec(file)?.[1];
  if (branch && isDeleted?.(branch) && !(await refs()).has(branch)) return false;
  // git can't have a log of "shop/prices" beside a branch "shop"
  if (branch && [...(await refs())].some((other) => branch.startsWith(`${other}/`))) return false;
  // the "reftable" format has the logs and the branches in files of its own
  const isElsewhere = /^(logs|reftable)\//.exec(file);
  if (isElsewhere && canAsk(repository) && (await isThere(join(present, CHECKOUT))))
    if ((isElsewhere[1] === 'logs') === (await hasNewerBranches(present))) return false;
  if (file === 'logs/refs/stash') return !canAsk(repository);
  if (file === 'shallow') return !canAsk(repository) || !(await hasEarlierCommits(repository));
  if (file === 'objects/info/alternates') return leadsToObjects(repository, file);
  // if git works here, its own commands restore these
  if (/^(refs\/|packed-refs$)/.test(file)) return !canAsk(repository);
  if (file.startsWith('reftable/')) return !(await isThere(join(present, 'reftable/tables.list')));
  const tree = /^worktrees\/[^/]+/.exec(file)?.[0];
  if (!tree) return true;
  // the record of a second working tree only counts as lost if that tree still exists
  const place = await fileOfTree(join(saved, tree), join(present, tree));
  return Boolean(place) && isThere(dirname(place));
}

/**
 * Git's file `shallow` lists commits, and hides all that came before them. If `git fetch --depth` has made it hide more
 * since the restore point, returns the content that shows them again; empty if the file must be deleted. Undefined if
 * the file can stay as it is.
 */
export async function boundaryBack(repository: Repository): Promise<string | undefined> {
  const { present, saved } = repository;
  const [had = [], has = []] = await Promise.all(
    [saved, present].map(async (place) =>
      String(await readFile(join(place, 'shallow')).catch(() => ''))
        .split('\n')
        .filter(Boolean),
    ),
  );
  const isKnown = has.some((commit) => !had.includes(commit)) ? await objectsOf(repository) : undefined;
  if (!isKnown) return undefined;
  const ends: string[] = [];
  for (const commit of new Set([...has, ...had])) {
    const text = await gitIn(present, ['cat-file', 'commit', commit]).catch(() => '');
    const parents = (text.split('\n\n')[0] ?? '').match(/(?<=^parent )\w+$/gm) ?? [];
    const known = await Promise.all(parents.map(isKnown));
    if (known.includes(false)) ends.push(commit);
  }
  return has.every((commit) => ends.includes(commit))
    ? undefined
    : ends.map((commit) => `${commit}\n`).join('');
}

/** Whether a folder from which the repository borrowed objects still exists. Git complains if such a folder is gone. */
async function leadsToObjects({ present, saved }: Repository, file: string): Promise<boolean> {
  const folders = String(await readFile(join(saved, file)))
    .split('\n')
    .filter(Boolean);
  const found = await Promise.all(folders.map((folder) => isThere(resolve(present, 'objects', folder))));
  return found.includes(true);
}

/** Whether the commits that a shallow repository lacked have been fetched since. */
async function hasEarlierCommits({ present, saved }: Repository): Promise<boolean> {
  const ends = String(await readFile(join(saved, 'shallow'))).split('\n');
  return gitIn(present, ['rev-list', '--quiet', ...ends.filter(Boolean)]).then(
    () => true,
    () => false,
  );
}

async function hasAll(objects: ObjectStore, index: Buffer, digits: number): Promise<boolean> {
  for (const name of namesIn(index, digits)) if (!(await objects.has(name))) return false;
  return true;
}

export async function digitsOf({ saved }: Repository): Promise<number> {
  const config = String(await readFile(join(saved, 'config')).catch(() => ''));
  return /objectformat\s*=\s*sha256/i.test(config) ? 64 : 40;
}

/**
 * Compares what is staged or being merged with the saved state. If another commit is checked out by now, the saved
 * state wouldn't fit, so the present one stays; only an index that is missing or that git can't read is still replaced,
 * and git ignores changes to the same files again (`ignored`).
 */
export async function underWay(repository: Repository, compared?: Awaited<ReturnType<typeof compareIndex>>) {
  const { files, present, saved } = repository;
  const nothing: { gone: string[]; come: string[]; ignored: Order[] } = { gone: [], come: [], ignored: [] };
  const indexes = files.filter((file) => INDEX.test(file));
  const index = compared ?? (await compareIndex(saved, present));
  if (index === 'lost') return { ...nothing, gone: indexes };
  if (!(await isAtSameCommit(saved, present))) {
    const ignored = await ignoredBack(repository);
    // a file that an agent has let git leave out of the folder may not come back, and would then look deleted
    return { ...nothing, ignored: ignored.filter(([args]) => !args.includes('--no-skip-worktree')) };
  }
  const gone: string[] = index === 'same' ? [] : indexes;
  const others = files.filter((file) => UNDER_WAY.test(file) && !INDEX.test(file));
  for (const file of others) if ((await compare(repository, file)) !== 'same') gone.push(file);
  const had = new Set(others.map((file) => file.split('/')[0]));
  const entries = await entriesOf(present);
  const come = entries.map(({ name }) => name).filter((name) => UNDER_WAY.test(name) && !INDEX.test(name));
  return { ...nothing, gone, come: come.filter((name) => !had.has(name)) };
}

async function compare({ saved, present, savedAt }: Repository, file: string) {
  const [copy, path] = [join(saved, file), join(present, file)];
  const [had, has] = [await stat(copy), await unlessMissing(lstat(path))];
  if (!has) return 'missing';
  if (!has.isFile() || has.size !== had.size) return 'changed';
  const isUntouched = isSameTime(had, has) && has.ctimeMs < savedAt;
  return isUntouched || (await sha256File(copy)) === (await sha256File(path)) ? 'same' : 'changed';
}

/**
 * Compares a branch's log with the saved one: it is often the only way back to a lost commit. Old lines don't count,
 * because git drops them itself.
 */
export async function logsOf({ present, saved }: Repository, file: string) {
  const [had = [], has = []] = await Promise.all(
    [saved, present].map(async (place) => String(await readFile(join(place, file))).split(/(?<=\n)/)),
  );
  const known = new Set(has);
  const isRecent = (line: string) =>
    Number(/> (\d+) [^\t]*(\t|$)/.exec(line)?.[1]) * 1000 > Date.now() - LOGGED_MS;
  const isBroken = has.some((line) => line && stepIn(line) === line);
  return { had, has, lost: isBroken || had.some((line) => !known.has(line) && isRecent(line)) };
}

/** The two commits of a log line. The line's text and time may differ between two versions of the log. */
export const stepIn = (line: string) => /^\w+ \w+/.exec(line)?.[0] ?? line;

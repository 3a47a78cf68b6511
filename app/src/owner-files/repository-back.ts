/** Brings back what a repository has lost or an agent has changed in it. What the owner has committed since stays. */
import { basename, dirname, join, sep } from 'node:path';
import { atomicCopy, atomicWrite } from '../foundation/atomic-write.ts';
import { entriesOf, mkdir, readFile, rm } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { dropJournals, isDatabase, JOURNALS } from './databases.ts';
import { discard } from './discard.ts';
import { headOf, isAtSameCommit, runSteps, stepsBack } from './git-history.ts';
import { gitIn, ignoredBack, makeWhole } from './git.ts';
import { isSound, type ObjectStore } from './pack-index.ts';
import type { Difference, Saved } from './point-store.ts';
import { noteRestoredRefs } from './recorded-losses.ts';
import {
  repositoriesIn,
  isCheckout,
  knownSince,
  isAlive,
  leaveOutClosed,
  canAsk,
  type Repository,
  isGit,
  lostFiles,
  begunOutsideGit,
  boundaryBack,
  inTree,
  underWay,
  digitsOf,
  unreadableRefs,
  objectsOf,
  BRANCH_LOG,
  logsOf,
  stepIn,
} from './repositories.ts';
import { checkoutMark, filesBelow } from './repository-marks.ts';
import { lacksStaged, stashStaged } from './stash-staged.ts';
import type { ChangedMark, MovedRef } from './step-changes.ts';

/**
 * The commit on which the last merge, reset or the like began. Most git commands that change the checkout write it, so
 * it comes back with the checkout but isn't compared.
 */
const EARLIER_HEAD = 'ORIG_HEAD';

/** Indexes that git trusts without checking them against the objects. A restore deletes them; git makes them again. */
const SHORTCUT = /^(commit-graph.*|multi-pack-index.*|.*\.(bitmap|rev))$/;

/**
 * Restores a repository or its checkout; `rel` is the path that stands for one of the two. Its settings have been
 * restored already. When only the repository is restored, a sound checkout stays as it is.
 */
export async function bringBackRepository(saved: Saved, difference: Difference, bringsAll = false) {
  const { rel } = difference;
  const all = repositoriesIn(saved);
  const hasCheckout = isCheckout(saved.point, rel);
  const repository = all.find((each) => each.rel === (hasCheckout ? dirname(rel) : rel));
  if (!repository) return bringBackTree(saved, dirname(rel));
  if (!(await leaveOutClosed(repository)).isClear) throw new Error("parts of it can't be read");
  Object.assign(repository, await knownSince(saved, repository));
  if (bringsAll || difference.isDeletedByOwner) delete repository.isDeleted;
  let moved: MovedRef[] = [];
  if (await isAlive(repository)) moved = await bringBackParts(repository, hasCheckout, difference);
  else await bringBackWhole(saved, all, repository);
  if (canAsk(repository)) await noteRestoredRefs(repository.present, moved, saved.point.owner_id);
}

/** Brings back a missing repository, with the repositories inside it. */
async function bringBackWhole({ point, folder }: Saved, all: Repository[], { rel, present }: Repository) {
  if (await isThere(present)) await discard(present);
  const inside = (other: string) => other === rel || other.startsWith(rel + sep);
  for (const { rel: below } of point.folders ?? [])
    if (inside(below)) await mkdir(join(folder, below), { recursive: true });
  for (const each of all.filter((other) => inside(other.rel)))
    for (const file of each.files) if (!file.endsWith('.lock')) await copyBack(each, file);
}

/** Brings back what a repository has lost. Returns the branches and tags that this has moved. */
async function bringBackParts(
  repository: Repository,
  hasCheckout: boolean,
  { isDamaged }: Difference,
): Promise<MovedRef[]> {
  const keepsCheckout = !hasCheckout && !isDamaged;
  for (const name of isGit(repository) ? ['objects', 'refs'] : [])
    await mkdir(join(repository.present, name), { recursive: true });
  const hasDropped = isGit(repository) && (await dropDamaged(repository));
  const lost = new Set(await lostFiles(repository));
  if ([...lost].some((file) => file.startsWith('objects/'))) await dropShortcuts(repository);
  for (const file of lost) {
    if (isGit(repository) || !(await isDatabase(join(repository.saved, file)))) continue;
    await dropJournals(join(repository.present, file));
    for (const ending of JOURNALS) if (repository.files.includes(file + ending)) lost.add(file + ending);
  }
  for (const file of lost) await copyBack(repository, file);
  for (const name of await begunOutsideGit(repository)) await discard(join(repository.present, name));
  if (!canAsk(repository)) return [];
  const boundary = await boundaryBack(repository);
  if (boundary) await atomicWrite(join(repository.present, 'shallow'), boundary, { overwrite: true });
  else if (boundary === '') await rm(join(repository.present, 'shallow'), { force: true });
  const { steps, checkout, beside } = await stepsBack(repository);
  const { moved, failure } = keepsCheckout
    ? await runSteps(repository.present, [...steps, ...beside])
    : await checkOut(repository.present, [...steps, ...checkout]);
  if (!keepsCheckout) await bringBackUnderWay(repository);
  if (await lacksStaged(repository)) await stashStaged(repository);
  if (hasDropped) await forgetDropped(repository);
  if (failure) throw failure;
  return moved;
}

/**
 * Lets git ignore changes to the files that a restore has changed (`rels`) as it did when they were saved: with
 * `git sparse-checkout` it also leaves files out of the folder. Changes to other saved files are ignored again unless the
 * owner has committed some since. Returns the changed marks of checkouts (`marks.ts`).
 */
export async function ignoreAsSaved(saved: Saved, rels: string[]): Promise<ChangedMark[]> {
  const marks: ChangedMark[] = [];
  const [changed, held] = [new Set(rels), new Set(saved.point.manifest)];
  for (const repository of repositoriesIn(saved)) {
    const { rel, present } = repository;
    const placeOf = (name: string) => join(dirname(rel), name);
    if (basename(rel) !== '.git' || !canAsk(repository) || !(await isThere(join(present, 'index')))) continue;
    if (!(await leaveOutClosed(repository)).isClear) continue;
    await makeWhole(repository.saved);
    const orders = await ignoredBack(
      repository,
      (name, isIgnored, isSame) =>
        changed.has(placeOf(name)) || (isIgnored && isSame && held.has(placeOf(name))),
    );
    if (!orders.length) continue;
    const was = await checkoutMark(present);
    for (const order of orders) await gitIn(present, ...order);
    marks.push([join(rel, 'HEAD'), await checkoutMark(present), was]);
  }
  return marks;
}

/** Restores what was checked out, staged or being merged in a second working tree; `rel` is git's folder for it. */
async function bringBackTree(saved: Saved, rel: string) {
  const repository = repositoriesIn(saved).find((each) => each.rel === dirname(dirname(rel)));
  if (!repository) return;
  Object.assign(repository, await knownSince(saved, repository));
  const tree = inTree(repository, `worktrees/${basename(rel)}`);
  const { moved, failure } = await checkOut(tree.present, (await stepsBack(tree)).checkout);
  await bringBackUnderWay(tree);
  await noteRestoredRefs(repository.present, moved, saved.point.owner_id);
  if (failure) throw failure;
}

/**
 * Runs commands that change what is checked out, and lets the index follow: the branch may have got commits since it was
 * left, so that the saved index no longer fits it.
 */
async function checkOut(present: string, steps: string[][]) {
  const { commit: before } = await headOf(present);
  const done = await runSteps(present, steps);
  const { commit: after } = await headOf(present);
  if (before && after && after !== before)
    await gitIn(present, ['read-tree', '-m', '-i', before, after]).catch(() => {}); // git refuses during a merge with conflicts
  return done;
}

/** Brings back a merge or commit in preparation. */
async function bringBackUnderWay(repository: Repository) {
  const { files, present, saved } = repository;
  const { gone, come, ignored } = await underWay(repository);
  for (const file of gone) await copyBack(repository, file);
  for (const file of come) await discard(join(present, file));
  for (const order of ignored) await gitIn(present, ...order);
  // after another merge, `ORIG_HEAD` stays as it is, because it then names the commit from before that merge
  if (files.includes(EARLIER_HEAD) && (await isAtSameCommit(saved, present)))
    await copyBack(repository, EARLIER_HEAD);
}

/** Deletes new objects and refs that can't be read: git would fail on them. Returns whether there were objects. */
async function dropDamaged(repository: Repository): Promise<boolean> {
  const { files, present } = repository;
  const saved = new Set(files);
  const isNew = (file: string) => !saved.has(file);
  const objects = (await filesBelow(present, 'objects')).filter(isNew);
  const isSha256 = (await digitsOf(repository)) === 64;
  const damaged = new Set<string>();
  for (const file of objects) {
    if (await isSound(join(present, file), isSha256)) continue;
    const pack = file.replace(/\.[^.]*$/, '');
    for (const other of objects) if (other === file || other.startsWith(`${pack}.`)) damaged.add(other);
  }
  for (const file of damaged) await discard(join(present, file));
  const refs = (await filesBelow(present, 'refs')).filter(isNew);
  for (const file of await unreadableRefs(repository, refs)) await discard(join(present, file));
  return damaged.size > 0;
}

/**
 * Removes lines with missing objects from the branches' logs, and makes missing objects that describe folders ("trees")
 * again: git would go on complaining of them. Commits that lost only some of their files stay: they may be the owner's,
 * and the rest can still be read.
 */
async function forgetDropped(repository: Repository) {
  const { present } = repository;
  const isKnown = await objectsOf(repository);
  const logs = [...(await filesBelow(present, 'logs')), ...(await filesBelow(present, 'worktrees'))];
  for (const file of logs.filter((name) => BRANCH_LOG.test(name))) {
    const lines = String(await readFile(join(present, file))).split(/(?<=\n)/);
    const kept: string[] = [];
    for (const line of lines) if (await leadsOn(line, isKnown)) kept.push(line);
    if (kept.length < lines.length)
      await atomicWrite(join(present, file), kept.join(''), { overwrite: true });
  }
  // makes missing objects of folders again, as the index lists them. During a merge with conflicts git refuses, but
  // makes them when the merge ends
  await gitIn(present, ['write-tree', '--missing-ok']).catch(() => {});
}

async function dropShortcuts({ present }: Repository) {
  for (const folder of ['objects/info', 'objects/pack'].map((name) => join(present, name)))
    for (const { name } of await entriesOf(folder).catch(() => []))
      if (SHORTCUT.test(name)) await rm(join(folder, name), { recursive: true, force: true });
}

/** The saved log, with those lines that were added since and whose commits exist. */
async function mergedLog(repository: Repository, file: string): Promise<string> {
  const { had, has } = await logsOf(repository, file);
  const isKnown = await objectsOf(repository);
  const listed = new Set(had.map(stepIn));
  const merged = [...had];
  for (const line of has) {
    if (!listed.has(stepIn(line)) && (await leadsOn(line, isKnown))) merged.push(line);
  }
  return merged.join('');
}

/** Whether the two commits of a log line exist. The first line of a log has zeros for the earlier one. */
async function leadsOn(line: string, isKnown: ObjectStore['has']): Promise<boolean> {
  const [from = '', to = ''] = line.split(' ');
  return (await isKnown(to)) && (/^0+$/.test(from) || isKnown(from));
}

async function copyBack(repository: Repository, file: string) {
  const { present, saved } = repository;
  const path = join(present, file);
  await mkdir(dirname(path), { recursive: true });
  if (BRANCH_LOG.test(file) && (await isThere(path)))
    return atomicWrite(path, await mergedLog(repository, file), { overwrite: true });
  await atomicCopy(join(saved, file), path);
}

/** The permissions, group and time of folders, which a restore brings back too. */
import type { Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { chmod, entriesOf, lstat, mkdir, stat, utimes } from '../foundation/exact-names.ts';
import { attributesOf, giveAttributes, holdsAttributes } from '../foundation/file-attributes.ts';
import { errorCode, isFolder, isThere, unlessMissing } from '../foundation/file-errors.ts';
import { isAfter, isSameTime, repositoryAmong, type SurveyedFolder } from './folder-survey.ts';
import { giveTo, isMarkedSo, isOwnedSo } from './other-owners.ts';
import { noted, savedCopy, type Checkpoint, type Difference, type Saved } from './point-store.ts';
import { isSameState } from './step-changes.ts';

const MODE = 0o7777;
/**
 * The name of the saved folder itself in lists of differences and failures. In the restore point, its path is empty.
 */
const ITSELF = '.';

/** Existing folders whose permissions, access lists or tags differ from the restore point. */
export async function foldersThatDiffer({ point, folder }: Saved): Promise<Difference[]> {
  const differences: Difference[] = [];
  const isMarked = await markedAsSaved({ point, folder });
  const repositoryOf = repositoryAmong(point.repositories);
  for (const saved of point.folders ?? []) {
    if (repositoryOf(saved.rel)) continue;
    const path = join(folder, saved.rel);
    const present = await lstat(path).catch(() => undefined);
    if (present?.isDirectory() && !(isAlike(path, present, saved) && isMarked(saved, present)))
      differences.push({ rel: saved.rel || ITSELF, does: 'replace' });
  }
  return differences;
}

export async function bringBackFolder({ point, folder }: Saved, rel = ITSELF) {
  const path = join(folder, rel);
  await makeFolder(point, path);
  const saved = point.folders?.find((each) => (each.rel || ITSELF) === rel);
  if (saved) await setPermissions(path, saved, point);
}

/** Makes the missing folders above a file, if the restore point lists these folders, with their saved permissions. */
export async function bringBackFoldersAbove(saved: Saved, rel: string) {
  const missing: string[] = [];
  for (let parent = dirname(rel); !missing.includes(ITSELF); parent = dirname(parent)) {
    if (await isThere(join(saved.folder, parent))) break;
    missing.unshift(parent);
  }
  for (const parent of missing)
    if (saved.point.folders?.some((folder) => (folder.rel || ITSELF) === parent))
      await bringBackFolder(saved, parent);
}

/** Makes a folder and those above it. Until `settleFolders` sets their permissions, only this account has access. */
export async function makeFolder({ folders }: Checkpoint, path: string) {
  if (!isFolder(path)) await mkdir(path, { recursive: true, ...(folders && { mode: 0o700 }) });
}

/**
 * Maps the paths of folders that are accessible for a while to the number of tasks that need this now, and to the mode
 * to set afterwards.
 */
const opened = new Map<string, { users: number; mode: number }>();

/** A folder's own mode, even while another mode makes the folder accessible. */
export const modeOf = (path: string, present: Pick<SurveyedFolder, 'mode'>) =>
  opened.get(path)?.mode ?? present.mode & MODE;

/** Makes a folder, or the nearest existing one above it, writable while `work` runs. */
export async function inOpenFolder<Result>(wanted: string, work: () => Promise<Result>): Promise<Result> {
  let path = wanted;
  while (path !== dirname(path) && !(await isThere(path).catch(() => true))) path = dirname(path);
  const close = await openFor(path, 0o300);
  return work().finally(close);
}

/** Makes folders readable while `work` runs: after `chmod -R 644` not even their owner can see what is in them. */
export async function withFoldersOpen<Result>(
  folder: string,
  rels: Iterable<string>,
  work: () => Promise<Result>,
): Promise<Result> {
  const closings: (() => Promise<void>)[] = [];
  try {
    // outer folders first, because inner ones can only be reached through them
    for (const rel of [...rels].sort((a, b) => a.length - b.length))
      closings.push(await openFor(join(folder, rel), 0o500));
    return await work();
  } finally {
    for (const close of closings.reverse()) await close();
  }
}

/** If this account owns the folder but lacks `rights`, gives it all rights there. The returned function undoes this. */
async function openFor(path: string, rights: number): Promise<() => Promise<void>> {
  const found = await lstat(path).catch(() => undefined);
  const isOwn = found?.isDirectory() && found.uid === process.getuid?.();
  const known = opened.get(path) ?? { users: 0, mode: (found?.mode ?? 0) & MODE };
  if (!isOwn || (known.mode & rights) === rights) return async () => {};
  opened.set(path, known);
  known.users++;
  // if the mode can't be changed, the work itself reports an error
  const isOpen = await chmod(path, known.mode | 0o700).then(
    () => true,
    () => false,
  );
  return async () => {
    if (--known.users) return;
    opened.delete(path);
    // another account may have the folder by now
    const tell = (failure: Error) => console.error(`a folder kept another mode: ${failure.message}`);
    if (isOpen) await unlessMissing(chmod(path, known.mode)).catch(tell);
  };
}

/**
 * Sets the saved permissions and times of all folders except those for which `isKept` is true. The last step of a
 * restore, since each changed file gives its folder a new time. Returns the failures, each with its reason.
 */
export async function settleFolders({ point, folder }: Saved, isKept: (rel: string) => boolean) {
  const failed: string[] = [];
  const isMarked = await markedAsSaved({ point, folder });
  const holdsSaved = holdingAsSaved({ point, folder });
  const deepestFirst = [...(point.folders ?? [])].sort((a, b) => b.rel.length - a.rel.length);
  for (const saved of deepestFirst) {
    const path = join(folder, saved.rel);
    try {
      const present = await lstat(path).catch(() => undefined);
      if (!present?.isDirectory() || isKept(saved.rel || ITSELF)) continue;
      if (!isAlike(path, present, saved) || !isMarked(saved, present))
        await setPermissions(path, saved, point);
      const isOwn = !process.getuid?.() || present.uid === process.getuid(); // only a folder's owner can set its time
      if (isOwn && !isSameTime(present, saved) && (await holdsSaved(saved.rel)))
        await utimes(path, saved.mtimeMs / 1000, saved.mtimeMs / 1000);
    } catch (failure) {
      failed.push(`${saved.rel || ITSELF}: ${errorCode(failure)}`);
    }
  }
  return failed;
}

/**
 * Returns a test: whether a folder has its saved content again, except what couldn't be restored, and nothing else.
 * Only then may it get its old time: programs for mail look for new e-mails only in folders whose time has changed.
 */
function holdingAsSaved({ point, folder }: Saved) {
  const { manifest = [], history = [], excluded = [], remade = [] } = point;
  const { links = [], pipes = [], folders = [] } = point;
  const others = [...links, ...pipes, ...folders].flatMap(({ rel }) => rel || []);
  const names = new Map<string, string[]>();
  for (const rel of [...manifest, ...history, ...excluded, ...remade, ...others]) {
    if (names.has(dirname(rel))) names.get(dirname(rel))!.push(basename(rel));
    else names.set(dirname(rel), [basename(rel)]);
  }
  const notCopied = new Set([...excluded, ...remade]);
  return async (place: string): Promise<boolean> => {
    const missing = new Set(names.get(place || ITSELF));
    for (const { name, isFolder } of await entriesOf(join(folder, place))) {
      const rel = join(place, name);
      if (!missing.delete(name)) return false;
      const copy = isFolder ? undefined : await unlessMissing(stat(savedCopy(point.id, rel)));
      if (copy && !isSameState(copy, await lstat(join(folder, rel)))) return false;
    }
    return [...missing].every((name) => notCopied.has(join(place, name)));
  };
}

async function setPermissions(path: string, wanted: SurveyedFolder, point: Checkpoint) {
  const { folder_attributes } = point;
  const present = folder_attributes && (await attributesOf([path])).get(path);
  const attributes = isStillThere(wanted, await lstat(path), point)
    ? present
    : noted(folder_attributes, wanted.rel);
  if (!holdsAttributes(present, attributes)) await giveAttributes(path, attributes ?? {});
  await giveTo(path, wanted, attributes, async (mode) => {
    const known = opened.get(path);
    if (known) known.mode = mode;
    else await chmod(path, mode);
  });
}

/**
 * Whether this is the saved folder itself and not another one that was made in its place. It keeps its access lists and
 * tags: the owner may have let others in since, and nothing tells who has changed these.
 */
const isStillThere = ({ inode }: SurveyedFolder, { ino, birthtimeMs }: Stats, { at_ms }: Checkpoint) =>
  inode === ino && !isAfter(birthtimeMs, at_ms); // a new folder may get the number of a deleted one

/** Returns a test: whether a folder has the access lists and tags that a restore would give it. */
async function markedAsSaved({ point, folder }: Saved) {
  const { folders = [], folder_attributes: saved } = point;
  const present = saved && (await attributesOf(folders.map(({ rel }) => join(folder, rel))));
  return (owned: SurveyedFolder, now: Stats) =>
    !saved ||
    isStillThere(owned, now, point) ||
    isMarkedSo(owned, now, noted(saved, owned.rel), present?.get(join(folder, owned.rel)));
}

const isAlike = (path: string, present: Stats, saved: SurveyedFolder) =>
  isOwnedSo(saved, { mode: modeOf(path, present), uid: present.uid, gid: present.gid });

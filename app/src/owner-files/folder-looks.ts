/** Who may enter a folder, which group it belongs to, and its time: a restore brings these back too. */
import type { Stats } from 'node:fs';
import { dirname, join } from 'node:path';
import { chmod, lstat, mkdir, utimes } from '../foundation/exact-names.ts';
import { attributesOf, giveAttributes, holdsAttributes } from '../foundation/file-attributes.ts';
import { errorCode, isThere, unlessMissing } from '../foundation/file-errors.ts';
import { isSameTime, repositoryAmong, type SurveyedFolder } from './folder-survey.ts';
import { giveTo, isMarkedSo, isOwnedSo } from './other-owners.ts';
import { noted, type Checkpoint, type Difference, type Saved } from './point-store.ts';

const MODE = 0o7777;
/** How the saved folder itself is listed. */
const ITSELF = '.';

/** Folders that are missing are no part of it. */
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

export async function bringBackFolder({ point, folder }: Saved, rel: string) {
  const path = join(folder, rel);
  await makeFolder(point, path);
  const saved = point.folders?.find((each) => (each.rel || ITSELF) === rel);
  if (saved) await setLooks(path, saved, point);
}

/** With those above it. Until `settleFolders` a new one is open to nobody else. */
export function makeFolder({ folders }: Checkpoint, path: string) {
  return mkdir(path, { recursive: true, ...(folders && { mode: 0o700 }) });
}

/** How many are at work in each folder that was opened for it, and the mode that it gets back. */
const opened = new Map<string, { users: number; mode: number }>();

const modeOf = (path: string, present: Pick<SurveyedFolder, 'mode'>) =>
  opened.get(path)?.mode ?? present.mode & MODE;

/**
 * In a folder in which its owner may not write, nothing could come or go: it is opened while `work` runs. Where the folder
 * is missing that holds for the one in which it will be made.
 */
export async function inOpenFolder<Result>(wanted: string, work: () => Promise<Result>): Promise<Result> {
  let path = wanted;
  while (path !== dirname(path) && !(await isThere(path).catch(() => true))) path = dirname(path);
  const close = await openFor(path, 0o300);
  return work().finally(close);
}

/**
 * A command such as `chmod -R 644` closes folders to their owner too, and then nobody can tell what is in them: those among
 * the `rels` are open while `work` runs.
 */
export async function withFoldersOpen<Result>(
  folder: string,
  rels: Iterable<string>,
  work: () => Promise<Result>,
): Promise<Result> {
  const closings: (() => Promise<void>)[] = [];
  try {
    // those above come first
    for (const rel of [...rels].sort((a, b) => a.length - b.length))
      closings.push(await openFor(join(folder, rel), 0o500));
    return await work();
  } finally {
    for (const close of closings.reverse()) await close();
  }
}

/** Opens the folder unless its owner has these `rights` there. The answer closes it again. */
async function openFor(path: string, rights: number): Promise<() => Promise<void>> {
  const found = await lstat(path).catch(() => undefined);
  const isOwn = found?.isDirectory() && found.uid === process.getuid?.();
  const known = opened.get(path) ?? { users: 0, mode: (found?.mode ?? 0) & MODE };
  if (!isOwn || (known.mode & rights) === rights) return async () => {};
  opened.set(path, known);
  known.users++;
  // on a disk that takes no change the work itself says what fails
  const isOpen = await chmod(path, known.mode | 0o700).then(
    () => true,
    () => false,
  );
  return async () => {
    if (--known.users) return;
    opened.delete(path);
    if (isOpen) await unlessMissing(chmod(path, known.mode));
  };
}

/**
 * The last step of a restore, since every file that comes or goes gives its folder another time. `isKept` are those that
 * the owner wants as they are. Answers what failed, each with its reason.
 */
export async function settleFolders({ point, folder }: Saved, isKept: (rel: string) => boolean) {
  const failed: string[] = [];
  const isMarked = await markedAsSaved({ point, folder });
  const deepestFirst = [...(point.folders ?? [])].sort((a, b) => b.rel.length - a.rel.length);
  for (const saved of deepestFirst) {
    const path = join(folder, saved.rel);
    try {
      const present = await lstat(path).catch(() => undefined);
      if (!present?.isDirectory() || isKept(saved.rel || ITSELF)) continue;
      if (!isAlike(path, present, saved) || !isMarked(saved, present)) await setLooks(path, saved, point);
      const isOwn = !process.getuid?.() || present.uid === process.getuid(); // nobody else can set its time
      if (isOwn && !isSameTime(present, saved))
        await utimes(path, saved.mtimeMs / 1000, saved.mtimeMs / 1000);
    } catch (failure) {
      failed.push(`${saved.rel || ITSELF}: ${errorCode(failure)}`);
    }
  }
  return failed;
}

async function setLooks(path: string, wanted: SurveyedFolder, { folder_attributes }: Checkpoint) {
  const present = folder_attributes && (await attributesOf([path])).get(path);
  const saved = noted(folder_attributes, wanted.rel);
  if (!holdsAttributes(present, saved)) await giveAttributes(path, saved ?? {});
  await giveTo(path, wanted, saved, async (mode) => {
    const known = opened.get(path);
    if (known) known.mode = mode;
    else await chmod(path, mode);
  });
}

/** Answers whether a folder has the access lists and tags that it had. */
async function markedAsSaved({ point, folder }: Saved) {
  const { folders = [], folder_attributes: saved } = point;
  const present = saved && (await attributesOf(folders.map(({ rel }) => join(folder, rel))));
  return (owned: SurveyedFolder, now: Stats) =>
    !saved || isMarkedSo(owned, now, noted(saved, owned.rel), present?.get(join(folder, owned.rel)));
}

const isAlike = (path: string, present: Stats, saved: SurveyedFolder) =>
  isOwnedSo(saved, { mode: modeOf(path, present), uid: present.uid, gid: present.gid });

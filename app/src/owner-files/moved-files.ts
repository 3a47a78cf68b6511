/** Keeps a restore from destroying the owner's files that have other names by now, and from bringing them back twice. */
import { basename, join } from 'node:path';
import { lstat, lstatSync, stat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { haveMovedLines } from './moved-lines.ts';
import { versionOf } from './agents-changes.ts';
import type { OwnersChanges } from './owners-changes.ts';
import { savedCopy } from './point-store.ts';
import { namedAnew, type Renamed } from './renamed-files.ts';
import type { Restorable } from './restorable.ts';
import { compareBytes } from './saved-file-state.ts';

/**
 * Marks files that an agent renamed and the owner then deleted, such as blurred photos. They stay unmarked if they are
 * still in the folder, since the owner has only renamed them too.
 */
export async function markDeleted(
  { point, folder }: Restorable,
  files: PlannedFile[],
  owners: OwnersChanges,
) {
  const gone = files.filter(
    ({ rel, does, yours }) => does !== 'remove' && !yours && owners.goneAfterMove.has(join(folder, rel)),
  );
  if (!gone.length) return;
  const present = new Set<string>();
  for (const { rel, does } of files) {
    const found = does === 'remove' && (await unlessMissing(lstat(join(folder, rel))));
    if (found) present.add(versionOf(found));
  }
  for (const file of gone) {
    const saved = await unlessMissing(stat(savedCopy(point.id, file.rel)));
    if (saved && !present.has(versionOf(saved))) file.yours = 'yes';
  }
}

/**
 * Marks files with the content of one that may not come back, since the owner has put another in its place or deleted
 * it. An agent moved last month's report to the archive, for example, before the owner wrote this month's, and may have
 * changed it there. `movedAway` has copies of such files that are newer than the restore point.
 */
export async function keepMovedVersions(
  { point, folder }: Restorable,
  files: PlannedFile[],
  {
    newer,
    movedAway,
    owners,
  }: { newer: ReadonlyMap<string, string>; movedAway: string[]; owners: OwnersChanges },
) {
  if (!movedAway.length && !newer.size && !files.some(({ yours }) => yours)) return;
  const isSaved = new Set(point.manifest);
  const digestOf = digestsOnce();
  const back = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  const comesBack = await bySize(back.map(({ rel }) => newer.get(rel) ?? savedCopy(point.id, rel)));
  const staying: string[] = [];
  async function stays(copy: string) {
    const size = await sizeOf(copy);
    // the owner may only have renamed the file before an agent moved it, as mail programs do with letters that were read
    for (const other of comesBack.get(size) ?? [])
      if ((await digestOf(other)) === (await digestOf(copy))) return;
    if (size) staying.push(copy);
  }
  for (const copy of movedAway) await stays(copy);
  for (const { rel, yours } of files) {
    const [copy, later] = [savedCopy(point.id, rel), newer.get(rel)];
    const isReplaced = later ? (await compareBytes(copy, later)) === 'changed' : yours;
    if (isReplaced && isSaved.has(rel)) await stays(copy);
  }
  const taken = staying.length ? files.filter(({ does, yours }) => does !== 'recreate' && !yours) : [];
  const present = new Map(taken.map((file) => [join(folder, file.rel), file]));
  const placesBySize = await bySize([...present.keys()]);
  // the list grows meanwhile: if letters or scans were numbered anew, each stands in the place of another one
  for (const copy of staying) {
    for (const place of placesBySize.get(await sizeOf(copy)) ?? []) {
      const file = present.get(place)!;
      if (file.yours || (await digestOf(copy)) !== (await digestOf(place))) continue;
      file.yours = 'maybe';
      if (isSaved.has(file.rel)) await stays(savedCopy(point.id, file.rel));
    }
  }
  for (const [place, file] of present)
    if (!file.yours && file.does === 'remove' && (await owners.hadContentOf(staying, place)))
      file.yours = 'maybe';
}

export const sizeOf = async (path: string) => (await unlessMissing(lstat(path)))?.size ?? 0;

/** Sorts paths by the sizes of their files. Leaves out empty and missing ones. */
export async function bySize(paths: string[]): Promise<Map<number, string[]>> {
  const sorted = new Map<number, string[]>();
  for (const path of paths) {
    const size = await sizeOf(path);
    if (sorted.has(size)) sorted.get(size)!.push(path);
    else if (size) sorted.set(size, [path]);
  }
  return sorted;
}

/** Returns a function that gives a file's digest, and reads each file only once. */
export function digestsOnce(): (path: string) => Promise<string> {
  const digests = new Map<string, Promise<string>>();
  return (path) => {
    const digest = digests.get(path) ?? sha256File(path);
    digests.set(path, digest);
    return digest;
  };
}

/** Marks files with lines that an agent has moved there from a file that may not come back: see `moved-lines.ts`. */
export async function keepMovedLines(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  const isSaved = new Set(point.manifest);
  const versionsOf = (file: PlannedFile) => ({
    file,
    present: join(folder, file.rel),
    saved: isSaved.has(file.rel) ? savedCopy(point.id, file.rel) : '',
  });
  const all = files.filter(({ rel, does }) => does !== 'recreate' && !newer.has(rel)).map(versionsOf);
  const staying = all.filter(({ file, saved }) => file.yours && saved);
  const taken = all.filter(({ file }) => !file.yours);
  for (const { file } of await haveMovedLines(taken, staying)) file.yours = 'maybe';
}

/** Marks files that an agent has made or renamed if a file that stays calls them by their new names: see `renamed-files.ts`. */
export async function keepNewNames(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  // an agent's new file that only may be the owner's names nothing for the owner
  const isOwners = ({ does, yours }: PlannedFile) => yours === 'yes' || (yours && does === 'replace');
  const staying = files.filter((file) => isOwners(file) && file.does !== 'recreate' && !newer.has(file.rel));
  const gone = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  const made = staying.length ? files.filter(({ does, yours }) => does === 'remove' && !yours) : [];
  if (!made.length) return;
  const copyOf = ({ rel }: PlannedFile) => newer.get(rel) ?? savedCopy(point.id, rel);
  const sizesOfMade = await bySize(made.map(({ rel }) => join(folder, rel)));
  const sizesOfGone = await bySize(gone.map(copyOf));
  /** The files that come back, by their content. In a sound project, hundreds may be the same silence. */
  const back = new Map<string, PlannedFile[]>();
  for (const file of gone) {
    if (!sizesOfMade.has(await sizeOf(copyOf(file)))) continue;
    const digest = await sha256File(copyOf(file));
    if (back.has(digest)) back.get(digest)!.push(file);
    else back.set(digest, [file]);
  }
  const renamed: (Renamed & { files: PlannedFile[] })[] = [];
  for (const file of made) {
    const place = join(folder, file.rel);
    const alike = sizesOfGone.has(await sizeOf(place)) ? (back.get(await sha256File(place)) ?? []) : [];
    const sameName = alike.findIndex(({ rel }) => basename(rel) === basename(file.rel));
    const [old] = alike.splice(Math.max(0, sameName), 1);
    // one that has no equal may be a smaller picture, for example, or a document in another format
    renamed.push({ from: old?.rel ?? '', to: file.rel, files: old ? [old, file] : [file] });
  }
  const isSaved = new Set(point.manifest);
  for (const { rel } of renamed.length ? staying : []) {
    const saved = isSaved.has(rel) ? savedCopy(point.id, rel) : '';
    const versions = { present: join(folder, rel), saved, folder };
    for (const { files } of await namedAnew(renamed, versions))
      for (const file of files) file.yours = 'maybe';
  }
}

/**
 * Offers to bring back files whose names are taken by others since an agent deleted them: a scanner, for example, numbers
 * its files anew. They would come back as "scan (2).pdf". The owner is asked, since the other file may also be the same
 * one made again, such as a page of a website. Those in `unsure` come back unasked, since they may be the owner's
 * latest. Leaves out files whose content stays under another name.
 */
export async function offerBeside(
  { point, folder }: Restorable,
  files: PlannedFile[],
  {
    newer,
    displaced,
    unsure,
  }: { newer: Map<string, string>; displaced: ReadonlyMap<string, string>; unsure: ReadonlySet<string> },
) {
  const isSaved = new Set(point.manifest);
  const staying = displaced.size ? files.filter(({ does, yours }) => does === 'remove' && yours) : [];
  const sizes = new Map(staying.map(({ rel }) => [rel, lstatSync(join(folder, rel))?.size]));
  const digestOf = digestsOnce();
  for (const [rel, copy] of displaced) {
    const { size = 0 } = (await unlessMissing(stat(copy))) ?? {};
    const hasContent = async (other: string) =>
      lstatSync(join(folder, other))?.size === size &&
      (await digestOf(copy)) === (await digestOf(join(folder, other)));
    const alike = [...sizes].flatMap(([other, otherSize]) => (otherSize === size ? other : []));
    if (!size) continue;
    let beside = '';
    for (let count = 2; !beside; count++) {
      const path = numberedName(rel, count);
      const isTaken = isSaved.has(path) || newer.has(path) || (await isThere(join(folder, path)));
      if (!isTaken || (await hasContent(path))) beside = path;
    }
    const known = files.findIndex((file) => file.rel === beside && file.does === 'remove');
    if (known >= 0) files.splice(known, 1); // an earlier restore has brought it back already
    if ((await isThere(join(folder, beside))) || (await anyOf(alike, hasContent))) continue;
    newer.set(beside, copy);
    files.push({ rel: beside, does: 'recreate', seen: '', ...(!unsure.has(rel) && { yours: 'maybe' }) });
  }
}

export async function anyOf<Item>(items: Item[], test: (item: Item) => Promise<boolean>): Promise<boolean> {
  for (const item of items) if (await test(item)) return true;
  return false;
}

/** Keeps a restore from destroying files of the owner that have other names by now, or bringing them back twice. */
import { basename, join } from 'node:path';
import { lstat, lstatIfThere, lstatSync, readMiddle, stat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { deletedByAgents, versionOf } from './agents-changes.ts';
import { mayHold, withMovedLines, withOnlyLetters } from './only-copies.ts';
import type { OwnersChanges } from './owners-changes.ts';
import { isOfUndo, savedCopy, type Saved } from './point-store.ts';
import { calledBeside, namedAnew, type Renamed } from './renamed-files.ts';
import type { Restorable } from './restorable.ts';
import { compareBytes } from './saved-file-state.ts';

/** If at least this many files have the same size, those with other bytes in the middle are left out first. */
const SEVERAL = 5;
const MIDDLE_BYTES = 512;

/**
 * Marks files that an agent renamed and the owner then deleted, such as blurred photos. Files that are still in the
 * folder under another name stay unmarked, since the owner has only renamed them too.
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
 * Marks files with the content of a file that the restore doesn't bring back, since the owner has deleted it or put
 * another in its place. An agent moved last month's report to the archive, for example, before the owner wrote this
 * month's, and may have changed it there. `movedAway` has copies of such files that are newer than the restore point.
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
  const back = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  const digestOf = digestsOnce();
  const copies = back.map(({ rel }) => newer.get(rel) ?? savedCopy(point.id, rel));
  const comesBackAs = await sameContentAmong(copies, digestOf);
  const staying: string[] = [];
  async function stays(copy: string) {
    // the owner may have renamed the file before an agent moved it, as mail programs do with letters that were read
    if ((await sizeOf(copy)) && !(await comesBackAs(copy)).length) staying.push(copy);
  }
  for (const copy of movedAway) await stays(copy);
  for (const { rel, yours } of files) {
    const [copy, later] = [savedCopy(point.id, rel), newer.get(rel)];
    const isReplaced = later ? (await compareBytes(copy, later)) === 'changed' : yours;
    if (isReplaced && isSaved.has(rel)) await stays(copy);
  }
  const taken = staying.length ? files.filter(({ does, yours }) => does !== 'recreate' && !yours) : [];
  const present = new Map(taken.map((file) => [join(folder, file.rel), file]));
  const placesOf = await sameContentAmong([...present.keys()], digestOf);
  // `stays` adds to this list during the loop: the saved version of a marked file doesn't come back, so a file that has
  // this content now must stay too
  for (const copy of staying) {
    for (const place of await placesOf(copy)) {
      const file = present.get(place)!;
      if (file.yours) continue;
      file.yours = 'maybe';
      if (isSaved.has(file.rel)) await stays(savedCopy(point.id, file.rel));
    }
  }
  for (const [place, file] of present)
    if (!file.yours && file.does === 'remove' && (await owners.hadContentOf(staying, place)))
      file.yours = 'maybe';
}

const sizeOf = async (path: string) => (await unlessMissing(lstatIfThere(path)))?.size ?? 0;

/**
 * Returns a function that finds those of the files `paths` that have the same content as a given file. Empty files
 * don't count. Only files of the same size are read. If there are several, as a camera may make thousands, only those
 * are read whole that have the same bytes in the middle.
 */
export async function sameContentAmong(paths: string[], digestOf = digestsOnce()) {
  const bySize = await sortedBy(sizeOf, paths);
  const [withMiddle, withDigest] = [sharing(middleOf), sharing(digestOf)];
  return async (path: string): Promise<string[]> => {
    const alike = bySize.get(await sizeOf(path)) ?? [];
    return withDigest(alike.length < SEVERAL ? alike : await withMiddle(alike, path), path);
  };
}

/** Returns a function that finds the files in `paths` that share a fact with another file. Sorts each list once. */
function sharing(factOf: (path: string) => Promise<string>) {
  const sorted = new Map<string[], Promise<Map<string, string[]>>>();
  return async (paths: string[], path: string): Promise<string[]> => {
    if (!paths.length) return [];
    if (!sorted.has(paths)) sorted.set(paths, sortedBy(factOf, paths));
    return (await sorted.get(paths)!).get(await factOf(path)) ?? [];
  };
}

const middleOf = (path: string) =>
  readMiddle(path, MIDDLE_BYTES).then(
    (bytes) => bytes.toString('latin1'),
    () => '',
  );

/** Sorts paths by a fact about their files. Leaves out those for which it is empty or 0. */
async function sortedBy<Fact>(factOf: (path: string) => Promise<Fact>, paths: string[]) {
  const sorted = new Map<Fact, string[]>();
  for (const path of paths) {
    const fact = await factOf(path);
    if (sorted.has(fact)) sorted.get(fact)!.push(path);
    else if (fact) sorted.set(fact, [path]);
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

/**
 * Marks files that hold the only copy of a line or a letter, or of a film that was too large for the restore point: see
 * `only-copies.ts`.
 */
export async function keepOnlyCopies(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  const versionsOf = versionsIn({ point, folder }, newer);
  // includes files that the owner has deleted: an agent may have moved lines out of them before
  const staying = files.filter(({ does, yours }) => does !== 'remove' && yours).map(versionsOf);
  const taken = () => files.filter(({ yours }) => !yours).map(versionsOf);
  for (const { file } of staying.length ? await withMovedLines(taken(), staying) : []) file.yours = 'maybe';
  const deleted = await deletedByAgents(point.excluded ?? [], folder, point.at_ms);
  const gone = [...deleted];
  for (const rel of point.excluded ?? []) if (!(await isThere(join(folder, rel)))) gone.push(rel);
  for (const file of gone.length ? files : [])
    if (file.does === 'remove' && !file.yours)
      if (await mayHold(join(folder, file.rel), gone, deleted.length > 0)) file.yours = 'maybe';
  if (isOfUndo(point)) return; // this takes back a restore, whose own restore point still has the letters
  for (const { file } of await withOnlyLetters(taken())) file.yours = 'maybe';
}

/** Marks files that an agent made or renamed if a file that stays mentions their new names: see `renamed-files.ts`. */
export async function keepNewNames(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  // a new file that may be an agent's doesn't show which names the owner uses
  const isOwners = ({ does, yours }: PlannedFile) => yours === 'yes' || (yours && does === 'replace');
  const staying = files.filter((file) => isOwners(file) && file.does !== 'recreate');
  const gone = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  const made = staying.length ? files.filter(({ does, yours }) => does === 'remove' && !yours) : [];
  if (!made.length) return;
  const versionsOf = versionsIn({ point, folder }, newer);
  const copies = new Map(gone.map((file) => [versionsOf(file).saved, file]));
  const copiesOf = await sameContentAmong([...copies.keys()]);
  const renamed: (Renamed & { files: PlannedFile[] })[] = [];
  for (const file of made) {
    const alike = await copiesOf(join(folder, file.rel));
    const sameName = alike.findIndex((copy) => basename(copies.get(copy)!.rel) === basename(file.rel));
    // each old file counts for one new file only: in an audio project, hundreds of files may hold the same silence
    const [copy = ''] = alike.splice(Math.max(0, sameName), 1);
    const old = copies.get(copy);
    // even if no old file has the same content, an agent may have made this one from an old file: a smaller picture,
    // for example, or the document in another format
    renamed.push({ from: old?.rel ?? '', to: file.rel, files: old ? [old, file] : [file] });
  }
  for (const { files } of await namedAnew(renamed, staying.map(versionsOf), folder))
    for (const file of files) file.yours = 'maybe';
  const movedToo = made.flatMap((file) => (file.yours ? [] : { to: file.rel, file }));
  const documents = staying.flatMap(({ rel, does }) => (does === 'remove' ? join(folder, rel) : []));
  // an agent's copies of pictures stay if the owner's new document uses them. The original pictures aren't marked: they
  // come back for the old document, which comes back too
  for (const { file } of await calledBeside(movedToo, documents, folder)) file.yours = 'maybe';
}

/** Returns a function that gives the paths of a file and of the version that the restore brings back. */
export function versionsIn({ point, folder }: Saved, newer: ReadonlyMap<string, string>) {
  const isSaved = new Set(point.manifest);
  return (file: PlannedFile) => ({
    file,
    present: join(folder, file.rel),
    saved: newer.get(file.rel) ?? (isSaved.has(file.rel) ? savedCopy(point.id, file.rel) : ''),
  });
}

/** A file that can't come back under its name `rel`, since another file has that name by now. */
export interface Displaced {
  rel: string;
  copy: string;
  /** The owner is asked whether the file comes back at all. */
  isOptional?: true;
}

/**
 * Brings back files whose names are taken by others since an agent deleted them: "scan.pdf", for example, comes back as
 * "scan (2).pdf". If an agent has moved such a file and then changed it, it may stay elsewhere, so the owner is asked.
 * Leaves out files whose content stays under another name.
 */
export async function bringBeside(
  { point, folder }: Restorable,
  files: PlannedFile[],
  displaced: Displaced[],
  { newer, owners }: { newer: Map<string, string>; owners: OwnersChanges },
) {
  const isSaved = new Set(point.manifest);
  const staying = displaced.length ? files.filter(({ does, yours }) => does !== 'recreate' && yours) : [];
  const sizes = new Map(staying.map(({ rel }) => [rel, lstatSync(join(folder, rel))?.size]));
  const digestOf = digestsOnce();
  for (const { rel, copy, isOptional } of displaced) {
    const { size = 0 } = (await unlessMissing(stat(copy))) ?? {};
    const hasContent = async (other: string) =>
      lstatSync(join(folder, other), { throwIfNoEntry: false })?.size === size &&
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
    const isAsked =
      isOptional ||
      (await anyOf(staying, ({ rel: other, does }) =>
        does === 'remove' ? owners.hadContentOf([copy], join(folder, other)) : Promise.resolve(false),
      ));
    files.push({
      rel: beside,
      does: 'recreate',
      seen: '',
      ...(isAsked && { yours: 'maybe', isNeeded: true }),
    });
  }
}

export async function anyOf<Item>(items: Item[], test: (item: Item) => Promise<boolean>): Promise<boolean> {
  for (const item of items) if (await test(item)) return true;
  return false;
}

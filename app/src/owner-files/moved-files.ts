/** Keeps a restore from destroying files of the owner that have other names by now, or bringing them back twice. */
import { join } from 'node:path';
import { lookAt, stat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { idOfFile } from '../foundation/file-facts.ts';
import { numberedName } from '../foundation/numbered-name.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { hasEncryptedName } from './encrypted-names.ts';
import type { OwnersChanges } from './owners-changes.ts';
import type { Restorable } from './restorable.ts';
import { digestsOnce } from './same-content.ts';

/**
 * Marks files that an agent renamed and the owner then deleted, such as blurred photos. Files that are still in the
 * folder under a third name stay unmarked: the owner hasn't deleted these, but renamed them again.
 */
export async function markDeleted({ folder }: Restorable, files: PlannedFile[], owners: OwnersChanges) {
  const gone = files.filter(
    ({ rel, does, yours }) => does !== 'remove' && !yours && owners.goneAfterMove.has(join(folder, rel)),
  );
  if (!gone.length) return;
  const present = idsOf(files.flatMap(({ rel, does }) => (does === 'remove' ? join(folder, rel) : [])));
  for (const file of gone)
    if (!present.has(owners.goneAfterMove.get(join(folder, file.rel))!)) file.yours = 'yes';
}

/**
 * Unmarks files that the owner has renamed or moved after an agent had changed them, such as photos that are too small
 * now: the owner hasn't deleted these, and what the agent has replaced is in no other file.
 */
export async function unmarkRenamed(folder: string, files: PlannedFile[], owners: OwnersChanges) {
  const missing = files.filter(({ does, yours }) => does === 'recreate' && yours === 'yes');
  const places = files.flatMap(({ rel, does, yours }) =>
    missing.length && does === 'remove' && yours === 'yes' ? join(folder, rel) : [],
  );
  const present = idsOf(places);
  let digests: Promise<Set<string>> | undefined;
  for (const file of missing) {
    const { state, digest } = owners.leftByAgents(join(folder, file.rel)) ?? {};
    if (digest) digests ??= Promise.all(places.map((place) => sha256File(place))).then((all) => new Set(all));
    const isThere = state ? present.has(state.id ?? '') : digest && (await digests)?.has(digest);
    if (isThere) delete file.yours;
  }
}

/** The ids of the files themselves: see `idOfFile`. */
function idsOf(places: string[]): Set<string> {
  return new Set(
    places.flatMap((place) => {
      const found = lookAt(place);
      return found ? idOfFile(found) : [];
    }),
  );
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
 * "scan (2).pdf". If an agent has moved such a file and then changed it, the changed file may stay at its new place, so
 * the owner is asked. Leaves out files whose content stays under another name, and those in encrypted folders: the owner
 * chooses which of the two keeps the name.
 */
export async function bringBeside(
  { point, folder }: Restorable,
  files: PlannedFile[],
  displaced: Displaced[],
  { newer, owners }: { newer: Map<string, string>; owners: OwnersChanges },
) {
  const isSaved = new Set(point.manifest);
  const staying = displaced.length ? files.filter(({ does, yours }) => does !== 'recreate' && yours) : [];
  const sizes = new Map(staying.map(({ rel }) => [rel, lookAt(join(folder, rel))?.size]));
  const digestOf = digestsOnce();
  for (const { rel, copy, isOptional } of displaced) {
    const { size = 0 } = (await unlessMissing(stat(copy))) ?? {};
    const hasContent = async (other: string) =>
      lookAt(join(folder, other))?.size === size &&
      (await digestOf(copy)) === (await digestOf(join(folder, other)));
    const alike = [...sizes].flatMap(([other, otherSize]) => (otherSize === size ? other : []));
    if (!size || hasEncryptedName(join(folder, rel))) continue;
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

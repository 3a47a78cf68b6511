/**
 * Keeps a restore from leading programs back to old data. An agent may have converted a virtual machine's disk, for
 * example, and have entered the new one in the machine's settings. If only the settings went back, the machine would
 * start with the old disk, without all that the owner has done on the new one since.
 */
import { basename, join } from 'node:path';
import { readBeginning } from '../foundation/exact-names.ts';
import { withinReach } from '../foundation/file-pieces.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { versionsIn } from './moved-files.ts';
import type { OwnersChanges } from './owners-changes.ts';
import { mayHaveText } from './packed-content.ts';
import { namedAnew } from './renamed-files.ts';
import type { Restorable } from './restorable.ts';

/** The first bytes of a disk image that may hold only the changes to another image, which it names. */
const DISK_ON_ANOTHER = 'QFI\xfb';

/**
 * Marks settings and programs that name data on which the owner has worked since, and disk images that only hold
 * changes to such data.
 */
export async function keepDataInUse(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
  owners: OwnersChanges,
) {
  const versionsOf = versionsIn({ point, folder }, newer);
  const changed = new Set(owners.changed);
  const goesOn = files.filter(({ rel, yours }) => yours && changed.has(join(folder, rel)));
  const made = goesOn.filter(({ does }) => does === 'remove');
  const replaced = goesOn.filter(({ does }) => does === 'replace');
  const back = files.filter(({ does, yours }) => does === 'recreate' && !yours);
  if (!back.length || !goesOn.length) return;
  const unfit: PlannedFile[] = [];
  for (const file of replaced.length ? back : []) {
    const { saved } = versionsOf(file);
    const beginning = await readBeginning(saved, DISK_ON_ANOTHER.length).catch(() => Buffer.of());
    if (beginning.toString('latin1') !== DISK_ON_ANOTHER || !(await calls(replaced, saved, '', folder)))
      continue;
    file.yours = 'maybe';
    unfit.push(file);
  }
  const { near: taken, beyond } = await withinReach(
    files.filter(({ does, yours }) => does === 'replace' && !yours).map(versionsOf),
  );
  for (const { file, present } of made.length + unfit.length ? beyond : [])
    if (await mayHaveText(present)) file.yours = 'maybe';
  // searches all files at once first, because these names are rarely found
  const called = await namedAnew(namesOf(made), taken, folder);
  const namesBack = new Set(back.map(({ rel }) => basename(rel)));
  for (const { file, present, saved } of called.length || unfit.length ? taken : []) {
    const now = await namedAnew(called, [{ present, saved }], folder);
    const isMoved = now.some(({ to }) => namesBack.has(basename(to)));
    const isLedBack = isMoved || (now.length > 0 && (await calls(back, saved, present, folder)));
    if (isLedBack || (await calls(unfit, saved, present, folder))) file.yours = 'maybe';
  }
}

/** Whether the version `present` of a file mentions one of the files by a name that the version `other` lacks. */
async function calls(files: PlannedFile[], present: string, other: string, folder: string): Promise<boolean> {
  return (await namedAnew(namesOf(files), [{ present, saved: other }], folder)).length > 0;
}

const namesOf = (files: PlannedFile[]) => files.map(({ rel }) => ({ from: '', to: rel }));

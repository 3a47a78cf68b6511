/**
 * Finds what agents have deleted in other folders while they made the changes that a restore takes back. An agent may
 * have added the lines of a downloaded list to a file in this folder and deleted the download: after the restore, these
 * lines are in neither folder.
 */
import { basename, join } from 'node:path';
import { isThere } from '../foundation/file-errors.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import { newestRows } from './activity-log.ts';
import { isByOwner, versionOf } from './agents-changes.ts';
import { uncoveredPart } from './coverage.ts';
import { allPoints } from './point-store.ts';
import { isInCopies } from './private-copy.ts';
import type { Restorable } from './restorable.ts';
import { changesSince, isStill, type FileState, type StepChanges } from './step-changes.ts';

interface Deleted {
  /** The file's path, beginning with the name of the folder that has the restore point. */
  name: string;
  was: NonNullable<FileState>;
  /** The path of a copy of the file. */
  copy: string;
}

/**
 * The owner's files that are gone from other folders, and which restore points of those folders have. Only what was
 * deleted in the runs of agents that have also changed one of the files `rels`, which the restore takes back.
 */
export async function deletedElsewhere(
  { point, folder }: Restorable,
  rels: string[],
): Promise<Uncovered | undefined> {
  if (!rels.length) return undefined;
  const steps = await changesSince(point.at_ms, () => true);
  const writes = await newestRows(Infinity, (row) => Boolean(row.run_id && row.resolved_path), point.at_ms);
  const runs = new Map((await allPoints()).map(({ id, run_id }) => [id, run_id]));
  const runOf = (step: StepChanges) => (isByOwner(step) ? undefined : runs.get(step.point ?? ''));

  const takenBack = new Set(rels.map((rel) => join(folder, rel)));
  const concerned = new Set([
    ...writes.flatMap(({ run_id, resolved_path = '' }) => (takenBack.has(resolved_path) ? run_id : [])),
    ...steps.flatMap((step) =>
      step.files.some(({ rel }) => takenBack.has(join(step.folder, rel))) ? runOf(step) : [],
    ),
  ]);
  concerned.delete(undefined);

  const deleted = new Map<string, Deleted>();
  const madeByAgents = new Set(
    writes.flatMap(({ created_new, resolved_path = '' }) => (created_new ? resolved_path : [])),
  );
  /** Maps each version of a file to the places where it appeared. */
  const appeared = new Map<string, string[]>();
  for (const step of steps)
    for (const { rel, was, now, earlier } of step.files) {
      const place = join(step.folder, rel);
      if (now) appeared.set(versionOf(now), [...(appeared.get(versionOf(now)) ?? []), place]);
      if (now && isByOwner(step)) deleted.delete(place);
      else if (now && !was && !step.beside && !deleted.has(place)) madeByAgents.add(place);
      const isElsewhere = !pathBelow(folder, place) && !isInCopies(place);
      if (was && !now && earlier && isElsewhere && !madeByAgents.has(place) && concerned.has(runOf(step)))
        deleted.set(place, { name: join(basename(step.folder), rel), was, copy: earlier });
    }

  const gone: Deleted[] = [];
  for (const [place, file] of deleted) {
    if ((await isThere(place)) || !(await isThere(file.copy))) continue;
    const others = appeared.get(versionOf(file.was)) ?? [];
    const isMoved = (await Promise.all(others.map((other) => isStill(other, file.was)))).includes(true);
    if (!isMoved) gone.push(file);
  }
  return uncoveredPart(gone.sort((a, b) => b.was.size - a.was.size).map(({ name }) => name));
}

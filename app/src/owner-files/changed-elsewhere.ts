/**
 * Finds what agents have changed and deleted in other folders in the course of work that is given up: by a restore, or
 * with a private copy. An agent may have added the lines of a downloaded list to a file and deleted the download, for
 * example: these lines are in neither folder then. The other folders have restore points of their own. A folder to which
 * a link leads is another one too, though the owner finds its files in the folder that has the link.
 */
import { basename, dirname, join, resolve } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { checkoutAround } from '../permissions/repositories-around.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import { MOST_NAMED, type CheckpointSummary, type Uncovered } from '../shared/records/restore.ts';
import { mayHaveWritten, newestRows } from './activity-log.ts';
import { isByOwner, versionOf } from './agents-changes.ts';
import { hasSameContent } from './changed-lines.ts';
import { copiesFolder } from './copies-folder.ts';
import { uncoveredPart } from './coverage.ts';
import { isDatabase } from './databases.ts';
import { broughtFrom, noPlace, type Whose, type WorkCopy } from './place-record.ts';
import { allPoints, readPoint, type Checkpoint } from './point-store.ts';
import { checkoutMark } from './repository-marks.ts';
import { changedSettings } from './repository-settings.ts';
import type { Restorable } from './restorable.ts';
import { changesSince, isStill, type FileState, type StepChanges } from './step-changes.ts';
import { catchUp } from './step-watch.ts';

/** What an agent has done to a file, or the owner by an undo or a restore. */
interface Change {
  at: number;
  /** The file's real path. */
  place: string;
  /** The agent's run and conversation; missing for the owner. */
  run?: string | undefined;
  conversation?: string | undefined;
  isByOwner?: boolean;
  /** Somebody else than the agent may have made the change. */
  isUnsure?: boolean;
  does: 'make' | 'change' | 'delete';
  /** The file's state after the change or, if it was deleted, before. Unknown for what the app itself has written. */
  state?: FileState;
  /** The path of a copy of the earlier version; empty if there is none. */
  earlier: string;
}

/**
 * What the runs that have changed the files `rels`, which the restore takes back, have changed in other folders. If it
 * takes back nothing, this is about the run for which the restore point was taken: it may have changed linked files.
 */
export async function changedBeside(
  { point, folder }: Restorable,
  rels: string[],
): Promise<Uncovered | undefined> {
  const points = await allPoints();
  const changes = await allChanges(point.at_ms, points);
  const takenBack = new Set(rels.map((rel) => join(folder, rel)));
  const ofTakenBack = changes.flatMap(({ place, run }) => (takenBack.has(place) && run ? run : []));
  const runs = new Set(rels.length ? ofTakenBack : [point.run_id]);
  const isWanted = ({ place, run = '' }: Change) => runs.has(run) && !pathBelow(folder, place);
  const files = await notBack(changes, isWanted, { points, nameOf: namesByLinks(folder, point.links) });
  const checkout = await checkoutBeside(folder, { points, since: point.at_ms });
  return checkout ? withNames([checkout], files) : files;
}

const withNames = (names: string[], files: Uncovered = { names: [], count: 0 }): Uncovered => ({
  ...files,
  names: [...names, ...files.names].slice(0, MOST_NAMED),
  count: names.length + files.count,
});

/**
 * Git keeps what is checked out and staged in a second working tree, or in a submodule, in another folder. Names that if
 * agents have changed it and it is still so: the owner's next commit would be on an agent's branch.
 */
async function checkoutBeside(
  folder: string,
  { points, since }: { points: CheckpointSummary[]; since: number },
) {
  const { data } = checkoutAround(folder);
  const head = join(data, 'HEAD');
  const home = points.find((each) => each.covered && !each.only && pathBelow(each.folder, head));
  if (!data || pathBelow(folder, data) || !home) return '';
  const steps = await changesSince(since, (step) => !isByOwner(step) && !step.beside);
  const [was] = steps.flatMap((step) =>
    (step.marks ?? []).flatMap(([rel, , before]) => (join(step.folder, rel) === head ? (before ?? []) : [])),
  );
  if (was === undefined || (await checkoutMark(data)) === was) return '';
  return join(basename(home.folder), pathBelow(home.folder, head).replace(/([.]git)[/\\].*/, '$1'));
}

/**
 * What a conversation has changed outside its private copy of `folder`. `repositories`: those in which it has deleted
 * branches, tags or stashes.
 */
export async function changedOutside(
  copy: WorkCopy,
  folder: string,
  { conversation }: Whose,
  repositories: Iterable<string>,
) {
  if (!conversation) return undefined;
  await catchUp(conversation);
  const points = await allPoints();
  const latest = points.find((point) => point.folder === folder && point.covered);
  const saved = latest && (await readPoint(latest.id));
  const isBrought = broughtFrom({ ...noPlace(), folder, copy });
  const isWanted = (change: Change) => change.conversation === conversation && !isBrought(change);
  const changes = await allChanges(copy.at, points);
  const files = await notBack(changes, isWanted, { points, nameOf: namesByLinks(folder, saved?.links) });
  const names = [...repositories].map((path) => join(basename(dirname(path)), basename(path)));
  return names.length ? withNames(names, files) : files;
}

/** The changes since the time `since`, the oldest first. */
async function allChanges(since: number, points: CheckpointSummary[]): Promise<Change[]> {
  const runs = new Map(points.map(({ id, run_id }) => [id, run_id]));
  const steps = await changesSince(since, () => true);
  const doerOf = (step: StepChanges) => {
    const { point = '', conversation_id: conversation, beside: isUnsure = false } = step;
    return isByOwner(step) ? { isByOwner: true } : { run: runs.get(point), conversation, isUnsure };
  };
  const byPrograms = steps.flatMap((step) => {
    const { at, folder } = step;
    const who = doerOf(step);
    return step.files.map(({ rel, was, now, earlier = '' }): Change => {
      const does = !now ? 'delete' : was ? 'change' : 'make';
      return { at, place: join(folder, rel), ...who, does, state: now ?? was, earlier };
    });
  });
  const rows = await newestRows(
    Infinity,
    (row) => Boolean(row.run_id && row.resolved_path) && mayHaveWritten(row),
    since,
  );
  const settings = await mapFewAtOnce(4, steps, async (step) =>
    (await changedSettings(step)).map(({ place, mark, before: earlier }): Change => {
      const does = !mark ? 'delete' : earlier ? 'change' : 'make';
      return { at: step.at, place, ...doerOf(step), does, earlier };
    }),
  );
  const writes = rows.map((row): Change => {
    const { at, resolved_path = '', run_id, conversation_id, created_new, backup_path = '' } = row;
    const who = { run: run_id, conversation: conversation_id };
    const does = created_new ? 'make' : 'change';
    return { at: Date.parse(at), place: resolved_path, ...who, does, earlier: backup_path };
  });
  return [...byPrograms, ...settings.flat(), ...writes].sort((a, b) => a.at - b.at);
}

interface Naming {
  points: CheckpointSummary[];
  /** The name under which the owner knows a file in another folder; empty if it is just the file's own. */
  nameOf(place: string): string;
}

/**
 * The owner's files that such a change has altered or deleted, that are still so, and that a restore point of their own
 * folder has as they were.
 */
async function notBack(changes: Change[], isWanted: (change: Change) => boolean, { points, nameOf }: Naming) {
  /** Maps each file's path to the copy of its earlier version and, if an agent has deleted the file, to its state. */
  const changed = new Map<string, { at: number; copy: string; deleted?: FileState | undefined }>();
  const madeByAgents = new Set<string>();
  /** Maps each version of a file to the places where it appeared. */
  const appeared = new Map<string, string[]>();
  const copies = copiesFolder();
  for (const change of changes) {
    const { at, place, does, state, earlier: copy } = change;
    if (pathBelow(copies, place)) continue; // what is in a private copy may be thrown away
    if (state && does !== 'delete')
      appeared.set(versionOf(state), [...(appeared.get(versionOf(state)) ?? []), place]);
    if (change.isByOwner && does !== 'delete') changed.delete(place);
    else if (does === 'make' && !change.isUnsure && !changed.has(place)) madeByAgents.add(place);
    if (does === 'make' || !copy || madeByAgents.has(place) || !isWanted(change)) continue;
    if (does === 'delete') changed.set(place, { at, copy, deleted: state });
    else if (!change.isUnsure && !changed.has(place)) changed.set(place, { at, copy });
  }

  const found: { name: string; size: number }[] = [];
  for (const [place, { at, copy, deleted }] of changed) {
    const [saved, present] = [lookAt(copy), lookAt(place)];
    const home = points.find(
      (point) => point.covered && !point.only && point.at_ms <= at && pathBelow(point.folder, place),
    );
    if (!saved || !home || Boolean(present) === Boolean(deleted)) continue;
    const others = (deleted && appeared.get(versionOf(deleted))) ?? [];
    const isBack = deleted
      ? (await Promise.all(others.map((other) => isStill(other, deleted)))).includes(true)
      : (present?.size === saved.size || (await isDatabase(copy))) && (await hasSameContent(copy, place));
    const name = nameOf(place) || join(basename(home.folder), pathBelow(home.folder, place));
    if (!isBack) found.push({ name, size: saved.size });
  }
  return uncoveredPart(found.sort((a, b) => b.size - a.size).map(({ name }) => name));
}

/** Returns a function that names a file by the folder's link that leads to it or to a folder around it. */
function namesByLinks(folder: string, links: Checkpoint['links'] = []): Naming['nameOf'] {
  const targets = links.map(({ rel, target }) => ({
    rel,
    real: realOf(resolve(folder, dirname(rel), target)),
  }));
  return (place) => {
    const link = targets.find(({ real }) => real && (real === place || pathBelow(real, place)));
    return link ? join(link.rel, pathBelow(link.real, place)) : '';
  };
}

/** Empty if Node can't follow the path. */
function realOf(path: string): string {
  try {
    return realPath(path);
  } catch {
    return '';
  }
}

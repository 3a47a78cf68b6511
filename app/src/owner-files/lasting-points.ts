/**
 * Decides which restore points last for a week. A command that may work in ten folders gets a restore point of each,
 * and mostly changes nothing there. Such points must not push out one that holds what an agent has changed or deleted.
 */
import { join } from 'node:path';
import type { CheckpointSummary } from '../shared/records/restore.ts';
import { DAY_MS } from '../shared/durations.ts';
import { spareRoom } from './coverage.ts';
import {
  allPoints,
  arePointsInUse,
  isUnchanged,
  lastWrittenInto,
  removePoint,
  storedIds,
  storeFolder,
} from './point-store.ts';

const KEPT_MS = 7 * DAY_MS;
/** A restore point since which no agent has changed anything is kept only while it is among this many newest points. */
const MOST_UNCHANGED = 40;
/** How many files all points may hold together: each takes up a name on the disk, even if the points share its copy. */
const MOST_FILES = 800_000;
/** For this long after the owner was asked about a restore, none of the restore points of that moment is deleted. */
const ASKED_MS = 60 * 60_000;
/** A restore point counts as at least this many files, since even a small one takes time to handle. */
const LEAST_FILES = 2000;

/** The owner's answer may need all restore points taken up to the time `at`, `until` another by `performance.now()`. */
let asked = { at: 0, until: 0 };

/**
 * Call this before the owner is asked about a restore. It may need copies from many restore points, not only from the
 * chosen one, and agents go on working while the owner decides.
 */
export function keepForAnswer() {
  asked = { at: Date.now(), until: performance.now() + ASKED_MS };
}

const mayBeRemoved = (id: string) =>
  !arePointsInUse() && !(takenAt(id) <= asked.at && performance.now() < asked.until);

/**
 * Deletes old restore points, also those that a crash left unfinished: the id tells a point's age. Keeps those into
 * which a program still writes: if an agent has replaced a shop's list of orders, nothing else has the later orders.
 */
export async function removeOldPoints() {
  for (const id of await storedIds())
    if (isPast(takenAt(id)) && isPast(await lastWrittenInto(id)) && mayBeRemoved(id)) await removePoint(id);
}

/**
 * Deletes old and surplus restore points. Those in `needed` are never deleted, and no other point is deleted to make
 * room for them. While a preview or restore runs, none is deleted, nor are those that the owner is asked about: a later
 * call does it.
 */
export async function sweepPoints(needed: ReadonlySet<string>) {
  await removeOldPoints();
  const points = await allPoints();
  const lasting = points.filter(
    (point, at) => !needed.has(point.id) && (at < MOST_UNCHANGED || holdsWork(point)),
  );
  const kept = new Set([...(await fitting(byValue(lasting))).map(({ id }) => id), ...needed]);
  for (const { id } of points) if (!kept.has(id) && mayBeRemoved(id)) await removePoint(id);
}

/** Whether a restore point may hold something that agents have changed or deleted since. */
export const holdsWork = (point: CheckpointSummary) => point.covered && !isUnchanged(point);

const isPast = (time: number) => Date.now() - time > KEPT_MS;
const takenAt = (id: string) => parseInt(id.slice('cp_'.length), 36);

/**
 * Puts the newest and the oldest point of each folder that agents have changed first, and unneeded ones last. Before
 * these come the further points of a run, since it takes one for each command before which the owner has worked there.
 * Otherwise folders take turns: one that is changed every few minutes doesn't push out the points of others.
 */
function byValue(points: CheckpointSummary[]): CheckpointSummary[] {
  const worthy = points.filter(holdsWork);
  const savedIn = ({ folder, only = '' }: CheckpointSummary) => join(folder, only);
  const byFolder = (all: CheckpointSummary[]) => new Map(all.map((point) => [savedIn(point), point]));
  const ends = new Set([...byFolder(worthy).values(), ...byFolder(worthy.toReversed()).values()]);
  const rankOf = (point: CheckpointSummary) =>
    ends.has(point) ? 0 : !holdsWork(point) ? 3 : point.again ? 2 : 1;
  const counts = new Map<string, number>();
  const turns = new Map<CheckpointSummary, number>();
  for (const point of worthy) {
    const turn = (counts.get(savedIn(point)) ?? 0) + 1;
    counts.set(savedIn(point), turn);
    turns.set(point, turn);
  }
  const turnOf = (point: CheckpointSummary) => turns.get(point) ?? 0;
  return points.toSorted((a, b) => rankOf(a) - rankOf(b) || turnOf(a) - turnOf(b));
}

/** The points for which there is room. The first point is always included. */
async function fitting(points: CheckpointSummary[]): Promise<CheckpointSummary[]> {
  if (!points.length) return [];
  let bytes = await spareRoom(
    storeFolder(),
    points.reduce((sum, { written = 0 }) => sum + written, 0),
  );
  let files = MOST_FILES;
  return points.filter(({ written = 0, files: held }, at) => {
    const counted = Math.max(held, LEAST_FILES);
    const fits = at === 0 || (written <= bytes && counted <= files);
    if (fits) [bytes, files] = [bytes - written, files - counted];
    return fits;
  });
}

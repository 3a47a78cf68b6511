/** Finds out whether and where a restore point can be restored. */
import { dirname, isAbsolute, join } from 'node:path';
import { entriesOf, stat } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { isInside, pathBelow, realPath } from '../foundation/real-path.ts';
import { foldersChangedIn } from '../permissions/changed-folders.ts';
import { PROGRAM_KINDS, WRITE_KINDS } from '../permissions/kind-groups.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import type { RestoreRefusal } from '../shared/records/restore.ts';
import {
  type FolderIdentity,
  disksInside,
  isDeleted,
  isDiskAway,
  isOutOfReach,
  realFolder,
} from './deleted-folder.ts';
import { completePoint } from './completed-points.ts';
import { repositoryAmong, TIME_TOLERANCE_MS } from './folder-survey.ts';
import { lostToAgents } from './agents-changes.ts';
import { allPoints, readPoint, type Checkpoint } from './point-store.ts';
import { catchUp } from './step-watch.ts';

/** A restore point that has files, and the real path of its folder. A deleted folder keeps the path that it had. */
export interface Restorable {
  point: Checkpoint & { manifest: string[] };
  folder: string;
  /** The relative paths of disks that were mounted inside the folder and are away now. `point` leaves out their files. */
  away: string[];
  /** Whether a path lies on one of these disks. */
  isAway(rel: string): boolean;
  /** Whether files were saved from such a disk, so that `point` lacks them. */
  lacksFiles: boolean;
}

export async function restorable(id: string): Promise<Restorable | RestoreRefusal> {
  await catchUp(); // a running command's restore point may still be getting files
  await completePoint(id).catch((failure: Error) =>
    console.error(`a restore point may lack files that later ones have: ${failure.message}`),
  );
  const point = await readPoint(id);
  if (!point) return { ok: false, reason: 'no_such_point' };
  if (!point.covered || !point.manifest) return { ok: false, reason: 'not_covered', skipped: point.skipped };
  const reason = await whyAway(point);
  if (reason) return { ok: false, reason };
  const folder = (await realFolder(point.folder)) || point.folder;
  const away = disksAway(point);
  const isAway = repositoryAmong(away);
  const there = <Item extends string | { rel: string }>(items: Item[] = []) =>
    away.length ? items.filter((item) => !isAway(typeof item === 'string' ? item : item.rel)) : items;
  const present = {
    ...point,
    manifest: there(point.manifest),
    excluded: [...there(point.excluded), ...away],
    repositories: there(point.repositories),
    history: there(point.history),
    links: there(point.links),
    pipes: there(point.pipes),
    empty_folders: there(point.empty_folders),
    folders: there(point.folders),
    remade: there(point.remade),
  };
  return {
    point: away.length ? present : { ...point, manifest: point.manifest },
    folder,
    away,
    isAway: (rel) => Boolean(isAway(rel)),
    lacksFiles: present.manifest.length < point.manifest.length,
  };
}

/**
 * Why nothing can come back into a restore point's folder now. A renamed folder isn't made anew at its old place, since
 * that would then count as the work folder.
 */
export async function whyAway(point: FolderIdentity): Promise<'disk_away' | 'folder_gone' | undefined> {
  if (isDiskAway(point) || (await isOutOfReach(point.folder))) return 'disk_away';
  return (await realFolder(point.folder)) || (await isDeleted(point)) ? undefined : 'folder_gone';
}

/** The relative paths of disks that were mounted inside the folder and are away now. */
export const disksAway = ({ folder, disks = [] }: Pick<Checkpoint, 'folder' | 'disks'>) =>
  disks.flatMap((disk) => {
    const [rel = ''] = disk.split('\0');
    return isDiskAway({ folder: join(folder, rel), folder_disk: join(folder, disk) }) ? rel : [];
  });

/** Whether the disk of a file in the restore point's folder is away: what is written there now isn't on that disk. */
export const isAwayFrom = (point: Pick<Checkpoint, 'folder' | 'folder_disk' | 'disks'>, place: string) =>
  isDiskAway(point) || disksAway(point).some((rel) => isInside(place, join(point.folder, rel)));

/**
 * The disks inside a folder, named as by `disksInside`: those mounted now, and those of which only restore points tell
 * and that have left an empty folder in their place.
 */
export async function disksKnownInside(folder: string): Promise<string[]> {
  const disks = new Set(disksInside(folder));
  const points: Pick<Checkpoint, 'folder' | 'folder_disk' | 'disks'>[] = await allPoints();
  const known = points.flatMap((point) => [
    ...(point.folder_disk ? [point.folder_disk] : []),
    ...(point.disks ?? []).map((disk) => join(point.folder, disk)),
  ]);
  for (const disk of new Set(known)) {
    const inside = pathBelow(folder, disk);
    const [place = ''] = disk.split('\0');
    if (!inside || disks.has(inside)) continue;
    const entries = await entriesOf(place).catch(() => undefined);
    if (entries?.length === 0) disks.add(inside);
  }
  return [...disks];
}

/**
 * Why an agent may not write at a path or run a program there; empty if it may. When the owner has closed an encrypted
 * folder or unplugged a disk, an empty folder is often left in its place. What is written there isn't encrypted, and the
 * folder can't be opened again, or hides it.
 */
export async function refusalWhileAway(request: PolicyRequest): Promise<string> {
  const { kind, path, cwd } = request;
  const places = PROGRAM_KINDS.has(kind)
    ? [cwd, ...foldersChangedIn(request)]
    : [WRITE_KINDS.has(kind) ? path : undefined];
  for (const target of places) {
    if (!target || !isAbsolute(target)) continue;
    const real = realPath(target);
    let place = real;
    while (place !== dirname(place) && !(await isThere(place))) place = dirname(place);
    const entries = await entriesOf(place).catch(() => undefined);
    if (entries?.length !== 0) continue;
    const hadDisk = (await allPoints()).some(
      (point) => (point.folder === real || pathBelow(point.folder, real)) && isAwayFrom(point, real),
    );
    if (hadDisk)
      return `the disk at ${place} isn't connected, or this encrypted folder is closed: ask the owner to connect or open it`;
  }
  return '';
}

/**
 * Whether the folder is still the one that was saved. A folder that was made again counts if it holds a saved file, or
 * if an agent's program has deleted one: the agent began anew. A different folder to which a link now leads doesn't.
 */
export async function isSameFolder({ point, folder }: Restorable): Promise<boolean> {
  const { birthtimeMs = point.folder_born } = (await unlessMissing(stat(folder))) ?? {};
  if (!point.folder_born || Math.abs(birthtimeMs - point.folder_born) < TIME_TOLERANCE_MS) return true;
  if (folder !== point.folder) return false;
  for (const rel of point.manifest) if (await isThere(join(folder, rel))) return true;
  return lostToAgents(point.manifest, folder, point.at_ms);
}

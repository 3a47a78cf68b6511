/** Saves a work folder before a run first changes it, so that all changes of the run can be undone in one step. */
import { join } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { keepingDisks } from '../foundation/kept-disks.ts';
import { makeTurns } from '../foundation/turns.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type {
  CheckpointSummary,
  ConfirmedFile,
  InUse,
  PlannedFile,
  RestorePreview,
  RestoreRefusal,
  RestoreResult,
  Uncovered,
} from '../shared/records/restore.ts';
import { changedByAgents } from './agents-changes.ts';
import { changedBeside } from './changed-elsewhere.ts';
import { inClosedCopies } from './copies-folder.ts';
import { summed, waysBack } from './files-in-use.ts';
import { oldNames } from './old-names.ts';
import { settleOpenDatabases } from './open-files.ts';
import { takePoint, uncoveredIn } from './point-copies.ts';
import * as store from './point-store.ts';
import { putBack, type Course } from './put-back.ts';
import { bringBackFolder, withFoldersOpen } from './folder-permissions.ts';
import { realFolder } from './deleted-folder.ts';
import { holdsWork, removeOldPoints, sweepPoints } from './lasting-points.ts';
import { isSameFolder, restorable, type Restorable } from './restorable.ts';
import { planRestore } from './restore-plan.ts';
import { openStepChanges } from './step-changes.ts';
import { catchUpIn, isAtWork, pointsOfSteps } from './step-watch.ts';

/** For this long, all actions of a run share a restore point. */
export const REUSED_MS = 15 * 60_000;
/** The most files in a folder that is saved only because a command names it. More would take too long. */
const MOST_FILES_ELSEWHERE = 20_000;

/** Lets only one restore point or restore of a folder run at a time. The actions' own locks don't ensure that. */
const folderTurns = makeTurns();

/** After this call restore points can be listed, even if they are switched off. Resolves when old ones are deleted. */
export function openRestorePoints(profileFolder: string): Promise<void> {
  store.openPointStore(profileFolder);
  openStepChanges(profileFolder);
  return removeOldPoints();
}

/**
 * Takes a folder's restore point before an action. `isOther`: not a work folder, so saved only if it has few files.
 * `until`: see `PointRequest`.
 * `only`: the name of a repository in the folder, to save nothing else; this never returns an earlier point.
 */
export function saveFolder(
  folder: string,
  origin: ActionOrigin,
  reason: string,
  { again = false, isOther = false, only = '', until = Infinity } = {},
) {
  return before({
    until,
    ...(again && { again }),
    ...(isOther && { mostFiles: MOST_FILES_ELSEWHERE }),
    ...(only && { only }),
    folder,
    reason,
    runId: origin.run_id,
    agentId: origin.agent_id,
    agentName: origin.agent_name,
    conversationId: origin.conversation_id,
    ownerId: loadConfig().owner_id,
  });
}

/** Files that can't be restored after the run's next action in `folder`, a real path. `isOther`: as in `saveFolder`. */
export async function uncoveredBy(
  folder: string,
  { run_id }: ActionOrigin,
  { isOther = false } = {},
): Promise<Uncovered | undefined> {
  if (!enabled('checkpoints')) return undefined;
  const recent = await recentPoint(folder, run_id);
  if (!recent) return uncoveredIn(folder, isOther ? MOST_FILES_ELSEWHERE : undefined);
  return recent.uncovered ?? (recent.covered ? undefined : { names: [], count: 0, more: true });
}

/**
 * Takes a restore point, or returns a recent one of the same run, unless `again` is set. Undefined if restore points
 * are switched off or the folder doesn't exist. If the folder can't be copied, the point's record says why; this throws
 * only if the record can't be written.
 */
export async function before(request: store.PointRequest): Promise<CheckpointSummary | undefined> {
  const folder = await realFolder(request.folder);
  if (!folder) return undefined;
  return folderTurns.take([folder], async () => {
    if (!enabled('checkpoints')) return undefined;
    const recent = !request.again && !request.only && (await recentPoint(folder, request.runId));
    // what other agents have changed up to now is recorded before the point: it isn't taken back with it
    if (!recent) await catchUpIn(folder);
    const point = recent || store.summaryOf(await takePoint({ ...request, folder }));
    // never deletes the new point, since it isn't known yet whether an agent will change anything in the folder
    await sweepPoints(pointsOfSteps().add(point.id));
    return point;
  });
}

/** All restore points, the newest first. With `ownerId`, only that owner's points and those without an owner. */
export async function list({ ownerId = '' } = {}): Promise<CheckpointSummary[]> {
  const points = await store.allPoints();
  const running = pointsOfSteps();
  const seen = new Set<string>();
  const isInClosedCopy = inClosedCopies();
  return points
    .filter(
      ({ owner_id, folder }) => (!ownerId || !owner_id || owner_id === ownerId) && !isInClosedCopy(folder),
    )
    .map((point) => {
      const mayBeMinor = point.is_other || seen.has(point.folder);
      if (!point.only) seen.add(point.folder);
      const isMinor = mayBeMinor && !running.has(point.id) && !holdsWork(point);
      return isMinor ? { ...point, is_minor: true } : point;
    });
}

/** What a restore would do. `kept`: the files that the owner has deselected; more may have to stay because of these. */
export function preview(id: string, kept: string[] = []): Promise<RestorePreview | RestoreRefusal> {
  return store.usingPoints('preview', async () => {
    const target = await restorable(id);
    if ('reason' in target) return target;
    return withFoldersOpen(target.folder, foldersOf(target), () => planFor(target, kept));
  });
}

async function planFor(target: Restorable, kept: string[]): Promise<RestorePreview | RestoreRefusal> {
  const { id, folder, at, manifest } = target.point;
  await settleOpenDatabases(folder); // the restore does this first, and would take it for a change since the preview
  const {
    files: planned,
    databases: _,
    newer: __,
    ownModes: ___,
    ownDates: ____,
    left: _____,
    ...plan
  } = await planRestore(target, undefined, kept);
  const undoesOwnersAct = store.isOfUndo(target.point) || target.point.reason === store.BRINGING;
  const files = undoesOwnersAct ? await withNewerMarked(planned, target) : planned;
  // files on a disk that is away can't be compared, so it isn't certain that nothing has changed
  if (!files.length && target.lacksFiles) return { ok: false, reason: 'disk_away' };
  const countOf = (act: PlannedFile['does']) => files.filter(({ does }) => does === act).length;
  const counts = { restore: countOf('replace'), bring_back: countOf('recreate'), remove: countOf('remove') };
  const agents = files.filter(({ yours }) => !yours);
  const in_use = await inUse(target, agents);
  const elsewhere = await changedBeside(
    target,
    agents.map(({ rel }) => rel),
  );
  const total = manifest.length;
  return {
    ok: true,
    id,
    folder,
    at,
    ...counts,
    total,
    files,
    ...(isAtWork(folder) && { at_work: true }),
    ...(in_use && { in_use }),
    ...(elsewhere && { changed_elsewhere: elsewhere }),
    ...plan,
  };
}

/**
 * Marks what agents have changed since the restore or the bringing that the point undoes, and all files that belong
 * together with it.
 */
async function withNewerMarked(files: PlannedFile[], { point, folder }: Restorable): Promise<PlannedFile[]> {
  const changed = await changedByAgents(point.at_ms, point.run_id);
  const isChanged = ({ rel }: PlannedFile) => changed.has(join(folder, rel));
  const fileSets = new Set(files.flatMap((file) => (isChanged(file) ? (file.fileSet ?? []) : [])));
  return files.map((file) =>
    isChanged(file) || fileSets.has(file.fileSet ?? '\0') ? { ...file, isNewer: true } : file,
  );
}

/**
 * Takes a restore point by which the restore can be undone, then restores the folder. `confirmed` are the owner's
 * decisions in the preview. If they are given, only those present files are lost that the owner has agreed to lose.
 */
export async function restore(
  id: string,
  confirmed?: ConfirmedFile[],
  course?: Course,
): Promise<RestoreResult | RestoreRefusal> {
  const result = await store.usingPoints('restore', async (): Promise<RestoreResult | RestoreRefusal> => {
    const point = await store.readPoint(id);
    if (!point) return { ok: false, reason: 'no_such_point' };
    const place = (await realFolder(point.folder)) || point.folder;
    const restoreInTurn = async (): Promise<RestoreResult | RestoreRefusal> => {
      const target = await restorable(id);
      if ('reason' in target) return target;
      const { folder } = target;
      if (!(await isSameFolder(target))) return { ok: false, reason: 'different_folder', folder };
      if (!(await isThere(folder))) await bringBackFolder(target); // an agent may have deleted it
      return withFoldersOpen(folder, foldersOf(target), () => putBackUnlessInUse(target, confirmed, course));
    };
    return folderTurns.take([place], () => keepingDisks(place, restoreInTurn));
  });
  await sweepPoints(pointsOfSteps().add(id));
  return result;
}

async function putBackUnlessInUse(target: Restorable, confirmed?: ConfirmedFile[], course?: Course) {
  const saved = new Set(target.point.manifest);
  const chosen = (confirmed ?? []).filter(({ keep }) => !keep);
  const in_use = await inUse(
    target,
    chosen.map(({ rel }) => ({ rel, does: saved.has(rel) ? 'replace' : 'remove' })),
  );
  if (in_use) return { ok: false, reason: 'in_use', in_use } as const;
  const result = await putBack(target, confirmed, course);
  return { ...result, ...(isAtWork(target.folder) && { at_work: true as const }) };
}

/** Which programs the owner has to close before these files can come back or be removed. */
async function inUse(
  target: Restorable,
  files: Pick<PlannedFile, 'rel' | 'does'>[],
): Promise<InUse | undefined> {
  const found = new Map<string, string[]>();
  const renamed: string[] = [];
  for (const [rel, way] of await waysBack(target, files))
    if (typeof way !== 'string') {
      found.set(rel, way.closeFirst);
      if (way.knowsOldName) renamed.push(rel);
    }
  if (!renamed.length) return summed(found);
  const placeOf = (rel: string) => join(target.folder, rel);
  const missing = files.flatMap(({ rel, does }) => (does === 'remove' || lookAt(placeOf(rel)) ? [] : rel));
  const oldNameOf = await oldNames(target, missing, { known: files.map(({ rel }) => rel) });
  for (const rel of renamed) if (await oldNameOf(rel)) found.delete(rel);
  return summed(found);
}

/** Resolves when all restores have ended, since quitting would cut them short; undefined if none is running. */
export const restoresUnderway = () => (store.isRestoring() ? folderTurns.ended() : undefined);

/** Deletes every restore point, after running saves and restores have ended. */
export async function clearAll(): Promise<true> {
  await folderTurns.ended();
  await store.removeEveryPoint();
  return true;
}

const foldersOf = ({ point }: Restorable) => (point.folders ?? []).map(({ rel }) => rel);

async function recentPoint(folder: string, runId = '') {
  const points = runId ? await store.allPoints() : [];
  return points.find(
    ({ run_id, at_ms, again, ...point }) =>
      run_id === runId && point.folder === folder && !point.only && !again && Date.now() - at_ms < REUSED_MS,
  );
}

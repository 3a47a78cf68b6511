/** A work folder is saved before a run first changes it, so that all the run did there can be taken back in one step. */
import { makeTurns } from '../foundation/turns.ts';
import { workFolderFor } from '../permissions/confinement.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import type {
  CheckpointSummary,
  ConfirmedFile,
  PlannedFile,
  RestorePreview,
  RestoreRefusal,
  RestoreResult,
  Uncovered,
} from '../shared/records/restore.ts';
import { inUse } from './files-in-use.ts';
import * as store from './point-store.ts';
import { putBack } from './put-back.ts';
import { withFoldersOpen } from './folder-looks.ts';
import { isSameFolder, planRestore, realFolder, restorable, type Restorable } from './restore-plan.ts';
import { openStepChanges } from './step-changes.ts';

const REUSED_MS = 15 * 60_000;

/** One point or restore of a folder at a time. A command and a write hold different resource keys. */
const folderTurns = makeTurns();

/** Points are served at once, whatever the switch says now; the promise is that of sweeping old ones. */
export function openRestorePoints(profileFolder: string): Promise<void> {
  store.openPointStore(profileFolder);
  openStepChanges(profileFolder);
  return store.sweepPoints();
}

/** The point before an action changes something in `changedFolder`. Outside every work folder there is none. */
export function saveWorkFolder(changedFolder: string, origin: ActionOrigin, { kind, place }: PolicyRequest) {
  return before({
    folder: workFolderFor(changedFolder, place),
    reason: kind,
    runId: origin.run_id,
    agentId: origin.agent_id,
    agentName: origin.agent_name,
    conversationId: origin.conversation_id,
    ownerId: loadConfig().owner_id,
  });
}

/** What the point before such an action lacks. It tells before the owner answers. */
export async function uncoveredBy(
  changedFolder: string,
  { run_id }: ActionOrigin,
  { place }: PolicyRequest,
): Promise<Uncovered | undefined> {
  const folder = enabled('checkpoints') && (await realFolder(workFolderFor(changedFolder, place)));
  if (!folder) return undefined;
  const recent = await recentPoint(folder, run_id);
  if (!recent) return store.uncoveredIn(folder);
  return recent.uncovered ?? (recent.covered ? undefined : { names: [], count: 0, more: true });
}

/**
 * Takes a point, or answers the one that this run took of the folder lately. Nothing while switched off or without
 * such a folder. A folder that can't be copied still gets a record that says why; only failing to write that fails.
 */
export async function before(request: store.PointRequest): Promise<CheckpointSummary | undefined> {
  const folder = await realFolder(request.folder);
  if (!folder) return undefined;
  return folderTurns.take([folder], async () => {
    if (!enabled('checkpoints')) return undefined;
    const point =
      (await recentPoint(folder, request.runId)) ??
      store.summaryOf(await store.takePoint({ ...request, folder }));
    await store.sweepPoints();
    return point;
  });
}

/** The newest 30. Points without an owner are everybody's; without `ownerId` all are listed. */
export async function list({ ownerId = '' } = {}): Promise<CheckpointSummary[]> {
  const points = await store.allPoints();
  return points.filter(({ owner_id }) => !ownerId || !owner_id || owner_id === ownerId).slice(0, 30);
}

export async function preview(id: string): Promise<RestorePreview | RestoreRefusal> {
  const target = await restorable(id);
  if ('reason' in target) return target;
  return withFoldersOpen(target.folder, foldersOf(target), () => planFor(target));
}

async function planFor(target: Restorable): Promise<RestorePreview> {
  const { id, folder, at, manifest } = target.point;
  const { files, databases: _, ...plan } = await planRestore(target);
  const countOf = (act: PlannedFile['does']) => files.filter(({ does }) => does === act).length;
  const counts = { restore: countOf('replace'), bring_back: countOf('recreate'), remove: countOf('remove') };
  const agents = files.filter(({ does, yours }) => does !== 'remove' && !yours);
  const in_use = await inUse(
    target,
    agents.map(({ rel }) => rel),
  );
  const total = manifest.length;
  return { ok: true, id, folder, at, ...counts, total, files, ...(in_use && { in_use }), ...plan };
}

/** Puts every saved file back and sends away what appeared since, after a point that takes this back in turn. */
export function restore(id: string, confirmed?: ConfirmedFile[]): Promise<RestoreResult | RestoreRefusal> {
  return store.usingPoint(id, async () => {
    const target = await restorable(id);
    if ('reason' in target) return target;
    const { folder } = target;
    return folderTurns.take([folder], async (): Promise<RestoreResult | RestoreRefusal> => {
      // every point may have been deleted while this one waited
      if (!(await store.readPoint(id))) return { ok: false, reason: 'no_such_point' };
      if (!(await isSameFolder(target))) return { ok: false, reason: 'different_folder', folder };
      const result = await withFoldersOpen(folder, foldersOf(target), () =>
        putBackUnlessInUse(target, confirmed),
      );
      await store.sweepPoints();
      return result;
    });
  });
}

async function putBackUnlessInUse(target: Restorable, confirmed?: ConfirmedFile[]) {
  const saved = new Set(target.point.manifest);
  const chosen = (confirmed ?? []).filter(({ rel, keep }) => !keep && saved.has(rel));
  const in_use = await inUse(
    target,
    chosen.map(({ rel }) => rel),
  );
  if (in_use) return { ok: false, reason: 'in_use', in_use } as const;
  return putBack(target, confirmed);
}

/** Undefined when none is under way. Whoever quits meanwhile would find half of a folder as it was. */
export const restoresUnderway = () => (store.isRestoring() ? folderTurns.ended() : undefined);

/** Deletes every point, once those that are being taken or restored are through. */
export async function clearAll(): Promise<true> {
  await folderTurns.ended();
  await store.removeEveryPoint();
  return true;
}

const foldersOf = ({ point }: Restorable) => (point.folders ?? []).map(({ rel }) => rel);

async function recentPoint(folder: string, runId = '') {
  const newest = runId ? (await store.allPoints()).slice(0, 20) : [];
  return newest.find(
    (point) => point.run_id === runId && point.folder === folder && Date.now() - point.at_ms < REUSED_MS,
  );
}

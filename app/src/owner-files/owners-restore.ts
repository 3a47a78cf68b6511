/** Restores a folder from a restore point, and logs that. If the app is killed, the next start finishes the restore. */
import { join } from 'node:path';
import { partFiles } from '../foundation/atomic-write.ts';
import { filesAside } from '../foundation/known-replace.ts';
import { leftovers, type Note } from '../foundation/leftovers.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import type { ActivityEntry } from '../shared/records/activity.ts';
import {
  MOST_LISTED,
  type ConfirmedFile,
  type RestorePreview,
  type RestoreRefusal,
  type RestoreResult,
} from '../shared/records/restore.ts';
import { record } from './activity-log.ts';
import { uncoveredPart } from './coverage.ts';
import { keepForAnswer } from './lasting-points.ts';
import type { Course } from './put-back.ts';
import { readPoint } from './point-store.ts';
import { preview, restore } from './restore-points.ts';
import { isSameState, noteChanges, stateNow, type FileChange } from './step-changes.ts';

interface CutRestore {
  id: string;
  owner_id: string;
  /** The folder's real path. */
  folder: string;
  confirmed?: ConfirmedFile[] | undefined;
  planned: FileChange[];
  /** The id of the restore point that undoes this restore. Missing in older records. */
  undo?: string;
}

/**
 * Finishes the restores during which the app was killed. Changes only files to which the owner had agreed, and only in
 * the versions that the owner saw.
 */
export const cutRestores = leftovers<CutRestore>('restore', async (begun) => {
  const { id, owner_id, folder, confirmed, planned, undo } = begun;
  await Promise.all([partFiles.clear(), filesAside.clear()]);
  const files: FileChange[] = [];
  for (const change of planned) {
    const now = await stateNow(join(folder, change.rel));
    if (isSameState(now, change.now)) files.push({ ...change, now });
  }
  // otherwise the files that were already restored would count as the owner's own work
  const { at_ms: restored = 0 } = (await readPoint(id)) ?? {};
  if (files.length) await noteChanges({ folder, owner_id, restored, files });
  await restoreForOwner(id, confirmed, owner_id, undo);
});

/** What the owner is asked about before a restore. `kept`: the files that they have deselected so far. */
export async function previewForOwner(
  id: string,
  kept: string[] = [],
): Promise<RestorePreview | RestoreRefusal> {
  keepForAnswer();
  return preview(id, kept);
}

export async function restoreForOwner(
  id: string,
  confirmed?: ConfirmedFile[],
  owner_id = loadConfig().owner_id ?? '',
  undo?: string,
): Promise<RestoreResult | RestoreRefusal> {
  let note: Note<CutRestore> | undefined;
  try {
    const begins: Course['begins'] = (folder, planned, undo) =>
      void (note = cutRestores.note({ id, owner_id, folder, confirmed, planned, undo }));
    const done = await restore(id, confirmed, { begins, undo });
    if ('reason' in done) return done;
    const kept = (confirmed ?? []).flatMap(({ rel, keep }) => (keep ? rel : []));
    const staying = uncoveredPart(kept, true, MOST_LISTED);
    const result = { ...done, ...(staying && { staying }) };
    // a restore that partly failed is logged too, since it changed the folder
    if (result.ok || result.came_back || result.removed) await record(restoreEntry(result, owner_id));
    return result;
  } finally {
    note?.drop();
  }
}

function restoreEntry({ at_work: _, ...result }: RestoreResult, owner_id: string): ActivityEntry {
  const { ok, folder, restored, came_back, removed, recycled, failed, failed_count } = result;
  const whereTo = removed > 0 && recycled === removed ? 'to the recycle bin' : 'removed';
  return {
    type: 'restore',
    owner_id,
    kind: 'checkpoint_restore',
    subject: folder,
    ...(ok ? { status: 'completed' } : { status: 'failed', error: cut(failed.join('; '), 300) }),
    decided_by: 'the owner restored a point',
    answer: 'owner',
    detail: `${restored} put back, ${removed} ${whereTo}`,
    counts: { came_back, removed, failed_count },
    result,
  };
}

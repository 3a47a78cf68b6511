/** Restores a point for the owner, and logs that. The next start ends a restore that a kill of the app has cut off. */
import { join } from 'node:path';
import { partFiles } from '../foundation/atomic-write.ts';
import { filesAside } from '../foundation/known-replace.ts';
import { leftovers, type Note } from '../foundation/leftovers.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import type { ActivityEntry } from '../shared/records/activity.ts';
import type { ConfirmedFile, RestoreRefusal, RestoreResult } from '../shared/records/restore.ts';
import { record } from './activity-log.ts';
import { restore } from './restore-points.ts';
import { isSameState, noteChanges, stateNow, type FileChange } from './step-changes.ts';

interface CutRestore {
  id: string;
  owner_id: string;
  /** The folder's real path. */
  folder: string;
  confirmed?: ConfirmedFile[] | undefined;
  planned: FileChange[];
}

/** It touches only what the owner had agreed to, in the versions that they saw. */
export const cutRestores = leftovers<CutRestore>('restore', async (begun) => {
  const { id, owner_id, folder, confirmed, planned } = begun;
  await Promise.all([partFiles.clear(), filesAside.clear()]);
  const files: FileChange[] = [];
  for (const change of planned)
    if (isSameState(await stateNow(join(folder, change.rel)), change.now)) files.push(change);
  // otherwise they would count as the owner's own work
  if (files.length) await noteChanges({ folder, owner_id, files });
  await restoreForOwner(id, confirmed, owner_id);
});

export async function restoreForOwner(
  id: string,
  confirmed?: ConfirmedFile[],
  owner_id = loadConfig().owner_id ?? '',
): Promise<RestoreResult | RestoreRefusal> {
  let note: Note<CutRestore> | undefined;
  try {
    const result = await restore(id, confirmed, (folder, planned) => {
      note = cutRestores.note({ id, owner_id, folder, confirmed, planned });
    });
    // also logged if it partly failed, since the folder was changed
    if (!('reason' in result) && (result.ok || result.came_back || result.removed))
      await record(restoreEntry(result, owner_id));
    return result;
  } finally {
    note?.drop();
  }
}

function restoreEntry(result: RestoreResult, owner_id: string): ActivityEntry {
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
  };
}

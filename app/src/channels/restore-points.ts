/** Restore points: puts a folder back to its state before an agent's run. */
import { asRecords, textOrJson } from '../foundation/outside-values.ts';
import { record } from '../owner-files/activity-log.ts';
import { clearAll, list, preview, restore } from '../owner-files/restore-points.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import type { ActivityEntry } from '../shared/records/activity.ts';
import type { ConfirmedFile, RestoreResult } from '../shared/records/restore.ts';
import { answer } from './registry.ts';

export function registerRestorePointChannels() {
  answer('checkpoints:list', async () => {
    if (!enabled('checkpoints')) return { points: [], enabled: false };
    return { points: await list({ ownerId: loadConfig().owner_id }), enabled: true };
  });
  answer('checkpoints:preview', (id) => preview(String(id)));
  answer('checkpoints:clear', () => clearAll());
  answer('checkpoints:restore', async (id, files) => {
    const { owner_id = '' } = loadConfig();
    const result = await restore(String(id), files && readConfirmed(files));
    // also logged if it partly failed, since the folder was changed
    if (!('reason' in result) && (result.ok || result.came_back || result.removed)) {
      await record(restoreEntry(result, owner_id));
    }
    return result;
  });
}

const readConfirmed = (files: unknown): ConfirmedFile[] =>
  asRecords(files).map(({ rel, seen, keep }) => ({
    rel: textOrJson(rel),
    seen: textOrJson(seen),
    ...(keep === true && { keep }),
  }));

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

/** Restore points: puts a folder back to its state before an agent's run. */
import { asRecords, textOrJson } from '../foundation/outside-values.ts';
import { previewForOwner, restoreForOwner } from '../owner-files/owners-restore.ts';
import { clearAll, list } from '../owner-files/restore-points.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ConfirmedFile } from '../shared/records/restore.ts';
import { answer } from './registry.ts';

export function registerRestorePointChannels() {
  answer('checkpoints:list', async () => {
    if (!enabled('checkpoints')) return { points: [], enabled: false };
    return { points: await list({ ownerId: loadConfig().owner_id }), enabled: true };
  });
  answer('checkpoints:preview', (id) => previewForOwner(String(id)));
  answer('checkpoints:clear', () => clearAll());
  answer('checkpoints:restore', (id, files) => restoreForOwner(String(id), files && readConfirmed(files)));
}

const readConfirmed = (files: unknown): ConfirmedFile[] =>
  asRecords(files).map(({ rel, seen, keep }) => ({
    rel: textOrJson(rel),
    seen: textOrJson(seen),
    ...(keep === true && { keep }),
  }));

/** Restore points: puts a folder back to its state before an agent's run. */
import { asList, asRecords, textOrJson } from '../foundation/outside-values.ts';
import { previewForOwner, restoreForOwner } from '../owner-files/owners-restore.ts';
import { clearAll, list } from '../owner-files/restore-points.ts';
import { followedRuns } from '../runs/followed-runs.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type {
  ConfirmedFile,
  RestorePreview,
  RestoreRefusal,
  RestoreResult,
} from '../shared/records/restore.ts';
import { answer } from './registry.ts';

export function registerRestorePointChannels() {
  answer('checkpoints:list', async () => {
    if (!enabled('checkpoints')) return { points: [], enabled: false };
    return { points: await list({ ownerId: loadConfig().owner_id }), enabled: true };
  });
  answer('checkpoints:preview', async (id, kept) =>
    withRunsAtWork(await previewForOwner(String(id), asList(kept).map(textOrJson))),
  );
  answer('checkpoints:clear', () => clearAll());
  answer('checkpoints:restore', async (id, files) =>
    withRunsAtWork(await restoreForOwner(String(id), files && readConfirmed(files))),
  );
}

/** Notes that a run which has changed the folder goes on. Between two commands, `at_work` is missing otherwise. */
async function withRunsAtWork<Answer extends RestorePreview | RestoreResult | RestoreRefusal>(
  answer: Answer,
) {
  if ('reason' in answer) return answer;
  const runs = new Set(followedRuns.active().map(({ run_id }) => run_id));
  const points = runs.size ? await list() : [];
  const isOn = points.some(({ folder, run_id = '' }) => folder === answer.folder && runs.has(run_id));
  return isOn ? { ...answer, at_work: true as const } : answer;
}

const readConfirmed = (files: unknown): ConfirmedFile[] =>
  asRecords(files).map(({ rel, seen, yours, keep }) => ({
    rel: textOrJson(rel),
    seen: textOrJson(seen),
    ...((yours === 'yes' || yours === 'maybe') && { yours }),
    ...(keep === true && { keep }),
  }));

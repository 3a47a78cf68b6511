/** Restore points: puts a folder back to its state before an agent's run. */
import { asList, asRecords, textOrJson } from '../foundation/outside-values.ts';
import { realPath } from '../foundation/real-path.ts';
import { listJobs } from '../local-actions/executors/background-jobs.ts';
import { leftRunning } from '../local-actions/left-running.ts';
import { mayWrite } from '../owner-files/before-step.ts';
import { previewForOwner, restoreForOwner } from '../owner-files/owners-restore.ts';
import { clearAll, list } from '../owner-files/restore-points.ts';
import { doOverlap } from '../owner-files/watched-folder.ts';
import { foldersChangedIn } from '../permissions/changed-folders.ts';
import { followedRuns } from '../runs/followed-runs.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { BackgroundCommand } from '../shared/records/action.ts';
import type {
  ConfirmedFile,
  RestorePreview,
  RestoreRefusal,
  RestoreResult,
  RunningCommand,
} from '../shared/records/restore.ts';
import { answer } from './registry.ts';

export function registerRestorePointChannels() {
  answer('checkpoints:list', async () => {
    if (!enabled('checkpoints')) return { points: [], enabled: false };
    return { points: await list({ ownerId: loadConfig().owner_id }), enabled: true };
  });
  answer('checkpoints:preview', async (id, kept) =>
    withAgentsAtWork(await previewForOwner(String(id), asList(kept).map(textOrJson))),
  );
  answer('checkpoints:clear', () => clearAll());
  answer('checkpoints:restore', async (id, files) =>
    withAgentsAtWork(await restoreForOwner(String(id), files && readConfirmed(files))),
  );
}

/**
 * Notes that a run which has changed the folder goes on: between two commands, `at_work` is missing otherwise. Adds the
 * commands that go on in the background.
 */
async function withAgentsAtWork<Answer extends RestorePreview | RestoreResult | RestoreRefusal>(
  answer: Answer,
) {
  if ('reason' in answer) return answer;
  const runs = new Set(followedRuns.active().map(({ run_id }) => run_id));
  const points = runs.size ? await list() : [];
  const isOn = points.some(({ folder, run_id = '' }) => folder === answer.folder && runs.has(run_id));
  const commands = await commandsIn(answer.folder);
  return { ...answer, ...(isOn && { at_work: true as const }), ...(commands.length > 0 && { commands }) };
}

/** The agents' commands in the background that may change files in this folder. */
async function commandsIn(folder: string): Promise<RunningCommand[]> {
  const changes = ({ agent_id, command, cwd }: BackgroundCommand) => {
    const request = { kind: 'run_command', agent_id, command, cwd };
    const places = [cwd, ...foldersChangedIn(request)].filter(Boolean);
    return mayWrite(request) && places.some((place) => doOverlap(folder, realPath(place)));
  };
  return [...listJobs(), ...(await leftRunning())].flatMap((job) =>
    job.running && changes(job) ? { id: job.id, command: job.command } : [],
  );
}

const readConfirmed = (files: unknown): ConfirmedFile[] =>
  asRecords(files).map(({ rel, seen, yours, keep }) => ({
    rel: textOrJson(rel),
    seen: textOrJson(seen),
    ...((yours === 'yes' || yours === 'maybe') && { yours }),
    ...(keep === true && { keep }),
  }));

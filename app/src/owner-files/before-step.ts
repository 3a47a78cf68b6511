import { workFolderFor } from '../permissions/confinement.ts';
import { PROGRAM_KINDS } from '../permissions/kind-groups.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { includesOthersWork } from './owners-changes.ts';
import { realFolder } from './restore-plan.ts';
import { saveWorkFolder } from './restore-points.ts';
import { watchStep } from './step-watch.ts';

/** Takes a restore point and, if the step runs a program, watches the folder until the returned function is called. */
export async function beforeStep(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  const beganAt = Date.now();
  const save = (options?: { again: true }) =>
    saveWorkFolder(changedFolder, origin, request, options).catch(
      (failure: Error) => void console.error(`no restore point was taken: ${failure.message}`),
    );
  const point = await save();
  const folder = await realFolder(workFolderFor(changedFolder, request.place));
  if (!folder || !PROGRAM_KINDS.has(request.kind)) return undefined;
  const { owner_id = '' } = loadConfig();
  const who = { owner_id, conversation_id: origin.conversation_id };
  return watchStep(folder, who, point, async ({ files, hasMore }) => {
    // what the owner has done since an earlier point of the run is in none, and this program may destroy it
    const isOlder = point?.covered && point.at_ms < beganAt;
    if (isOlder && (hasMore || (await includesOthersWork(folder, files, point.at_ms))))
      await save({ again: true });
  });
}

import { workFolderFor } from '../permissions/confinement.ts';
import { PROGRAM_KINDS } from '../permissions/kind-groups.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { realFolder } from './restore-plan.ts';
import { saveWorkFolder } from './restore-points.ts';
import { watchStep } from './step-watch.ts';

/** Takes a restore point and, if the step runs a program, watches the folder until the returned function is called. */
export async function beforeStep(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  const point = await saveWorkFolder(changedFolder, origin, request).catch(
    (failure: Error) => void console.error(`no restore point was taken: ${failure.message}`),
  );
  const folder = await realFolder(workFolderFor(changedFolder, request.place));
  if (!folder || !PROGRAM_KINDS.has(request.kind)) return undefined;
  const { owner_id = '' } = loadConfig();
  return watchStep(folder, { owner_id, conversation_id: origin.conversation_id }, point ?? undefined);
}

/** The activity log: what agents did on this computer, with undo. */
import { list } from '../owner-files/activity-log.ts';
import { withProgramsOf } from '../owner-files/files-in-use.ts';
import { undoRow } from '../owner-files/undo-change.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { shell } from '../shell/index.ts';
import { answer } from './registry.ts';

export function registerActivityChannels() {
  answer('activity:list', async (opts) => ({
    entries: await list({
      limit: Number(opts?.limit) || undefined,
      agentId: String(opts?.agentId ?? ''),
      ownerId: loadConfig().owner_id,
    }),
  }));
  answer('activity:undo', async (id, opts) =>
    withProgramsOf(await undoRow(String(id), { force: Boolean(opts?.force) })),
  );
  answer('activity:show', (path) => {
    shell.desktop.showInFolder(String(path)).catch((failure: Error) => {
      console.error(`a file could not be shown in its folder: ${failure.message}`);
    });
    return true;
  });
}

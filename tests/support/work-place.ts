// A conversation with a folder, on a computer of its own, for one test.
import { join } from 'node:path';
import { fillFolder, type FolderMap } from './folders.ts';
import { makeComputer } from '../../app/src/permissions/test-computer.ts';
import { saveConfig } from '../../app/src/settings/settings-record.ts';
import { makeShellInMemory, type Computer } from '../../app/src/shell/in-memory.ts';
import { useShell } from '../../app/src/shell/index.ts';
import { openActivityLog, record } from '../../app/src/owner-files/activity-log.ts';
import { openWorkPlaces } from '../../app/src/owner-files/place-record.ts';
import { openRestorePoints } from '../../app/src/owner-files/restore-points.ts';
import { writeUndoably } from '../../app/src/owner-files/undoable-write.ts';
import { choose } from '../../app/src/owner-files/work-places.ts';

export const talk = { owner: 'dana', agent: 'maya', conversation: 'talk' };
export const origin = { agent_id: 'maya', agent_name: 'Maya', run_id: 'run', conversation_id: 'talk' };

export async function makePlace(files: FolderMap = {}, abilities: Partial<Computer> = {}) {
  const computer = makeComputer();
  const shell = makeShellInMemory(abilities);
  const profile = computer.at('profile');
  useShell(shell);
  saveConfig({ owner_id: talk.owner });
  openWorkPlaces(profile);
  await Promise.all([openActivityLog(profile), openRestorePoints(profile)]);
  const folder = fillFolder(computer.at('my work'), files);
  await choose(talk, folder);
  return { computer, shell, folder, at: (name: string) => join(folder, name) };
}

/** Writes a file as an agent's tool does, and adds that to the activity log. */
export async function agentWrites(path: string, text: string, more = {}) {
  const row = { type: 'action', status: 'completed', owner_id: talk.owner, kind: 'write_file' } as const;
  await record({ ...row, ...origin, ...(await writeUndoably(path, text, { overwrite: true })), ...more });
}

// Opens the part of the app that carries out agents' actions, with a folder of the owner's files and with the activity
// log, which keeps earlier versions of changed files.
import { makeFolder, type FolderMap } from './folders.ts';
import { openActions } from './practice-actions.ts';
import { openActivityLog, record } from '../../app/src/owner-files/activity-log.ts';
import { setMode } from '../../app/src/permissions/policy-changes.ts';

export async function openFiles(files: FolderMap = {}, mode: 'bypass' | 'ask' = 'bypass') {
  const actions = await openActions({ ownerFiles: { record } });
  await openActivityLog(actions.profile);
  setMode(mode);
  const folder = makeFolder(files);
  return { ...actions, folder, at: (name: string) => `${folder}/${name}` };
}

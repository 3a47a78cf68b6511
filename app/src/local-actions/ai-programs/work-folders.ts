/** Chooses the folders that a job may use, before the owner is asked, so that the card can name them. */
import { join } from 'node:path';
import { isFolder } from '../../foundation/file-errors.ts';
import { isUnseenPlace } from '../../foundation/network-path.ts';
import { asList } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import { absolutePath } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { recentFolders } from './recent-folders.ts';

const MOST_NAMED = 8;
const RECENT_GIVEN = 6;

/** `place`: the paths that the owner picked for the conversation, maybe only files. */
export function workFolderOf(action: OutboxAction, place: readonly string[]): string {
  return chosenFoldersOf(action)[0] ?? place.find(isFolder) ?? defaultFolder(action.agent_name);
}

/** The folders that the agent named, the work folder first. */
export const chosenFoldersOf = (action: OutboxAction) => [
  ...new Set([absolutePath(action.payload.cwd) ?? [], foldersOf(action)].flat()),
];

export async function extraFoldersOf(action: OutboxAction, cwd: string, place: readonly string[]) {
  const { payload } = action;
  const named = foldersOf(action);
  const readsAnywhere = !named.length && !payload.cwd && !place.length && payload.access === 'read';
  const folders = readsAnywhere ? (await recentFolders(RECENT_GIVEN)).map(({ path }) => path) : named;
  return folders.filter((folder) => folder !== cwd);
}

/** Replaces characters that some file systems forbid with spaces, and shortens the name. The result may be empty. */
export const safeName = (name: string, most: number) =>
  cut(name.replace(/[<>:"/\\|?*\0-\x1f]/g, ' ').trim(), most);

function foldersOf({ payload }: OutboxAction): string[] {
  const named = asList(payload.folders).slice(0, MOST_NAMED);
  return [...new Set(named.flatMap((folder) => absolutePath(folder) ?? []))].filter(
    (folder) => isUnseenPlace(folder) || isFolder(folder),
  );
}

function defaultFolder(agentName: string): string {
  const name = `${new Date().toISOString().slice(0, 10)} ${safeName(agentName, 40) || 'agent'}`;
  return join(shell.app.folder('documents'), 'Zevovozo', 'AI work', name);
}

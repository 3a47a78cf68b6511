// What a view of the Drive covers: all of it, or chosen folders.
import { asList, asRecord, asText } from '../host/index.ts';
import { t } from './words.ts';

export interface Folder {
  id: string;
  name: string;
}

export interface DriveScope {
  isWhole: boolean;
  folders: Folder[];
}

export interface DriveView {
  id: string;
  /** The name that the owner typed. If it is empty, `name` holds a placeholder to show in its place. */
  label: string;
  name: string;
  scope: DriveScope;
}

export const readFolders = (list: unknown): Folder[] =>
  asList(list)
    .map(asRecord)
    .map(({ id, name }) => ({ id: asText(id), name: asText(name) }));

export function readScope(scope: unknown): DriveScope {
  const { all_drive, folders } = asRecord(scope);
  const chosen = readFolders(folders);
  return { isWhole: all_drive === true || (all_drive !== false && !chosen.length), folders: chosen };
}

/** Says what a Drive view covers: the whole Drive, or only the chosen folders, even if none is chosen. */
export function scopeText({ isWhole, folders }: DriveScope): string {
  if (isWhole) return t('driveInstances.wholeDrive');
  const names = folders.map(({ name }) => name).filter(Boolean);
  return t('driveInstances.scopeFolders', { count: names.length, names: firstOf(names, 3) });
}

export const firstOf = (names: string[], most: number) =>
  names.slice(0, most).join(', ') + (names.length > most ? '…' : '');

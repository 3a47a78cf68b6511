/** Tells a folder that was deleted from one that was renamed or removed with its disk. */
import { dirname, join } from 'node:path';
import { access, constants, entriesOf, lstat, stat } from '../foundation/exact-names.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { disksBelow, isSameDisk, mountedAt } from '../foundation/mounts.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';

/** The facts by which a folder is recognised after it was renamed. */
export interface FolderIdentity {
  /** The folder's real path. */
  folder: string;
  /** When the folder was created, in milliseconds since 1970; 0 if the file system doesn't tell. */
  folder_born: number;
  /** The folder's number on its disk. */
  folder_inode?: number;
  /** The folder's disk and where it was mounted, see `mountedAt`. Missing in older records. */
  folder_disk?: string;
}

export async function identityOf(folder: string): Promise<FolderIdentity> {
  const { birthtimeMs, ino } = await stat(folder);
  return { folder, folder_born: birthtimeMs, folder_inode: ino, folder_disk: mountedAt(folder) };
}

/** The other disks that are mounted inside a folder, as `mountedAt` names them, but with relative paths. */
export const disksInside = (folder: string) =>
  [...disksBelow(folder).keys()].map((place) => pathBelow(folder, mountedAt(place)));

/**
 * Whether the folder's disk isn't connected, or the encrypted folder to which it belongs is closed. Another disk or an
 * empty folder may be at the same path then. Files written there might not be encrypted, and often the disk could no
 * longer be mounted there.
 */
export const isDiskAway = ({ folder, folder_disk }: { folder: string; folder_disk?: string | undefined }) =>
  folder_disk !== undefined && !isSameDisk(mountedAt(folder), folder_disk);

/** Whether a folder was deleted, rather than renamed or removed with its disk. */
export async function isDeleted({ folder, folder_born, folder_inode }: FolderIdentity): Promise<boolean> {
  const parent = dirname(folder);
  if ((await isThere(folder)) || (await realFolder(parent)) !== parent) return false;
  const mayWrite = await access(parent, constants.W_OK).then(
    () => true,
    () => false,
  );
  for (const { name } of mayWrite ? await entriesOf(parent) : []) {
    const found = await lstat(join(parent, name)).catch(() => undefined);
    if (found?.birthtimeMs === folder_born && found.ino === (folder_inode ?? found.ino)) return false;
  }
  return mayWrite;
}

/** Whether the system can't say if the folder exists, as when the connection to another computer is lost. */
export const isOutOfReach = (path: string): Promise<boolean> =>
  unlessMissing(stat(path)).then(
    () => false,
    () => true,
  );

/** The real path of a folder; empty if there is no folder at this path. */
export async function realFolder(path: string): Promise<string> {
  const found = await stat(path).catch(() => undefined);
  return found?.isDirectory() ? realPath(path) : '';
}

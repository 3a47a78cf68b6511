// Checks the disk space for an update, which is needed for the archive and for the unpacked copy. `loader.ts`, which
// starts the app, silently skips an update without enough space, so the owner is told before.
import { existsSync, statSync } from 'node:fs';
import { freeBytes } from '../foundation/free-bytes.ts';
import { SPACE_TO_START } from '../loader/payload-archive.ts';
import { versionFolder } from '../loader/staged-state.ts';

/** How many times larger an unpacked copy is than its archive. */
const UNPACKED_TIMES = 4;

/** Begins like the system's error for a full disk, so that the app's windows recognise it as one. */
export const NO_SPACE = 'ENOSPC: no room for the update';

/** Throws if there isn't enough space to download and unpack an archive of this size. */
export function checkSpaceFor(size: number, root: string) {
  if (freeBytes(root) < size * (1 + UNPACKED_TIMES) + SPACE_TO_START) throw new Error(NO_SPACE);
}

/** Whether there is enough space for the next start to unpack the downloaded version. */
export function canStart(root: string, version: string): boolean {
  const { unpacked, archive } = versionFolder(root, version);
  if (existsSync(unpacked)) return true;
  const size = statSync(archive, { throwIfNoEntry: false })?.size ?? 0;
  return freeBytes(root) >= size * UNPACKED_TIMES + SPACE_TO_START;
}

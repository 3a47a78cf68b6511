// An update needs room twice: for its archive, and for the copy that the next start runs from. The loader passes over one
// that has none without a word, so whoever wants it is told before.
import { existsSync, statSync } from 'node:fs';
import { freeBytes } from '../foundation/free-bytes.ts';
import { ROOM_TO_START } from '../loader/payload-archive.ts';
import { versionFolder } from '../loader/staged-state.ts';

/** Of what an archive holds to its own size. */
const UNPACKED_TIMES = 4;

/** In the words of a write that finds the disk full, which every window knows. */
export const NO_ROOM = 'ENOSPC: no room for the update';

/** Before the download of an archive of this size. */
export function checkRoomFor(size: number, root: string) {
  if (freeBytes(root) < size * (1 + UNPACKED_TIMES) + ROOM_TO_START) throw new Error(NO_ROOM);
}

/** Whether the next start can run the version that is staged. */
export function canStart(root: string, version: string): boolean {
  const { unpacked, archive } = versionFolder(root, version);
  if (existsSync(unpacked)) return true;
  const size = statSync(archive, { throwIfNoEntry: false })?.size ?? 0;
  return freeBytes(root) >= size * UNPACKED_TIMES + ROOM_TO_START;
}

import { rm } from '../foundation/exact-names.ts';
import { isDiskFull } from '../foundation/file-errors.ts';
import type { Discarded } from '../shared/records/work.ts';
import { shell } from '../shell/index.ts';

/** Sends a file or folder to the recycle bin, or deletes it if there is no bin. The file may be gone already. */
export async function discard(path: string): Promise<Discarded> {
  if (await recycle(path)) return 'recycled';
  await rm(path, { recursive: true, force: true });
  return 'deleted';
}

/** Sends a file or folder to the recycle bin; false if there is no bin. Throws on a full disk. */
export async function recycle(path: string): Promise<boolean> {
  try {
    await shell.desktop.trash(path);
    return true;
  } catch (failure) {
    if (isDiskFull(failure)) throw failure;
    return false;
  }
}

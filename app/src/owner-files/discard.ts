import { rm } from 'node:fs/promises';
import type { Discarded } from '../shared/work-records.ts';
import { shell } from '../shell/index.ts';

/** Sends a file or folder to the recycle bin, and deletes it where there is none. One that is gone already is fine. */
export async function discard(path: string): Promise<Discarded> {
  try {
    await shell.desktop.trash(path);
    return 'recycled';
  } catch {
    await rm(path, { recursive: true, force: true });
    return 'deleted';
  }
}

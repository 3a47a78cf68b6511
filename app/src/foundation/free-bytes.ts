import { statfsSync } from 'node:fs';

/** The free space on the disk that holds this folder; `Infinity` if the system doesn't say. */
export function freeBytes(folder: string): number {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return Infinity;
  }
}

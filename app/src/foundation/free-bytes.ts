import { statfsSync } from 'node:fs';

/** What is free on the disk that holds this folder; endless where there is no telling. */
export function freeBytes(folder: string): number {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return Infinity;
  }
}

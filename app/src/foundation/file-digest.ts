// SHA-256 in lower-case hexadecimal. The activity log, restore points and the code that carries out agents' actions
// compare files by it.
import { createHash } from 'node:crypto';
import { readingStream, readSmallFile, stat } from './exact-names.ts';

/**
 * A file up to this size is read whole, which takes a third of the time of reading it in pieces. Code that compares
 * files by size and time compares files up to this size by content too.
 */
export const SMALL = 64 * 1024;

/** A string is hashed as UTF-8. */
export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** The digest of the file, or of its first `length` bytes. Empty if the path is no readable plain file. */
export async function sha256File(path: string, length = Infinity): Promise<string> {
  try {
    const found = await stat(path);
    if (!found.isFile()) return ''; // a pipe or a device would never end
    if (found.size <= SMALL) return sha256((await readSmallFile(path)).subarray(0, length));
    const hash = createHash('sha256');
    let left = length;
    for await (const piece of readingStream(path, { highWaterMark: 1024 * 1024 })) {
      hash.update((piece as Buffer).subarray(0, left));
      left -= (piece as Buffer).length;
      if (left <= 0) break;
    }
    return hash.digest('hex');
  } catch {
    return '';
  }
}

// SHA-256 in lower-case hexadecimal: how log, restore points and executors tell one content from another.
import { createHash } from 'node:crypto';
import { readingStream, stat } from './exact-names.ts';

/** A text counts as its UTF-8 bytes. */
export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** Empty when it is no plain file or can't be read. Piece by piece, so a large file holds nobody up. */
export async function sha256File(path: string): Promise<string> {
  try {
    if (!(await stat(path)).isFile()) return ''; // a pipe or a device would never end
    const hash = createHash('sha256');
    for await (const piece of readingStream(path, { highWaterMark: 256 * 1024 })) hash.update(piece);
    return hash.digest('hex');
  } catch {
    return '';
  }
}

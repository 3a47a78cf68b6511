/** Writes an answer's body into a file, piece by piece. */
import type { FileHandle } from 'node:fs/promises';

interface Receiving {
  /** The largest number of bytes. If more arrive, receiving fails with the message `tooLarge`. */
  most: number;
  tooLarge: string;
  onBytes?(piece: Uint8Array, received: number): void;
  /** The longest wait between two pieces. */
  idleMs?: number;
}

/** Writes the answer's body into the file, closes it, and returns the number of bytes. After a failure the file stays. */
export async function receiveFile(
  answer: Response,
  file: FileHandle,
  { most, tooLarge, onBytes, idleMs = 30_000 }: Receiving,
): Promise<number> {
  const reader = answer.body?.getReader();
  let silence: NodeJS.Timeout | undefined;
  const stalled = new Promise<never>((_, reject) => {
    silence = setTimeout(() => reject(new Error('transfer stalled')), idleMs);
  });
  let received = 0;
  try {
    while (reader) {
      const { done, value } = await Promise.race([reader.read(), stalled]);
      if (done) break;
      silence?.refresh();
      received += value.length;
      if (received > most) throw new Error(tooLarge);
      await file.appendFile(value);
      onBytes?.(value, received);
    }
    return received;
  } finally {
    clearTimeout(silence);
    // `cancel` isn't awaited, since a dead connection may never confirm the cancelling
    reader?.cancel().catch(() => {});
    await file.close();
  }
}

/** Writes an answer's body into a file, piece by piece. */
import type { FileHandle } from 'node:fs/promises';
import { errorCode } from './file-errors.ts';
import { piecesOf } from './limited-body.ts';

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
  { most, tooLarge, onBytes, idleMs }: Receiving,
): Promise<number> {
  let received = 0;
  try {
    for await (const piece of piecesOf(answer, most, idleMs)) {
      received += piece.length;
      await file.appendFile(piece);
      onBytes?.(piece, received);
    }
    return received;
  } catch (failure) {
    throw errorCode(failure) === 'too_large' ? new Error(tooLarge, { cause: failure }) : failure;
  } finally {
    await file.close();
  }
}

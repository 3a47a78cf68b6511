/**
 * Copies files that others may be writing. Node's own `copyFile` never ends if the file gets shorter meanwhile, and
 * keeps one of its few file threads busy for good. That may happen even if the file got shorter before: a folder on
 * another computer may tell the earlier size for a while.
 */
import type { FileHandle } from 'node:fs/promises';
import { constants, copyFile as copyByNode, open, readingStream, stat } from './exact-names.ts';
import { SMALL } from './file-digest.ts';
import { BLOCK } from './file-facts.ts';
import { isByProgram, isOnNetwork } from './mounts.ts';

const PIECE = 1024 * 1024;
const ZEROS = Buffer.alloc(PIECE);

/**
 * Copies a file with its mode, up to the size that it has when the copy begins. Fails if the name is taken. Empty parts
 * that take no room on the disk, as in the disk image of a virtual machine, take none in the copy either.
 */
export async function copyFile(source: string, copy: string) {
  // a small file is copied too quickly to get shorter meanwhile, and Node's own function is the fastest
  if ((await stat(source)).size <= SMALL && !isOnNetwork(source) && !isByProgram(source))
    return copyByNode(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  if (await sharesBlocks(source, copy)) return;
  const from = await open(source, 'r');
  try {
    const { mode } = await from.stat();
    const to = await open(copy, 'wx', mode);
    try {
      await copyContent(from, to);
      // the system gives a new file fewer rights than `mode` if the umask says so; a company's drive may refuse `chmod`
      if (((await to.stat()).mode ^ mode) & 0o777) await to.chmod(mode).catch(() => {});
    } finally {
      await to.close();
    }
  } finally {
    await from.close();
  }
}

/**
 * Copies the content of an open file into a new one, as `copyFile` does. Returns false if the file got shorter meanwhile,
 * or once `isNeedless` says that nobody needs the copy.
 */
export async function copyContent(
  from: FileHandle,
  to: FileHandle,
  isNeedless = async () => false,
): Promise<boolean> {
  const { size, blocks } = await from.stat();
  const hasHoles = blocks * BLOCK < size;
  const piece = Buffer.allocUnsafe(Math.min(size, PIECE) || 1);
  let at = 0;
  while (at < size) {
    const { bytesRead } = await from.read(piece, 0, Math.min(piece.length, size - at), at);
    if (!bytesRead || (await isNeedless())) break;
    const isEmpty = hasHoles && piece.subarray(0, bytesRead).equals(ZEROS.subarray(0, bytesRead));
    for (let done = isEmpty ? bytesRead : 0; done < bytesRead;)
      done += (await to.write(piece, done, bytesRead - done, at + done)).bytesWritten;
    at += bytesRead;
  }
  if (hasHoles) await to.truncate(at);
  return at === size;
}

/** Overwrites a file's content, but keeps the file itself: a program that has it open then adds to the new content. */
export async function writeInPlace(copy: string, place: string) {
  const file = await open(place, 'r+');
  try {
    let size = 0;
    for await (const bytes of readingStream(copy, { highWaterMark: 1024 * 1024 }))
      size += (await file.write(bytes as Buffer, 0, undefined, size)).bytesWritten;
    await file.truncate(size);
  } finally {
    await file.close();
  }
}

/** Lets the copy share the blocks of the source, if the disk can do that: then nothing is copied. */
const sharesBlocks = (source: string, copy: string) =>
  copyByNode(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false,
  );

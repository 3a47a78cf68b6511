import { lstat, open } from '../foundation/exact-names.ts';

/** How mail programs call the files of letters: by a number, in a folder `new` or `cur`, or with this ending. */
const NAME = /(^|[\\/])(\d+|(new|cur)[\\/][^\\/]+|[^\\/]+\.emlx?)$/;
const HEAD_BYTES = 16 * 1024;
/** Lines that mail servers write at the beginning of each letter which they deliver. */
const DELIVERED = /^(Received|Return-Path|Delivered-To|X-Original-To): /im;

/** Whether a file is a single letter that somebody has sent. */
export async function isReceivedLetter(path: string): Promise<boolean> {
  const isFile = NAME.test(path) && (await lstat(path).catch(() => undefined))?.isFile();
  const file = isFile ? await open(path, 'r').catch(() => undefined) : undefined;
  if (!file) return false;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const [head = ''] = buffer.toString('latin1', 0, bytesRead).split(/\r?\n\r?\n/);
    return DELIVERED.test(head);
  } finally {
    await file.close();
  }
}

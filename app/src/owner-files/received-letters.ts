/**
 * Keeps a restore from destroying letters that have come in while an agent's program ran, perhaps because it has fetched
 * the mail: they are no longer on the server, or mail programs delete them there once they are gone here.
 */
import { join } from 'node:path';
import { readingStream, readSmallFile } from '../foundation/exact-names.ts';
import { SMALL } from '../foundation/file-digest.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { sizeOf } from './moved-files.ts';
import { savedCopy } from './point-store.ts';
import type { Restorable } from './restorable.ts';

/** How mail programs call the file of a letter: by a number, in a folder `new` or `cur`, or with this ending. */
const LETTER = /(^|[\\/])(\d+|(new|cur)[\\/][^\\/]+|[^\\/]+\.emlx?)$/;
/** How they call a file that holds a whole folder of letters, and how each letter begins there. */
const MAILBOX = /(^|[\\/])[^.\\/]+(\.mbo?x)?$/i;
const NEXT = /^From /m;
/** How much is read: the beginning of a letter, and the end of a mailbox. */
const HEAD_BYTES = 16 * 1024;
const MOST_READ = 64 * 1024 ** 2;
/** Lines that mail servers write at the beginning of each letter which they deliver. */
const DELIVERED = /^(Received|Return-Path|Delivered-To|X-Original-To): /im;

/** Marks the files with letters that the restore brings back nowhere: agents may have moved the others. */
export async function keepReceivedLetters(
  { point, folder }: Restorable,
  files: PlannedFile[],
  newer: ReadonlyMap<string, string>,
) {
  if (point.reason.startsWith('undo restore')) return; // what it takes back is in the restored point
  const present = new Map<PlannedFile, string[]>();
  for (const file of files) {
    if (file.yours || file.does === 'recreate') continue;
    const letters = await lettersIn(join(folder, file.rel), file.rel);
    if (letters.length) present.set(file, letters);
  }
  const saved = new Map<PlannedFile, string[]>();
  for (const file of present.size ? files : [])
    if (file.does !== 'remove')
      saved.set(file, await lettersIn(newer.get(file.rel) ?? savedCopy(point.id, file.rel), file.rel));
  // a mailbox that stays doesn't get back the letters that were moved away from it, so these stay too
  for (let isSettled = false; !isSettled;) {
    const back = new Set([...saved].flatMap(([file, letters]) => (file.yours ? [] : letters)));
    const needed = [...present].filter(
      ([file, letters]) => !file.yours && letters.some((letter) => !back.has(letter)),
    );
    for (const [file] of needed) file.yours = 'maybe';
    isSettled = !needed.length;
  }
}

/** What tells each received letter of a file from others. Empty if `rel` isn't called as mail programs do. */
async function lettersIn(path: string, rel: string): Promise<string[]> {
  const isLetter = LETTER.test(rel);
  if (!isLetter && !MAILBOX.test(rel)) return [];
  const text = await textOf(path, isLetter).catch(() => '');
  if (!isLetter && !text.startsWith('From ') && text.length < MOST_READ) return [];
  return (isLetter ? [text] : text.split(NEXT)).flatMap((letter) => {
    const [head = ''] = letter.split(/\r?\n\r?\n/, 1);
    return DELIVERED.test(head) ? (/^Message-ID:\s*(\S+)/im.exec(head)?.[1] ?? head) : [];
  });
}

async function textOf(path: string, isLetter: boolean): Promise<string> {
  const size = await sizeOf(path);
  if (size <= SMALL) return size ? (await readSmallFile(path)).toString('latin1') : '';
  const part = isLetter ? { end: HEAD_BYTES } : { start: Math.max(0, size - MOST_READ) };
  const pieces: Buffer[] = [];
  for await (const piece of readingStream(path, { highWaterMark: 1024 ** 2, ...part }))
    pieces.push(piece as Buffer);
  return Buffer.concat(pieces).toString('latin1');
}

/**
 * Finds files with text that would be nowhere else if a restore or an undo took them back. An agent may have moved
 * e-mails from the inbox to the archive, for example, or have packed a list of sales before the till began a new one.
 * The inbox and the list stay as they are if they have got new entries since, so the old entries are only in the
 * agent's files. E-mails and appointments may also have come in while an agent's program ran, perhaps because it has
 * fetched them. They are no longer on the server, or the next synchronization deletes them there once they are gone
 * here.
 */
import { basename, extname } from 'node:path';
import { onDisk, readBeginning, stat } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { hasOnlyGrown, piecesOf, withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { cutIntoLines } from '../foundation/lines.ts';
import { beginsBinary, inUtf8, isBinaryFile, MOST_FOR_ENCODING } from '../foundation/text-file.ts';
import { finderOfAlike, withoutAlike, type FindAlike } from './alike-lines.ts';
import { withLetters } from './coded-letters.ts';
import { differingRows, isDatabase, withScratch } from './databases.ts';
import { finderOf } from './find-texts.ts';
import { kindOf, packingOf, unpackedFrom, type ReadableKind } from './packed-content.ts';
import { laterCopy, pointHolding } from './point-store.ts';

/**
 * Lines shorter than `SHORTEST`, such as a closing bracket, are in many files. They only count if a text has lost
 * nothing but such short lines, as a shopping list may, and if they have at least `SHORTEST_IN_LISTS` characters.
 */
const SHORTEST = 8;
const SHORTEST_IN_LISTS = 3;
/** A longer line counts as several: joining and comparing it would take too long at once. */
const LONGEST = 100_000;
/** How many lines that are gone from some files are looked for in others. */
const MOST_LINES = 100_000;
/**
 * The largest table in which a file's lines are noted: one bit for each line, at a place that follows from the line's
 * hash. If another line leads to the same place, the file seems to have that line too.
 */
const MOST_BYTES_OF_BITS = 8 * 1024 ** 2;
/** How many of the lines that are gone from some files are looked for in a packed file. */
const MOST_IN_PACKED = 20;
/**
 * Lines with mostly digits are measured values. Other programs write them in another way, such as with other separators
 * or as bytes. If only a few are gone, somebody has corrected them.
 */
const FEWEST_MEASURED = 5;
/** Some programs write all entries of a list into one line. */
const NEXT_ENTRY = /(\},|>(?=<))/g;
/**
 * The characters that separate the fields of a table's line, or a task's mark from its text. An agent may have put the
 * fields into cells of a spreadsheet.
 */
const BETWEEN_FIELDS = /[,;|"\t()[\]]/;
/**
 * How mail programs name the file of an e-mail: by a number, in a folder `new` or `cur`, or with the ending ".eml" or
 * ".emlx".
 */
const LETTER = /(^|[\\/])(\d+|(new|cur)[\\/][^\\/]+|[^\\/]+\.emlx?)$/;
/** How mail programs name a file that holds a whole folder of e-mails, and how each e-mail begins there. */
const MAILBOX = /(^|[\\/])[^.\\/]+(\.mbo?x)?$/i;
const FIRST = 'From ';
const NEXT = /^From /m;
/** How much of an e-mail is read. */
const HEAD_BYTES = 16 * 1024;
/** Lines that mail servers write at the beginning of each e-mail which they deliver. */
const DELIVERED = /^(Received|Return-Path|Delivered-To|X-Original-To): /im;
/** How programs name the file of an appointment or a contact. */
const ENTRY = /\.(ics|vcf)$/i;
/** The lines with the id of an appointment or a contact, and with the times at which it was changed. */
const ENTRY_ID = /^UID[^:\n]*:(.*)/im;
const CHANGED =
  /^(?:DTSTAMP|CREATED|LAST-MODIFIED|REV)[^:\n]*:(\d{4})-?(\d\d)-?(\d\d)T(\d\d):?(\d\d):?(\d\d)/gim;
/** An entry that was changed this long before its file was written came from elsewhere, such as the owner's phone. */
const FROM_ELSEWHERE_MS = 60_000;

/**
 * A restore or undo would take back the files `taken`. Returns those that have got lines which are gone from the files
 * `staying`: an agent may have moved the lines there, maybe in another form, with a further field for example. Texts
 * too large to be searched count as if that had happened.
 */
export async function withMovedLines<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
): Promise<File[]> {
  const gone = new Set<string>();
  const moved = new Set<string>();
  const texts: TwoVersions[] = [];
  const documents: TwoVersions[] = [];
  for (const file of taken.length ? staying : []) {
    if (await isBinaryFile(file.saved)) {
      // also looks for the file's name: if an agent has packed the file into an archive, the archive lists that name
      if (await isThere(file.present))
        gone.add(Buffer.from(onDisk(basename(file.present))).toString('latin1'));
      if ((await packingOf(file.saved)) === 'known') documents.push(file);
    } else if (!(await hasOnlyGrown(file))) texts.push(file);
  }
  const { near, beyond } = await withinReach(texts);
  const isText = new Set(near);
  let shortest = SHORTEST;
  for (const file of [...near, ...(await withinReach(documents)).near]) {
    if (gone.size >= MOST_LINES) break;
    let lines = await linesGoneFrom(file, SHORTEST);
    if (!lines.gone.length && isText.has(file)) {
      lines = await linesGoneFrom(file, SHORTEST_IN_LISTS);
      if (lines.gone.length) shortest = SHORTEST_IN_LISTS;
    }
    // of databases and packed documents, only lines count that aren't there in another form either, since programs
    // rewrite many lines in these files
    for (const line of isText.has(file) ? lines.gone : lines.moved) gone.add(line);
    for (const line of lines.moved) moved.add(line);
  }
  // what comes back in other files isn't gone: all notes may begin with the same heading
  const back = taken.flatMap(({ saved }) => (saved ? { present: saved, saved: '' } : []));
  for (const { present } of gone.size ? (await withinReach(back)).near : [])
    for await (const lines of linesOf(present, shortest))
      for (const line of lines) if (gone.delete(line)) moved.delete(line);
  const measured = new Set([...gone].filter(isMeasured));
  const fewest = Math.min(FEWEST_MEASURED, measured.size);
  if (measured.size < FEWEST_MEASURED) measured.clear();
  const kinds = new Map<File, ReadableKind>();
  for (const file of gone.size || beyond.length ? taken : []) {
    const kind = await kindOf(file.present);
    if (kind) kinds.set(file, kind);
  }
  const readable = [...kinds.keys()];
  if (beyond.length) return readable;
  const alike = await finderOfAlike(moved);
  const found = await withinReach(readable);
  const got = new Set(found.beyond);
  for (const file of found.near)
    if (
      (await hasGotAny(file, gone, { kind: kinds.get(file)!, alike, fewest, shortest })) ||
      (measured.size && (await mayHaveConverted(file, measured)))
    )
      got.add(file);
  return readable.filter((file) => got.has(file));
}

const isMeasured = (line: string) => line.replace(/\D/g, '').length * 2 >= line.length;

/** Whether a new file may be all that is left of files that are gone: packed, or made smaller under a similar name. */
export async function mayHold(place: string, gone: string[]): Promise<boolean> {
  const name = basename(place);
  const isCalledLike = (path: string) => {
    const start = basename(path, extname(path));
    return name.startsWith(start) && !/^\p{L}/u.test(name.slice(start.length));
  };
  return gone.some(isCalledLike) || (gone.length > 0 && (await packingOf(place)) !== undefined);
}

/**
 * Whether a file has got lines of deleted files that none of the files `others` has. `gone` are copies of the deleted
 * files.
 */
export async function hasOnlyLines(file: TwoVersions, gone: string[], others: string[]): Promise<boolean> {
  const within = async (paths: string[]) =>
    (await withinReach(paths.map((present) => ({ present, saved: '' })))).near.map(({ present }) => present);
  const got = new Set(gone.length ? await linesOnlyIn(file.present, file.saved, SHORTEST) : []);
  let left: string[] = [];
  for (const copy of got.size ? await within(gone) : [])
    for await (const lines of linesOf(copy, SHORTEST))
      for (const line of lines) if (got.delete(line)) left.push(line);
  for (const other of left.length ? await within(others) : [])
    left = left.filter(await missingFrom(other, SHORTEST));
  return left.length > 0;
}

/** Whether an agent may have packed any of the files `gone` in this one. */
export async function mayPack(file: TwoVersions, gone: string[]): Promise<boolean> {
  const packing = await packingOf(file.present);
  if (packing !== 'known') return packing === 'unknown';
  const names = gone.map((path) => Buffer.from(onDisk(basename(path))).toString('latin1'));
  return (await packedIn(file, new Set(names))).found > 0;
}

/**
 * The lines of a file, or the rows of a database, that are gone from it. `moved` leaves out those that are still there
 * in another form, such as a task that is marked as done.
 */
async function linesGoneFrom(file: TwoVersions, shortest: number) {
  const { gone, come } = await changedLines(file, shortest);
  return { gone, moved: await withoutAlike(gone, come) };
}

/** The lines of a file, or the rows of a database, that only one of its versions has. */
export async function changedLines(file: TwoVersions, shortest = SHORTEST_IN_LISTS) {
  const { present, saved } = file;
  return (
    (await rowsOf(file)) ?? {
      gone: await linesOnlyIn(saved, present, shortest),
      come: await linesOnlyIn(present, saved, shortest),
    }
  );
}

/** Whether a text or database has lost more lines or rows than it has got. False for a text too large to be searched. */
export async function hasShrunk(file: TwoVersions): Promise<boolean> {
  const { near } = await withinReach((await hasOnlyGrown(file)) ? [] : [file]);
  const { gone, come } = near.length ? await changedLines(file) : { gone: [], come: [] };
  return gone.length > come.length;
}

async function rowsOf(file: TwoVersions) {
  const { present, saved } = file;
  if (!(await isDatabase(saved)) || !(await isDatabase(present))) return undefined;
  const point = await pointHolding(saved);
  return point
    ? differingRows(file, laterCopy(point.id))
    : withScratch((scratch) => differingRows(file, scratch));
}

async function linesOnlyIn(version: string, other: string, shortest: number): Promise<string[]> {
  const found: string[] = [];
  const isMissing = await missingFrom(other, shortest);
  for await (const lines of linesOf(version, shortest)) {
    for (const line of lines) if (isMissing(line)) found.push(line);
    if (found.length >= MOST_LINES) break;
  }
  return found;
}

/** Returns a test: whether a file lacks a line. */
async function missingFrom(path: string, shortest: number): Promise<(line: string) => boolean> {
  const { size } = await stat(path).catch(() => ({ size: 0 }));
  const bits = new Uint8Array(Math.min(MOST_BYTES_OF_BITS, 4 * size + 1024));
  const placeOf = (line: string) => hashOf(line) % (bits.length * 8);
  for await (const lines of linesOf(path, shortest))
    for (const place of lines.map(placeOf)) bits[place >> 3]! |= 1 << (place & 7);
  return (line) => {
    const place = placeOf(line);
    return !(bits[place >> 3]! & (1 << (place & 7)));
  };
}

function hashOf(line: string): number {
  let hash = 0;
  for (let at = 0; at < line.length; at++) hash = (Math.imul(hash, 31) + line.charCodeAt(at)) | 0;
  return hash >>> 0;
}

/**
 * Whether a file has got any of the lines `gone`, maybe in another form: `alike` finds the line from which a given
 * one may have been made. Of measured values, at least `fewest` must be found, since a text may quote one.
 */
async function hasGotAny(
  { present, saved }: TwoVersions,
  gone: ReadonlySet<string>,
  {
    kind,
    alike,
    fewest,
    shortest,
  }: { kind: ReadableKind; alike: FindAlike; fewest: number; shortest: number },
): Promise<boolean> {
  if (kind !== 'text') return kind === 'unknown' || (await packedIn({ present, saved }, gone)).found > 0;
  let isNew: ((line: string) => boolean) | undefined;
  const come: string[] = [];
  /** The lines that are gone from this file itself. */
  let own: string[] | undefined;
  let values = 0;
  for await (const lines of linesOf(present, shortest)) {
    if (!lines.length) continue;
    isNew ??= await missingFrom(saved, shortest);
    for (const line of lines.filter(isNew)) {
      if (gone.has(line)) return true;
      const was = alike(line);
      if (was === undefined || (isMeasured(was) && ++values < fewest)) continue;
      own ??= await linesOnlyIn(saved, present, shortest);
      if (!own.length) return true;
      come.push(line);
    }
  }
  // a new line doesn't count if it may come from one that is gone from this file itself: the same text may have been
  // changed everywhere, such as a price on each page
  return own !== undefined && (await withoutAlike(come, own)).length > 0;
}

/**
 * Whether a file may have got measured values that an agent wrote in another way. True for a new database or packed
 * file, where that can't be found out.
 */
async function mayHaveConverted(file: TwoVersions, measured: ReadonlySet<string>): Promise<boolean> {
  if (!file.saved && (await packingOf(file.present))) return true;
  if (await isBinaryFile(file.present)) return false;
  const { found, of } = await packedIn(file, measured);
  return found >= FEWEST_MEASURED && found * 2 >= of;
}

/** Looks for some of the lines `gone`. Returns how many of these the file has got, and how many were looked for. */
async function packedIn({ present, saved }: TwoVersions, gone: ReadonlySet<string>) {
  const step = Math.ceil(gone.size / MOST_IN_PACKED);
  const some = new Set([...gone].filter((_line, index) => index % step === 0).map(longestField));
  const find = finderOf(some);
  const now = await find(present);
  // a database's file still has the text of deleted rows
  const rows = now.size ? await rowsOf({ present, saved }) : undefined;
  const come = rows && new Set(rows.come.flatMap(fieldsOf));
  const before = now.size && !come ? await find(saved) : new Set();
  const found = [...now].filter((text) => (come ? come.has(text) : !before.has(text)));
  return { found: found.length, of: some.size };
}

const longestField = (line: string) =>
  fieldsOf(line).reduce((longest, field) => (field.length > longest.length ? field : longest), '');

export const fieldsOf = (line: string) => line.split(BETWEEN_FIELDS).flatMap((field) => field.trim() || []);

/**
 * The longer lines of a text file, without the blanks around them, in portions. Of a packed document, the texts between
 * its tags.
 */
async function* linesOf(path: string, shortest: number): AsyncGenerator<string[]> {
  const beginning = await readBeginning(path, MOST_FOR_ENCODING).catch(() => Buffer.of());
  const isPacked = beginsBinary(beginning);
  const pieces = beginning.length < MOST_FOR_ENCODING ? [beginning] : piecesOf(path);
  // an agent may have moved the lines to a file in another encoding
  const asUtf8 = isPacked ? (piece: Buffer) => piece : inUtf8(beginning);
  let lines: string[] = [];
  const isText = (line: string) => line.length >= shortest && !(isPacked && line.startsWith('<'));
  const { take, end } = cutIntoLines((line) => isText(line) && lines.push(line), LONGEST);
  for await (const piece of isPacked ? unpackedFrom(path) : pieces) {
    const text = withLetters(asUtf8(piece).toString('latin1')); // with a character for each byte
    take(isPacked ? text.replaceAll('<', '\n<').replaceAll('>', '\n') : text.replace(NEXT_ENTRY, '$1\n'));
    yield lines;
    lines = [];
  }
  end();
  yield lines;
}

/**
 * A restore or undo would take back the files `taken`. Returns those with a received e-mail that no file would have
 * afterwards. E-mails that are in the saved versions of the files `back` have only been moved, and come back with
 * these.
 */
export async function withOnlyLetters<File extends TwoVersions>(
  taken: File[],
  back: TwoVersions[] = taken,
): Promise<File[]> {
  /** Maps each e-mail's id to the files that have the e-mail now. */
  const holders = new Map<string, File[]>();
  /** Maps each e-mail's id to the number of returning versions that have the e-mail. */
  const copies = new Map<string, number>();
  const own = await mailAmong(taken);
  for (const file of own.mail)
    for (const letter of await lettersIn(file, file.present))
      holders.set(letter, [...(holders.get(letter) ?? []), file]);
  const saved = new Map<TwoVersions, string[]>();
  for (const file of holders.size ? (await mailAmong(back)).mail : []) {
    saved.set(file, await lettersIn(file, file.saved));
    for (const letter of saved.get(file)!) copies.set(letter, (copies.get(letter) ?? 0) + 1);
  }
  const found = new Set(own.tooLarge);
  const missing = [...holders.keys()].filter((letter) => !copies.has(letter));
  for (const letter of missing)
    for (const file of holders.get(letter) ?? []) {
      if (found.has(file)) continue;
      found.add(file);
      // a mailbox that stays doesn't get back the e-mails that were moved away from it: if these come back nowhere else
      // either, they are added to `missing` during the loop
      for (const other of saved.get(file) ?? []) {
        copies.set(other, copies.get(other)! - 1);
        if (!copies.get(other)) missing.push(other);
      }
    }
  return [...found];
}

/**
 * The e-mails and mailboxes among the files, by the names that mail programs give them. `tooLarge` has the mailboxes of
 * which the e-mails can't be listed within a few seconds.
 */
async function mailAmong<File extends TwoVersions>(files: File[]) {
  const letters = files.filter(({ present }) => LETTER.test(present) || ENTRY.test(present));
  const mailboxes: File[] = [];
  for (const file of files)
    if (!LETTER.test(file.present) && MAILBOX.test(file.present))
      if ((await isMailbox(file.present)) || (await isMailbox(file.saved))) mailboxes.push(file);
  const { near, beyond } = await withinReach(mailboxes);
  return { mail: [...letters, ...near], tooLarge: beyond };
}

const isMailbox = (path: string) =>
  readBeginning(path, FIRST.length).then(
    (bytes) => String(bytes) === FIRST,
    () => false,
  );

/** The ids of the received e-mails in a version of a file. For an e-mail without an id, its header lines are the id. */
async function lettersIn({ present }: TwoVersions, version: string): Promise<string[]> {
  const isEntry = ENTRY.test(present);
  if (isEntry || LETTER.test(present)) {
    const beginning = await readBeginning(version, HEAD_BYTES).catch(() => Buffer.of());
    const text = beginning.toString('latin1');
    if (!isEntry) return idsOf([text]);
    const entry = entryIn(text);
    return version !== present || (await isFromElsewhere(entry, present))
      ? [`${entry.id} ${entry.changed}`]
      : [];
  }
  const found: string[] = [];
  let last = '';
  for await (const piece of (await isMailbox(version)) ? piecesOf(version) : []) {
    const letters = (last + piece.toString('latin1')).split(NEXT);
    last = letters.pop()!;
    // keeps the end too, in which the next e-mail may begin
    if (last.length > 2 * HEAD_BYTES) last = last.slice(0, HEAD_BYTES) + last.slice(-'\nFrom'.length);
    found.push(...idsOf(letters));
  }
  return [...found, ...idsOf([last])];
}

function idsOf(letters: string[]): string[] {
  return letters.flatMap((letter) => {
    const [head = ''] = letter.slice(0, HEAD_BYTES).split(/\r?\n\r?\n/, 1);
    return DELIVERED.test(head) ? (/^Message-ID:\s*(\S+)/im.exec(head)?.[1] ?? head) : [];
  });
}

/** The id of an appointment or a contact, and when it was last changed; 0 if the text doesn't tell. */
function entryIn(text: string) {
  const times = [...text.matchAll(CHANGED)].map(([, year, month, ...rest]) =>
    Date.UTC(Number(year), Number(month) - 1, ...rest.map(Number)),
  );
  return { id: ENTRY_ID.exec(text)?.[1]?.trim() ?? '', changed: Math.max(0, ...times) };
}

/**
 * Whether a synchronization has brought this entry: if it were removed here, the next synchronization would remove it
 * elsewhere too. If the entry doesn't say when it was changed, its file's name tells, since such programs call the file
 * by the id.
 */
async function isFromElsewhere({ id, changed }: ReturnType<typeof entryIn>, path: string) {
  if (!changed) return id !== '' && basename(path).startsWith(id);
  const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: 0 }));
  return changed < mtimeMs - FROM_ELSEWHERE_MS;
}

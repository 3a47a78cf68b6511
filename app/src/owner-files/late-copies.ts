/**
 * Saves the rest of a large folder while an agent's command already runs there: a restore point copies only as much at
 * once as the command can wait for. The files stay open until they are copied, so those that the command deletes or
 * replaces are saved too. Files that it overwrites before they are copied aren't saved. Copies of files that it leaves
 * alone are deleted when it ends.
 */
import type { FileHandle } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { copyContent } from '../foundation/copy-file.ts';
import { chmod, lstat, mkdir, open, readFile, rename, rm, utimes } from '../foundation/exact-names.ts';
import { makeTurns } from '../foundation/turns.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { roomForMore } from './coverage.ts';
import { isDatabaseAtWork } from './databases.ts';
import { isSameTime, type SurveyedFile } from './folder-survey.ts';
import { addFiles } from './point-copies.ts';
import { allPoints, laterCopy, readPoint, savedCopy, storeFolder } from './point-store.ts';

/** How many files are kept open at most, unless Linux tells how many the app may open. */
const MOST_OPEN = 1000;

interface OpenFile {
  file: SurveyedFile;
  handle: FileHandle;
  /** The file's number on its disk. */
  inode: number;
}

interface Saving {
  id: string;
  folder: string;
  /** The files that aren't open yet, the smallest first. */
  waiting: SurveyedFile[];
  open: Set<OpenFile>;
  /** The copies being made. */
  copying: Map<OpenFile, Promise<void>>;
  /** The copied files that the restore point doesn't list: the command hasn't touched them yet. */
  copied: OpenFile[];
  /** How many actions of agents still run that need the restore point. */
  steps: number;
}

/** Maps the ids of restore points to the work of saving their remaining files. */
const underway = new Map<string, Promise<Saving | undefined>>();
const turns = makeTurns();
/** How many more bytes may be copied in all, and how many bytes the copies have that no restore point lists. */
let [room, unlisted] = [0, 0];
/** How many files are open in all. */
let countOpen = 0;
/** Half of what the app may open; the rest is left for everything else. */
let mostOpen = 0;

/** Begins to save what a restore point lacks. Call this before an agent's action begins, and `endSaving` after it. */
export async function saveRest(id: string) {
  const known = await underway.get(id);
  if (known) return void known.steps++;
  const beginning = begin(id);
  underway.set(id, beginning);
  const saving = await beginning;
  if (saving) void copyOneByOne(saving).catch(console.error);
  else underway.delete(id);
}

/**
 * Adds to the restore point what has been changed, deleted or replaced since `saveRest` was called, as far as it could
 * be copied.
 */
export async function saveEndangered(id: string) {
  const saving = await underway.get(id);
  if (saving) await turns.take([id], () => saveTouched(saving));
}

async function saveTouched(saving: Saving) {
  await listTouched(saving);
  for (const each of [...saving.open])
    if ((await isGone(saving, each)) && (await makeRoom(saving, each.file.size))) await copy(saving, each);
  for (const [file, copied] of saving.copying) if (await isGone(saving, file)) await copied;
  await listTouched(saving);
  await openMore(saving);
}

/** Deletes copies of untouched files until there is room, and queues these files again. False if that isn't enough. */
async function makeRoom(saving: Saving, size: number): Promise<boolean> {
  const isListed = room < size ? await listedIn(saving) : () => false;
  while (room < size) {
    const last = saving.copied.pop();
    if (!last) return false;
    if (isListed(last)) continue;
    await drop(saving, last);
    saving.waiting.push(last.file);
  }
  return true;
}

async function drop({ id }: Saving, { file }: OpenFile) {
  await rm(savedCopy(id, file.rel), { force: true });
  useRoom(-file.size);
}

async function listTouched(saving: Saving) {
  const touched: SurveyedFile[] = [];
  for (const copied of saving.copied.splice(0)) {
    if (await isUntouched(saving, copied)) saving.copied.push(copied);
    else {
      touched.push(copied.file);
      unlisted -= copied.file.size;
    }
  }
  if (touched.length) await addFiles(saving.id, touched);
}

export async function endSaving(id: string) {
  const saving = await underway.get(id);
  if (!saving || --saving.steps) return;
  await saveEndangered(id);
  underway.delete(id);
  await closeAll(saving);
  // copies of files that are still there would only push out other restore points
  const isListed = saving.copied.length ? await listedIn(saving) : () => false;
  for (const copied of saving.copied.splice(0)) if (!isListed(copied)) await drop(saving, copied);
}

/** Returns a test: whether the restore point has a file already, since another command names it (`saveNamed`). */
async function listedIn({ id }: Saving): Promise<(file: OpenFile) => boolean> {
  const listed = new Set((await readPoint(id))?.manifest);
  return ({ file }) => listed.has(file.rel);
}

async function closeAll({ open: files }: Saving) {
  const left = [...files];
  files.clear();
  for (const file of left) await close(file);
}

/** Adds to the restore point what was copied before the app was killed. */
export async function addCopied(id: string) {
  const { rest = [] } = (await readPoint(id)) ?? {};
  const copied: SurveyedFile[] = [];
  for (const file of rest) {
    const copy = await lstat(savedCopy(id, file.rel)).catch(() => undefined);
    if (copy?.size === file.size && isSameTime(copy, file)) copied.push(file);
  }
  if (copied.length) await addFiles(id, copied);
}

async function begin(id: string): Promise<Saving | undefined> {
  const { folder, rest = [] } = (await readPoint(id)) ?? {};
  if (!folder || !rest.length) return undefined;
  mostOpen ||= await halfTheLimit();
  const waiting = rest.toSorted((a, b) => a.size - b.size);
  const taken = (await allPoints()).reduce((sum, { written = 0 }) => sum + written, 0);
  room = (await roomForMore(storeFolder(), taken)) - unlisted;
  const files = { waiting, open: new Set<OpenFile>(), copying: new Map(), copied: [] };
  const saving = { id, folder, ...files, steps: 1 };
  await openMore(saving);
  return saving;
}

async function openMore(saving: Saving) {
  const next = saving.steps ? saving.waiting.splice(0, Math.max(0, mostOpen - countOpen)) : [];
  await fewAtOnce(2, next, async (file) => {
    const path = join(saving.folder, file.rel);
    const handle = (await isDatabaseAtWork(path)) ? undefined : await open(path, 'r').catch(() => undefined);
    if (!handle) return;
    countOpen++;
    saving.open.add({ file, handle, inode: (await handle.stat()).ino });
  });
}

async function halfTheLimit(): Promise<number> {
  const limits = String(await readFile('/proc/self/limits').catch(() => ''));
  return Math.floor(Number(/^Max open files +(\d+)/m.exec(limits)?.[1] ?? 0) / 2) || MOST_OPEN;
}

async function close({ handle }: OpenFile) {
  countOpen--;
  await handle.close();
}

async function copyOneByOne(saving: Saving) {
  // half of the room is left for files that the command deletes or replaces
  for (const reserve = room / 2; ;) {
    if (countOpen < mostOpen / 2 && saving.waiting.length) await openMore(saving);
    if (!saving.steps) return closeAll(saving);
    const [next] = saving.open;
    if (!next || room - next.file.size < reserve) return;
    await copy(saving, next);
  }
}

function useRoom(bytes: number) {
  room -= bytes;
  unlisted += bytes;
}

function copy(saving: Saving, opened: OpenFile): Promise<void> {
  if (!saving.open.delete(opened)) return Promise.resolve();
  useRoom(opened.file.size);
  const copied = copyOpen(saving, opened)
    .catch((failure: Error) => console.error(`${opened.file.rel} was not saved: ${failure.message}`))
    .then((isSaved) => {
      saving.copying.delete(opened);
      if (!isSaved) useRoom(-opened.file.size);
    });
  saving.copying.set(opened, copied);
  return copied;
}

/** Returns whether the copy has the version that the restore point needs. */
async function copyOpen(saving: Saving, opened: OpenFile): Promise<boolean> {
  const { file, handle } = opened;
  const [place, unfinished] = [savedCopy(saving.id, file.rel), laterCopy(saving.id)];
  try {
    for (const each of [place, unfinished]) await mkdir(dirname(each), { recursive: true });
    // the command has ended and left the file alone
    const isNeedless = async () => !saving.steps && !(await isGone(saving, opened));
    const to = await open(unfinished, 'wx', 0o600);
    const isWhole = await copyContent(handle, to, isNeedless).finally(() => to.close());
    const now = await handle.stat();
    if (!isWhole || now.size !== file.size || !isSameTime(now, file) || (await isNeedless())) return false;
    // `ctimeMs` changes if a program writes and sets the old time again, but also if the file is deleted or moved
    if (now.ctimeMs !== file.ctimeMs && !(await isGone(saving, opened))) return false;
    await chmod(unfinished, file.mode & 0o7777);
    await utimes(unfinished, now.atimeMs / 1000, file.mtimeMs / 1000);
    await rename(unfinished, place);
    saving.copied.push(opened);
    return true;
  } finally {
    await close(opened);
    await rm(unfinished, { force: true });
  }
}

async function isUntouched({ folder }: Saving, { file, inode }: OpenFile): Promise<boolean> {
  const present = await lstat(join(folder, file.rel)).catch(() => undefined);
  return present?.ino === inode && present.size === file.size && present.ctimeMs === file.ctimeMs;
}

/** Whether the file was deleted or moved, or another one has taken its place. */
async function isGone({ folder }: Saving, { file, inode }: OpenFile): Promise<boolean> {
  const present = await lstat(join(folder, file.rel)).catch(() => undefined);
  return present?.ino !== inode;
}

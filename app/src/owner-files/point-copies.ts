/** Copies a folder's files into a restore point. */
import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { copyWithTime, flushFile } from '../foundation/atomic-write.ts';
import {
  access,
  constants,
  copySmallFile,
  link,
  lookAt,
  lstat,
  lstatIfThere,
  mkdir,
  readBeginning,
  rm,
} from '../foundation/exact-names.ts';
import { attributesOf, type Attributes } from '../foundation/file-attributes.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { errorCode, unlessMissing } from '../foundation/file-errors.ts';
import { CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { inItsTurn } from '../foundation/in-turns.ts';
import { noteNextChanges } from '../foundation/mapped-writes.ts';
import { changedAt } from '../foundation/mounts.ts';
import { mappedAmong } from '../foundation/programs-using-files.ts';
import { cut } from '../shared/cut.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import { coverage, MOST_FILES, MOST_WRITTEN, uncoveredPart } from './coverage.ts';
import {
  besideJournal,
  clearLeftovers,
  foldJournals,
  isDatabase,
  JOURNALS,
  NEW_ROWS,
  usesWal,
  whileHeld,
} from './databases.ts';
import { disksInside, identityOf } from './deleted-folder.ts';
import { namesOfFileSets, fileSetOf } from './file-sets.ts';
import {
  CLOSED,
  factsOf,
  isSameTime,
  isSince,
  repositoryAmong,
  survey,
  type SurveyedFile,
} from './folder-survey.ts';
import { settleOpenDatabases } from './open-files.ts';
import {
  type PointRequest,
  type Checkpoint,
  home,
  savedCopy,
  writePoint,
  changePoint,
  allPoints,
  readPoint,
  OBJECT,
  SMALL,
  ownGroup,
  MOST_TRIES,
  PAUSE_MS,
} from './point-store.ts';

/** For how long a command may wait until no program writes to a database. */
const MOST_TRYING_MS = 1000;

/** The part of a file's mode by which its owner, its group and all others may read it. */
const ANYBODY_READS = 0o444;

/** The length of a "-wal" journal's beginning, which changes when a program begins the journal anew. */
const WAL_HEADER = 32;

/** A set of files in which nothing was written for this long can be copied. */
const RECENT_MS = 1000;

/** Takes a restore point. `request.folder` is a real path. Throws only if the point's record can't be written. */
export async function takePoint(request: PointRequest): Promise<Checkpoint> {
  if (!request.only) await settleOpenDatabases(request.folder);
  const point = await newPoint(request);
  await mkdir(join(home, point.id), { recursive: true, mode: 0o700 });
  const outcome = await copyFolder(point, request).catch(async (failure: Error) => {
    await rm(savedCopy(point.id, ''), { recursive: true, force: true });
    return { skipped: `failed: ${cut(failure.message, 120)}` as const };
  });
  return writePoint({ ...point, ...outcome });
}

/** Files that a restore point couldn't hold if it were taken now. */
export async function uncoveredIn(folder: string, mostFiles?: number): Promise<Uncovered | undefined> {
  await mkdir(home, { recursive: true, mode: 0o700 });
  const { found, held } = await planPoint(folder, mostFiles);
  if (mostFiles && !found.complete) return uncoveredPart([], false);
  const closed = await closedAmong(folder, [...held.files, ...held.history]);
  const lacking = [...found.closed, ...closed, ...held.uncovered.map(({ rel }) => rel)];
  const excluded = [...lacking, ...(await neverAtRest(folder, held.files))];
  return uncoveredPart(namesOfFileSets(excluded), found.complete);
}

/** Those of `files` that this account may not read, such as a backup that only an administrator may see. */
async function closedAmong(folder: string, files: SurveyedFile[]): Promise<string[]> {
  const closed: string[] = [];
  for (const { rel, mode } of files) {
    if ((mode & ANYBODY_READS) === ANYBODY_READS) continue; // asking the system about each file would take too long
    const failure = await access(join(folder, rel), constants.R_OK).then(() => undefined, errorCode);
    if (failure && CLOSED.includes(failure)) closed.push(rel);
  }
  return closed;
}

/**
 * Copies files that a restore point lacks, as far as there is room for more. With `onlyAll`, copies none if there isn't room
 * for all, and returns false then.
 */
export async function addNow(id: string, rels: string[], { onlyAll = false } = {}): Promise<boolean> {
  const { folder = '' } = (rels.length && (await readPoint(id))) || {};
  const files: SurveyedFile[] = [];
  let size = 0;
  for (const rel of folder ? rels : []) {
    const found = await inItsTurn(() => lookAt(join(folder, rel)));
    if (!found?.isFile()) continue;
    files.push({ rel, ...factsOf(found) });
    size += found.size;
    // each command that works in a large folder of photos would wait until all of them are looked at
    if (onlyAll && (size > MOST_WRITTEN || files.length > MOST_FILES)) return false;
  }
  if (!files.length) return true;
  const held = await coverage({ files, history: [], repositories: [] }, { from: folder, into: home });
  if (onlyAll && held.uncovered.length) return false;
  const closed: string[] = [];
  await fewAtOnce(3, held.files, async (file) => {
    const copy = savedCopy(id, file.rel);
    await mkdir(dirname(copy), { recursive: true });
    await copyWithTime(join(folder, file.rel), copy, file).catch(() => closed.push(file.rel));
  });
  const copied = held.files.filter(({ rel }) => !closed.includes(rel));
  const saved = await copyWrittenAgain(folder, (rel) => savedCopy(id, rel), copied, closed);
  const attributes = await attributesAt(folder, saved);
  await changePoint(id, (point) => ({
    ...point,
    groups: { ...point.groups, ...groupsOf(saved) },
    owners: { ...point.owners, ...ownersOf(saved) },
    attributes: { ...point.attributes, ...attributes },
  }));
  await addFiles(id, saved);
  return true;
}

/** Adds files that were copied only after the restore point had been taken. */
export function addFiles(id: string, added: SurveyedFile[]): Promise<unknown> {
  const rels = new Set(added.map(({ rel }) => rel));
  const size = added.reduce((sum, file) => sum + file.size, 0);
  return changePoint(id, ({ manifest = [], excluded = [], rest = [], uncovered: _before, ...point }) => {
    const lacking = excluded.filter((rel) => !rels.has(rel));
    const uncovered = uncoveredPart(namesOfFileSets(lacking), point.excluded_complete);
    return {
      ...point,
      covered: true,
      skipped: '',
      files: point.files + added.length,
      bytes: point.bytes + size,
      written: (point.written ?? 0) + size,
      ...(uncovered && { uncovered }),
      manifest: [...manifest, ...rels],
      excluded: lacking,
      rest: rest.filter(({ rel }) => !rels.has(rel)),
    };
  });
}

/**
 * Call this when an agent has deleted a file that a program has open, and the app still has it by a hard link. A
 * restore point that holds no files itself can then be restored too, to bring this file back.
 */
export async function coverHeld(id: string, rel: string) {
  const { covered, excluded = [] } = (await readPoint(id)) ?? {};
  if (covered === false && excluded.includes(rel)) await addFiles(id, []);
}

async function newPoint(request: PointRequest): Promise<Checkpoint> {
  const now = new Date();
  const disks = disksInside(request.folder);
  return {
    id: `cp_${now.getTime().toString(36)}_${randomUUID().slice(0, 8)}`,
    at: now.toISOString(),
    at_ms: now.getTime(),
    ...(await identityOf(request.folder)),
    run_id: request.runId ?? '',
    agent_id: request.agentId ?? '',
    agent_name: request.agentName ?? '',
    conversation_id: request.conversationId ?? '',
    owner_id: request.ownerId ?? '',
    reason: request.reason,
    ...(request.again && { again: true }),
    ...(request.mostFiles && { is_other: true }),
    ...(request.only && { only: request.only }),
    ...(disks.length && { disks }),
    covered: false,
    skipped: '',
    files: 0,
    bytes: 0,
    restored_at: '',
  };
}

/** Which files a new restore point holds, and which copies of an earlier point it can use again. */
async function planPoint(folder: string, mostFiles?: number, only?: string) {
  const earlier = (await allPoints()).find(
    (point) => point.folder === folder && point.covered && point.only === only,
  );
  // a folder that was saved before is always saved: an agent may have made it look like one that tools can make again
  const { manifest: files = [], repositories } = (earlier && (await readPoint(earlier.id))) ?? {};
  const found = await survey(folder, {
    earlier: { files, ...(repositories && { repositories }) },
    ...(mostFiles && { mostFiles }),
    only,
  });
  await clearLeftovers(found.files.flatMap(({ rel }) => besideJournal(join(folder, rel)) || []));
  async function earlierCopy({ rel, size, mtimeMs, mode }: SurveyedFile): Promise<string> {
    const copy = earlier ? savedCopy(earlier.id, rel) : '';
    const saved = copy ? await lstat(copy).catch(() => undefined) : undefined;
    if (!earlier || saved?.size !== size || saved.mode !== mode || !isSameTime(saved, { mtimeMs })) return '';
    const path = join(folder, rel);
    const present = await lstat(path).catch(() => undefined);
    // the copy can't be used if the file was written since the restore point: a program may have set the old time again
    return present && !isSince(earlier, changedAt(path, present)) ? copy : '';
  }
  const isHeld = async (file: SurveyedFile) => Boolean(await earlierCopy(file));
  return { found, held: await coverage(found, { from: folder, into: home, isHeld }), earlierCopy };
}

async function copyFolder({ id, folder, only }: Checkpoint, { mostFiles, until = Infinity }: PointRequest) {
  const { found, held, earlierCopy } = await planPoint(folder, mostFiles, only);
  if (mostFiles && !found.complete)
    return { skipped: 'too_large' as const, uncovered: uncoveredPart([], false)! };
  const files = [...held.files, ...held.history];
  // done before copying, so that Linux notes all changes from then on. Otherwise the next restore point might use an
  // outdated copy again
  await noteNextChanges(found.files.map(({ rel, ctimeMs }) => [join(folder, rel), ctimeMs]));
  for (const parent of new Set(files.map(({ rel }) => dirname(rel)))) {
    await mkdir(savedCopy(id, parent), { recursive: true }).catch((failure: unknown) => {
      // a folder whose path is too long isn't copied; its files are listed as not saved
      if (errorCode(failure) !== 'ENAMETOOLONG') throw failure;
    });
  }
  const gone = new Set<SurveyedFile>();
  const closed = [...found.closed];
  const { rest } = held;
  const repositoryOf = repositoryAmong(found.repositories);
  const belongsTo = fileSetOf(found.files.map(({ rel }) => rel));
  const isAlone = ({ rel }: SurveyedFile) =>
    !repositoryOf(rel) && belongsTo(rel) === undefined && !besideJournal(rel);
  let written = 0;
  // leaves one of Node's four file threads for everything else
  const copying = fewAtOnce(3, files, async (file) => {
    const [place, copy] = [join(folder, file.rel), savedCopy(id, file.rel)];
    const earlier = only && OBJECT.test(file.rel) ? place : await earlierCopy(file);
    if (
      earlier &&
      (await link(earlier, copy).then(
        () => true,
        () => false,
      ))
    )
      return;
    if (performance.now() > until && isAlone(file)) {
      gone.add(file);
      for (const list of [rest, held.uncovered]) list.push(file);
      return;
    }
    try {
      if (only && file.size <= SMALL) await copySmallFile(place, copy, file.mtimeMs / 1000);
      else await copyWithTime(place, copy, file);
      if (!held.shares) written += file.size;
    } catch (failure) {
      const isGone = errorCode(failure) === 'ENOENT';
      const now = isGone ? await lstatIfThere(place) : undefined;
      // it was gone for a moment only, like the journal of a database that pages of a website open again and again: its
      // new version is copied by `copyWrittenAgain`
      if (now && !isSameTime(now, file)) return;
      gone.add(file);
      if (CLOSED.includes(errorCode(failure))) closed.push(file.rel);
      // a temporary file that vanished since the folder was listed doesn't spoil the restore point
      else if (!isGone || now) throw failure;
    }
  });
  const [attributes] = await Promise.all([
    attributesAt(folder, [...files, ...rest, ...found.folders]),
    copying,
  ]);

  const saved = await copyWrittenAgain(
    folder,
    (rel) => savedCopy(id, rel),
    files.filter((file) => !gone.has(file)),
    closed,
  );
  const excluded = [...closed, ...held.uncovered.map(({ rel }) => rel)];
  const uncovered = uncoveredPart(namesOfFileSets(excluded), found.complete);
  const isEmpty = uncovered && !saved.length;
  if (isEmpty && !rest.length) return { skipped: 'too_large' as const, uncovered };
  return {
    ...(isEmpty
      ? { skipped: 'too_large' as const }
      : { covered: true, manifest: saved.map(({ rel }) => rel).filter((rel) => !repositoryOf(rel)) }),
    files: saved.length,
    bytes: saved.reduce((sum, { size }) => sum + size, 0),
    written,
    ...(uncovered && { uncovered }),
    excluded,
    rest,
    excluded_complete: found.complete,
    repositories: found.repositories,
    history: saved.map(({ rel }) => rel).filter(repositoryOf),
    links: found.links.map(({ rel, target, mtimeMs }) => ({ rel, target, mtimeMs })),
    pipes: found.pipes,
    empty_folders: found.emptyFolders,
    folders: found.folders,
    groups: groupsOf([...saved, ...rest]),
    owners: ownersOf([...saved, ...rest]),
    attributes,
    folder_attributes: attributes,
    remade: found.remade,
  };
}

/** Maps files to their groups, except those with this account's own group. */
const groupsOf = (files: SurveyedFile[]): Record<string, number> =>
  Object.fromEntries(files.flatMap(({ rel, gid }) => (gid === ownGroup() ? [] : [[rel, gid]])));

/** Maps the files of other accounts to these. */
const ownersOf = (files: SurveyedFile[]): Record<string, number> =>
  Object.fromEntries(files.flatMap(({ rel, uid }) => (uid === process.getuid?.() ? [] : [[rel, uid]])));

/** Maps the paths of files and folders to their access lists and tags, if they have any. */
async function attributesAt(folder: string, all: { rel: string }[]): Promise<Record<string, Attributes>> {
  const places = new Map(all.map(({ rel }) => [join(folder, rel), rel]));
  const found = await attributesOf([...places.keys()]);
  return Object.fromEntries([...found].map(([place, own]) => [places.get(place)!, own]));
}

/**
 * Copies files again that changed while they were copied, since the copy may mix two versions. Databases are locked for
 * this. Returns the files that are copied whole. The others are added to `closed`, the list of files that aren't saved.
 */
export async function copyWrittenAgain(
  folder: string,
  copyOf: (rel: string) => string,
  files: SurveyedFile[],
  closed: string[],
) {
  const saved = new Map(files.map((file) => [file.rel, file]));
  const written = new Set<string>();
  for (const { rel, size, mtimeMs } of files) {
    const now = await lstatIfThere(join(folder, rel)).catch(() => undefined);
    // the copy of a file that is deleted or closed now stays, a journal's database is copied again
    if (!now && !besideJournal(rel)) continue;
    if (now?.size !== size || !isSameTime(now, { mtimeMs })) written.add(besideJournal(rel) || rel);
  }
  const belongsTo = fileSetOf(saved.keys());
  for (const name of new Set([...written].map(belongsTo))) {
    if (name === undefined || (await isDatabase(copyOf(name)))) continue;
    const parts = files.filter(({ rel }) => belongsTo(rel) === name);
    const copied = await copySetAtRest(folder, copyOf, { name, belongsTo }, parts).catch(() => undefined);
    for (const { rel } of parts) {
      saved.delete(rel);
      written.delete(rel);
      if (!copied) closed.push(rel);
    }
    for (const file of copied ?? []) saved.set(file.rel, file);
  }
  for (const rel of written) {
    if (!saved.has(rel)) continue;
    const isOne = await isDatabase(copyOf(rel));
    const parts = isOne ? ['', ...JOURNALS].map((ending) => rel + ending) : [rel];
    for (const part of parts) saved.delete(part);
    const copied = await (
      isOne ? copyWhole(folder, copyOf, rel, parts) : copyAtRest(folder, copyOf, rel)
    ).catch(() => undefined);
    for (const file of copied ?? []) saved.set(file.rel, file);
    if (!copied) closed.push(rel);
  }
  return [...saved.values()];
}

/**
 * Copies the changed files of a set again until none has changed since it was copied. All copies are then of one moment:
 * a database server begins with them as after a power cut. Undefined if programs write too often for that. `parts` are
 * the files that have been copied once.
 */
async function copySetAtRest(
  folder: string,
  copyOf: (rel: string) => string,
  fileSet: FileSet,
  parts: SurveyedFile[],
): Promise<SurveyedFile[] | undefined> {
  const copied = new Map(parts.map((file) => [file.rel, file]));
  const mapped = await mappedAmong(parts.map(({ rel }) => join(folder, rel)));
  for (let tries = 0; tries <= MOST_TRIES; tries++) {
    const lookedAt = Date.now();
    const present = await filesOf(folder, fileSet);
    const names = new Set(present.map(({ rel }) => rel));
    const gone = [...copied.keys()].filter((rel) => !names.has(rel));
    const changed = present.filter((file) => {
      const copy = copied.get(file.rel);
      return copy?.size !== file.size || !isSameTime(copy, file);
    });
    if (!changed.length && !gone.length) return present;
    for (const path of mapped) await flushFile(path); // makes Linux note the next change in mapped memory
    for (const rel of [...gone, ...changed.map((file) => file.rel)]) {
      copied.delete(rel);
      await rm(copyOf(rel), { force: true });
    }
    for (const file of changed) {
      await mkdir(dirname(copyOf(file.rel)), { recursive: true });
      const isCopied = await copyWithTime(join(folder, file.rel), copyOf(file.rel), file).then(
        () => true,
        () => false, // it may be gone by now
      );
      // another change right after the look may have got the same time
      if (isCopied && file.mtimeMs < lookedAt - CLOCK_STEP_MS) copied.set(file.rel, file);
    }
    if (changed.some(({ rel }) => !copied.has(rel))) await sleep(CLOCK_STEP_MS);
  }
  return undefined;
}

/** Those of `files`, if programs write to their set (`file-sets.ts`) so often that it can't be copied. */
async function neverAtRest(folder: string, files: SurveyedFile[]): Promise<string[]> {
  const belongsTo = fileSetOf(files.map(({ rel }) => rel));
  const since = Date.now() - RECENT_MS;
  const recent = files.flatMap(({ rel, mtimeMs }) => (mtimeMs > since ? (belongsTo(rel) ?? []) : []));
  const busy = new Set<string | undefined>();
  for (const name of new Set(recent)) {
    const isOne = await isDatabase(join(folder, name));
    if (!isOne && !(await isEverAtRest(folder, { name, belongsTo }))) busy.add(name);
  }
  return files.flatMap(({ rel }) => (busy.has(belongsTo(rel)) ? rel : []));
}

async function isEverAtRest(folder: string, fileSet: FileSet): Promise<boolean> {
  let before = await filesOf(folder, fileSet);
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    await sleep(PAUSE_MS);
    const now = await filesOf(folder, fileSet);
    if (isDeepStrictEqual(now, before)) return true;
    before = now;
  }
  return false;
}

interface FileSet {
  /** The beginning that all paths of the set share. */
  name: string;
  belongsTo: ReturnType<typeof fileSetOf>;
}

/** The files that a set has now. */
async function filesOf(folder: string, { name, belongsTo }: FileSet): Promise<SurveyedFile[]> {
  const top = dirname(`${name}file`);
  const { files } = await survey(join(folder, top));
  return files
    .map((file) => ({ ...file, rel: join(top, file.rel) }))
    .filter(({ rel }) => belongsTo(rel) === name);
}

/** Copies a file until it doesn't change while it is copied, or only grows. Undefined if it changes each time. */
async function copyAtRest(
  folder: string,
  copyOf: (rel: string) => string,
  rel: string,
): Promise<SurveyedFile[] | undefined> {
  const [place, copy] = [join(folder, rel), copyOf(rel)];
  let largest = 0;
  for (let tries = 1; tries <= MOST_TRIES; tries++) {
    const file = { rel, ...factsOf(await lstat(place)) };
    const { size } = file;
    largest = Math.max(largest, size);
    await rm(copy, { force: true });
    await copyWithTime(place, copy, file);
    const now = await lstat(place);
    if (now.size === size && isSameTime(now, file)) return [file];
    const copied = (await lstat(copy)).size;
    // a file that has only grown is saved as far as it was copied; if it was larger before, it is being rewritten
    if (tries === MOST_TRIES && copied >= largest && now.size > size)
      return (await sha256File(place, copied)) === (await sha256File(copy)) ? [file] : undefined;
    largest = Math.max(largest, now.size);
    await sleep(PAUSE_MS);
  }
  return undefined;
}

/** Copies a database to `copy` with all that its journals hold. False if programs never stopped writing to it. */
export async function copyDatabase(folder: string, rel: string, copy: string): Promise<boolean> {
  const parts = ['', ...JOURNALS].map((ending) => rel + ending);
  const copied = await copyWhole(folder, (part) => copy + part.slice(rel.length), rel, parts);
  if (copied) await foldJournals(copy);
  return copied !== undefined;
}

/** Copies a database with its journals. Undefined if programs never stopped writing to it and it couldn't be locked. */
async function copyWhole(folder: string, copyOf: (rel: string) => string, rel: string, parts: string[]) {
  const path = join(folder, rel);
  const grows = await usesWal(path).catch(() => false);
  const look = async () => {
    const found = await Promise.all(parts.map((part) => unlessMissing(lstat(join(folder, part)))));
    return found.flatMap((file, at) => (file ? { rel: parts[at]!, ...factsOf(file) } : []));
  };
  /**
   * What may not change while the files are copied. Programs can add to a "-wal" journal as long as they move none of its
   * rows into the database, and don't begin the journal anew, which changes its first bytes.
   */
  async function restingParts(seen: SurveyedFile[]) {
    if (!grows) return { files: seen };
    const begins = await unlessMissing(readBeginning(path + NEW_ROWS, WAL_HEADER));
    return { files: seen.filter((file) => file.rel === rel), begins: begins?.toString('hex') };
  }
  async function copy(isHeld = () => false) {
    const lookedAt = Date.now();
    const seen = await look();
    const resting = await restingParts(seen);
    for (const part of parts) await rm(copyOf(part), { force: true });
    for (const file of seen) await copyWithTime(join(folder, file.rel), copyOf(file.rel), file);
    // a program may have been moving data between the files, and a change right after the look may have the same time
    const isAtRest = resting.files.every(({ mtimeMs }) => mtimeMs < lookedAt - CLOCK_STEP_MS);
    return isHeld() || (isAtRest && isDeepStrictEqual(await restingParts(await look()), resting))
      ? seen
      : undefined;
  }
  async function copyBetweenWrites() {
    const since = performance.now();
    for (let tries = 0; tries < MOST_TRIES && performance.now() - since < MOST_TRYING_MS; tries++) {
      const copied = await copy().catch(() => undefined); // a journal may vanish meanwhile
      if (copied) return copied;
      await sleep(PAUSE_MS);
    }
    return undefined;
  }
  const copyLocked = () =>
    whileHeld(path, async (isHeld) =>
      // a program that gives up its change removes its journal in spite of the lock
      isHeld() ? copy(isHeld).catch(() => copy(isHeld)) : grows ? copyBetweenWrites() : undefined,
    );
  // without a "-wal" journal, a program that doesn't wait for the lock, such as a simple shop, would lose an order
  return grows ? copyLocked() : ((await copyBetweenWrites()) ?? copyLocked());
}

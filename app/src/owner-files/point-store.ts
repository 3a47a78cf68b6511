/** Restore points on disk. Each point is a folder with a record and with copies of the files. */
import { randomUUID } from 'node:crypto';
import { dirname, join, relative, sep } from 'node:path';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { atomicWrite, copyWithTime } from '../foundation/atomic-write.ts';
import {
  copySmallFile,
  entriesOf,
  link,
  lstat,
  lstatSync,
  mkdir,
  readFile,
  rm,
  writeFile,
} from '../foundation/exact-names.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { errorCode, isThere, unlessMissing } from '../foundation/file-errors.ts';
import { attributesOf, type Attributes } from '../foundation/file-attributes.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { noteNextChanges } from '../foundation/mapped-writes.ts';
import { changedAt, disksBelow, mountedAt } from '../foundation/mounts.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { makeTurns } from '../foundation/turns.ts';
import { cut } from '../shared/cut.ts';
import type { CheckpointSummary, PlannedFile, Uncovered } from '../shared/records/restore.ts';
import { coverage, uncoveredPart } from './coverage.ts';
import { besideJournal, foldJournals, isDatabase, JOURNALS, whileHeld } from './databases.ts';
import { identityOf } from './deleted-folder.ts';
import {
  CLOSED,
  factsOf,
  isSameTime,
  isSince,
  repositoryAmong,
  survey,
  type SurveyedFile,
  type SurveyedFolder,
  type SurveyedLink,
} from './folder-survey.ts';
import type { Owned } from './other-owners.ts';
import { namesOfFileSets, fileSetOf } from './file-sets.ts';

/** How many times a file is copied at most if a program writes to it during each copy. */
const MOST_TRIES = 5;
const PAUSE_MS = 50;
const LONGEST_TURN_MS = 8;
const POINT_ID = /^cp_\w+$/;
/** In a point of a repository alone, files of up to this many bytes are copied at once, without another thread. */
const SMALL = 16 * 1024;
/**
 * Git never writes into the file of an object again. A point of a repository alone links these files instead of copying
 * them, since even a quick command waits for it.
 */
const OBJECT = /[\\/]objects[\\/]([0-9a-f]{2}|pack)[\\/][^\\/]+$/;

export interface Checkpoint extends Omit<CheckpointSummary, 'has_manifest'> {
  /** The relative paths of the copied files. */
  manifest?: string[];
  /** Files that didn't fit into the restore point or couldn't be read. */
  excluded?: string[];
  /** Those of the `excluded` files that are copied while a command already runs; see `late-copies.ts`. */
  rest?: SurveyedFile[];
  /** The folders of all repositories. Older restore points list only repositories with a usual name. */
  repositories?: string[];
  /** The copied files inside repositories. */
  history?: string[];
  links?: (Pick<SurveyedLink, 'rel' | 'target'> & { mtimeMs?: number })[];
  empty_folders?: string[];
  /** All saved folders, including the one that the restore point was taken of, which has an empty path. */
  folders?: SurveyedFolder[];
  /** The groups of copied files that don't belong to the user's own group, by path. */
  groups?: Record<string, number>;
  /** The accounts of copied files that aren't the user's own, by path. */
  owners?: Record<string, number>;
  /** Access lists and tags of copied files, by path. */
  attributes?: Record<string, Attributes>;
  /** Access lists and tags of folders, by path. Newer restore points have those of files and folders in both lists. */
  folder_attributes?: Record<string, Attributes>;
  /** The folders left out because a tool can make them again. */
  remade?: string[];
  /** Other disks that were mounted inside the folder, as `mountedAt` names them, but with relative paths. */
  disks?: string[];
  /** Files brought back by the restore that this point can undo. They are newer than the point, despite old times. */
  brought_back?: string[];
}

/** A restore point and its folder's present real path. */
export interface Saved {
  point: Checkpoint;
  folder: string;
}

/** A file that differs from the restore point, and what a restore does with it. */
export interface Difference extends Pick<PlannedFile, 'rel' | 'does'> {
  /** True for a repository that git can't read. */
  isDamaged?: true;
  /** Another git repository has been begun at the path of this one, and is removed by a restore. */
  isBegunAnew?: true;
  /** Only brings back branches, tags or stashes that the owner has deleted, or checks out such a branch. */
  isDeletedByOwner?: true;
}

export interface PointRequest {
  folder: string;
  reason: string;
  runId?: string;
  agentId?: string;
  agentName?: string;
  conversationId?: string;
  ownerId?: string;
  again?: true;
  /** If the folder has more files than this, none is saved. */
  mostFiles?: number;
  /** The name of a repository directly in the folder, if nothing else is to be saved. */
  only?: string;
}

let home = '';
const records = makeTurns();
const summaries = new Map<string, CheckpointSummary>();
/** By the ids of restore points, whether agents have changed anything in the folder since. Missing if that isn't known. */
const changed = new Map<string, boolean>();
/** The ids of the restore points that running or waiting restores need. */
const inUse: string[] = [];

export function openPointStore(profileFolder: string) {
  home = join(profileFolder, 'checkpoints');
  summaries.clear();
  changed.clear();
}

/** The folder that holds all restore points. */
export const storeFolder = () => home;

/** Why a restore point was taken by which the restore of another can be taken back; that one's id follows. */
const UNDO = 'undo restore of ';
export const undoOf = (id: string) => UNDO + id;
export const isOfUndo = ({ reason }: Pick<Checkpoint, 'reason'>) => reason.startsWith(UNDO);

export function savedCopy(id: string, rel: string): string {
  return join(home, id, 'files', rel);
}

/** The reverse of `savedCopy`: the restore point and the relative path to which a copy belongs. */
export function savedAt(path: string): { id: string; rel: string } | undefined {
  const [id = '', files, ...names] = relative(home, path).split(sep);
  return POINT_ID.test(id) && files === 'files' ? { id, rel: names.join(sep) } : undefined;
}

/** The restore point whose folder holds this copy. The copy may also be of a version that is younger than the point. */
export const pointHolding = (copy: string) => readPoint(holderOf(copy));

/** The id of the restore point whose folder holds this copy. */
export const holderOf = (copy: string) => relative(home, copy).split(sep)[0] ?? '';

/** A new path for a copy of a version that is younger than the restore point. The copy is deleted with the point. */
export function laterCopy(id: string): string {
  return join(home, id, 'later', randomUUID());
}

/** When a program last wrote into a file that an agent had deleted below it, as far as this restore point keeps such. */
export async function lastWrittenInto(id: string): Promise<number> {
  const folder = join(home, id, 'later');
  const names = await entriesOf(folder).catch(() => []);
  const found = await Promise.all(names.map(({ name }) => lstat(join(folder, name)).catch(() => undefined)));
  return Math.max(0, ...found.map((file) => file?.mtimeMs ?? 0).filter((time) => time <= Date.now()));
}

/** Takes a restore point. `request.folder` is a real path. Throws only if the point's record can't be written. */
export async function takePoint(request: PointRequest): Promise<Checkpoint> {
  const point = await newPoint(request);
  await mkdir(join(home, point.id), { recursive: true, mode: 0o700 });
  const outcome = await copyFolder(point, request.mostFiles).catch(async (failure: Error) => {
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
  const excluded = [...found.closed, ...held.uncovered.map(({ rel }) => rel)];
  return uncoveredPart(namesOfFileSets(excluded), found.complete);
}

/** Writes a restore point's record. Call this last: a point without a record doesn't exist. */
export async function writePoint(point: Checkpoint): Promise<Checkpoint> {
  await atomicWrite(recordOf(point.id), JSON.stringify(point, null, 2), { overwrite: true });
  summaries.set(point.id, summaryOf(point));
  return point;
}

/** Changes a restore point's record as it is now: files may have been added to it since it was read. */
export function changePoint(id: string, change: (point: Checkpoint) => Checkpoint): Promise<unknown> {
  return records.take([id], async () => {
    const point = await readPoint(id);
    if (point) await writePoint(change(point));
  });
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

/** Reads a restore point's record. Undefined if there is no point with this id. */
export async function readPoint(id: string): Promise<Checkpoint | undefined> {
  if (!home || !POINT_ID.test(id)) return undefined;
  try {
    const point: Checkpoint = JSON.parse(String(await readFile(recordOf(id))));
    if (point.id !== id) return undefined;
    return { repositories: [...new Set((point.history ?? []).map(repositoryByName))], ...point };
  } catch {
    return undefined;
  }
}

/** All restore points, the newest first. */
export async function allPoints(): Promise<CheckpointSummary[]> {
  const points = await Promise.all((await storedIds()).map(readSummary));
  return points.filter((point) => point !== undefined).sort((a, b) => b.at_ms - a.at_ms);
}

export function summaryOf(point: Checkpoint): CheckpointSummary {
  const {
    manifest,
    excluded,
    rest,
    repositories,
    history,
    links,
    empty_folders,
    folders,
    groups,
    owners,
    attributes,
    folder_attributes,
    remade,
    brought_back,
    ...summary
  } = point;
  return { ...summary, has_manifest: Array.isArray(manifest) };
}

/** A restore point's summary, from memory if possible: each new point needs all summaries, which are slow to read. */
async function readSummary(id: string): Promise<CheckpointSummary | undefined> {
  const known = summaries.get(id);
  if (known) return known;
  const point = await readPoint(id);
  if (!point) return undefined;
  if (!changed.has(id) && (await isThere(unchangedMark(id)))) changed.set(id, false);
  summaries.set(id, summaryOf(point));
  return summaries.get(id);
}

/** Whether it is certain that no agent has changed anything in the folder since the restore point was taken. */
export const isUnchanged = ({ id }: Pick<Checkpoint, 'id'>) => changed.get(id) === false;

/** Notes that no agent has changed anything since a restore point was taken, unless `noteChanged` was or is called. */
export async function noteUnchanged(id: string) {
  if (changed.get(id)) return;
  changed.set(id, false);
  await writeFile(unchangedMark(id), '').catch(tellUnnoted);
}

/** Notes that an agent may have changed something since these restore points were taken, or that their copies are needed. */
export async function noteChanged(ids: Iterable<string>) {
  for (const id of new Set(ids)) {
    changed.set(id, true);
    if (POINT_ID.test(id)) await rm(unchangedMark(id), { force: true }).catch(tellUnnoted);
  }
}

const tellUnnoted = (failure: Error) =>
  console.error(`what a restore point is needed for was not noted: ${failure.message}`);

/** Keeps `sweepPoints` from deleting the restore point until `work` has ended. */
export async function usingPoint<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
  inUse.push(id);
  try {
    return await work();
  } finally {
    inUse.splice(inUse.indexOf(id), 1);
  }
}

export const isRestoring = () => inUse.length > 0;
export const isInUse = (id: string) => inUse.includes(id);

export async function removeEveryPoint() {
  for (const id of await storedIds()) await removePoint(id);
}

/** Deletes a restore point. Its record goes first, so that a half deleted point is never offered. */
export async function removePoint(id: string) {
  summaries.delete(id);
  changed.delete(id);
  try {
    await rm(recordOf(id), { force: true });
    await rm(join(home, id), { recursive: true, force: true });
  } catch (failure) {
    console.error(`restore point ${id} could not be deleted: ${(failure as Error).message}`);
  }
}

/** Finds a file's repository by `.git`, `.hg` and `.svn`, for older restore points without a list of repositories. */
const repositoryByName = (rel: string) => /^(?:.*?[/\\])??\.(?:git|hg|svn)(?=[/\\]|$)/i.exec(rel)?.[0] ?? '';

/** The ids of all restore points, also of those that a crash left unfinished. */
export async function storedIds(): Promise<string[]> {
  const entries = await entriesOf(home).catch(() => []);
  return entries.map(({ name }) => name).filter((name) => POINT_ID.test(name));
}

/** This account's group; undefined on systems without groups. */
const ownGroup = () => process.getgid?.();

/** The group that a saved file had: this account's, unless another is noted. Undefined for older restore points. */
const groupOf = ({ folders, groups }: Checkpoint, rel: string) =>
  folders && (noted(groups, rel) ?? ownGroup());

/** A saved file's mode, account and group; `mode` comes from its copy. */
export const ownedAs = (point: Checkpoint, rel: string, { mode }: { mode: number }): Owned => ({
  mode,
  uid: noted(point.owners, rel),
  gid: groupOf(point, rel),
});

/** Looks a path up in a record. Uses `Object.hasOwn`, because a file may be called "constructor". */
export const noted = <Value>(byName: Record<string, Value> = {}, rel: string): Value | undefined =>
  Object.hasOwn(byName, rel) ? byName[rel] : undefined;

const recordOf = (id: string) => join(home, id, 'meta.json');
const unchangedMark = (id: string) => join(home, id, 'unchanged');

async function newPoint(request: PointRequest): Promise<Checkpoint> {
  const now = new Date();
  const disks = [...disksBelow(request.folder).keys()].map((place) =>
    pathBelow(request.folder, mountedAt(place)),
  );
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

async function copyFolder({ id, folder, only }: Checkpoint, mostFiles?: number) {
  const { found, held, earlierCopy } = await planPoint(folder, mostFiles, only);
  if (mostFiles && !found.complete)
    return { skipped: 'too_large' as const, uncovered: uncoveredPart([], false)! };
  const files = [...held.files, ...held.history];
  // before copying, so that the next restore point doesn't take a copy that has become outdated
  await noteNextChanges(found.files.map(({ rel, ctimeMs }) => [join(folder, rel), ctimeMs]));
  for (const parent of new Set(files.map(({ rel }) => dirname(rel)))) {
    await mkdir(savedCopy(id, parent), { recursive: true }).catch((failure: unknown) => {
      // a folder whose path is too long isn't copied; its files are listed as not saved
      if (errorCode(failure) !== 'ENAMETOOLONG') throw failure;
    });
  }
  const gone = new Set<SurveyedFile>();
  const closed = [...found.closed];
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
    try {
      if (only && file.size <= SMALL) await copySmallFile(place, copy, file.mtimeMs / 1000);
      else await copyWithTime(place, copy, file);
      if (!held.shares) written += file.size;
    } catch (failure) {
      gone.add(file);
      if (CLOSED.includes(errorCode(failure))) closed.push(file.rel);
      // a temporary file that vanished since the folder was listed doesn't spoil the restore point
      else if (errorCode(failure) !== 'ENOENT' || (await isThere(place))) throw failure;
    }
  });
  const { rest } = held;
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
  const repositoryOf = repositoryAmong(found.repositories);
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
    empty_folders: found.emptyFolders,
    folders: found.folders,
    groups: Object.fromEntries(
      [...saved, ...rest].flatMap(({ rel, gid }) => (gid === ownGroup() ? [] : [[rel, gid]])),
    ),
    owners: Object.fromEntries(
      [...saved, ...rest].flatMap(({ rel, uid }) => (uid === process.getuid?.() ? [] : [[rel, uid]])),
    ),
    attributes,
    folder_attributes: attributes,
    remade: found.remade,
  };
}

/** Access lists and tags by path, for files and folders that have any. */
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
  let turnBegan = performance.now();
  for (const { rel, size, mtimeMs } of files) {
    if (performance.now() - turnBegan > LONGEST_TURN_MS) {
      await nextTurn();
      turnBegan = performance.now();
    }
    const now = lstatSync(join(folder, rel), { throwIfNoEntry: false });
    if (!now && !besideJournal(rel)) continue; // a deleted file's copy stays, a journal's database is copied again
    if (now?.size !== size || !isSameTime(now, { mtimeMs })) written.add(besideJournal(rel) || rel);
  }
  const belongsTo = fileSetOf(saved.keys());
  const busy = new Set([...written].map(belongsTo));
  for (const fileSet of busy) if (fileSet && (await isDatabase(copyOf(fileSet)))) busy.delete(fileSet);
  for (const rel of [...saved.keys()]) {
    if (belongsTo(rel) === undefined || !busy.has(belongsTo(rel))) continue;
    saved.delete(rel);
    closed.push(rel);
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

/** Copies a database with its journals, locked if possible. Undefined if it changed meanwhile without a lock. */
async function copyWhole(folder: string, copyOf: (rel: string) => string, rel: string, parts: string[]) {
  const look = async () => {
    const found = await Promise.all(parts.map((part) => unlessMissing(lstat(join(folder, part)))));
    return found.flatMap((file, at) => (file ? { rel: parts[at]!, ...factsOf(file) } : []));
  };
  return whileHeld(join(folder, rel), async (isHeld) => {
    const seen = await look();
    for (const part of parts) await rm(copyOf(part), { force: true });
    for (const file of seen) await copyWithTime(join(folder, file.rel), copyOf(file.rel), file);
    // if the database couldn't be locked, its files are compared: a program may have been moving data between them
    return isHeld || isDeepStrictEqual(await look(), seen) ? seen : undefined;
  });
}

/** Restore points on disk. Each point is a folder with a record and with copies of the files. */
import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { atomicWrite, flushDisk } from '../foundation/atomic-write.ts';
import { entriesOf, lstat, readFile, rm, writeFile } from '../foundation/exact-names.ts';
import type { Attributes } from '../foundation/file-attributes.ts';
import { isThere } from '../foundation/file-errors.ts';
import { makeTurns } from '../foundation/turns.ts';
import type { CheckpointSummary, PlannedFile } from '../shared/records/restore.ts';
import type { SurveyedFile, SurveyedFolder, SurveyedLink } from './folder-survey.ts';
import { isRoot, type Owned } from './other-owners.ts';

/** How many times a file is copied at most if a program writes to it during each copy. */
export const MOST_TRIES = 5;

export const PAUSE_MS = 50;

const POINT_ID = /^cp_\w+$/;

/** In a restore point that has only a repository, files of up to this many bytes are copied without another thread. */
export const SMALL = 16 * 1024;

/**
 * Git never writes into the file of an object again. A restore point that has only a repository links these files
 * instead of copying them, since even a quick command waits for it.
 */
export const OBJECT = /[\\/]objects[\\/]([0-9a-f]{2}|pack)[\\/][^\\/]+$/;

export interface Checkpoint extends Omit<CheckpointSummary, 'has_manifest'> {
  /** The relative paths of the copied files. */
  manifest?: string[];
  /** Files that didn't fit into the restore point or couldn't be read. */
  excluded?: string[];
  /** The `excluded` files that are copied while a command already runs; see `late-copies.ts`. */
  rest?: SurveyedFile[];
  /** The folders of all repositories. Older restore points list only repositories with a usual name. */
  repositories?: string[];
  /** The copied files inside repositories. */
  history?: string[];
  links?: (Pick<SurveyedLink, 'rel' | 'target'> & { mtimeMs?: number })[];
  /** Older restore points don't list pipes. */
  pipes?: SurveyedFolder[];
  empty_folders?: string[];
  /** All saved folders, including the one that the restore point was taken of, which has an empty path. */
  folders?: SurveyedFolder[];
  /** Maps the paths of copied files to their groups, unless that is the user's own group. */
  groups?: Record<string, number>;
  /** Maps the paths of copied files to the accounts that own them, unless that is the user's own account. */
  owners?: Record<string, number>;
  /** Maps the paths of copied files to their access lists and tags. */
  attributes?: Record<string, Attributes>;
  /**
   * Maps the paths of folders to their access lists and tags. In newer restore points, this and `attributes` have the
   * same content, that of files and folders.
   */
  folder_attributes?: Record<string, Attributes>;
  /** The folders left out because a tool can make them again. */
  remade?: string[];
  /** Other disks that were mounted inside the folder; see `disksInside`. */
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
  /**
   * Another git repository has been begun at the path of this one, or this one was moved and a file there leads to it.
   * A restore removes what is there.
   */
  isBegunAnew?: true;
  /** The restore only brings back branches, tags or stashes that the owner has deleted, or checks out such a branch. */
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
  /** The time of `performance.now()` after which the agent's command waits for no more copies. */
  until?: number;
  /** The name of a repository directly in the folder, if nothing else is to be saved. */
  only?: string;
}

export let home = '';

const records = makeTurns();

const summaries = new Map<string, CheckpointSummary>();

/** Maps restore points' ids to whether agents have changed anything in the folder since; missing if unknown. */
const changed = new Map<string, boolean>();

/** The running previews and restores. They need copies from many restore points, not only from the chosen one. */
const uses: ('preview' | 'restore')[] = [];

/** Resolves when the latest deletions of restore points have ended. */
let deletions: Promise<unknown> = Promise.resolve();

export function openPointStore(profileFolder: string) {
  home = join(profileFolder, 'checkpoints');
  summaries.clear();
  changed.clear();
}

/** The folder that holds all restore points. */
export const storeFolder = () => home;

/** The beginning of the `reason` of a restore point that undoes the restore of another one, whose id follows. */
const UNDO = 'undo restore of ';

export const undoOf = (id: string) => UNDO + id;

/** The reason of points that are taken before the changes of a private copy are brought to the folder. */
export const BRINGING = 'bring back a copy';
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

/** The path of a saved file's version that a restore has joined with a newer one. */
export const joinedCopy = (id: string, rel: string) => join(home, id, 'joined', rel);

/** When a program last wrote into a file that an agent had deleted while it was open; 0 if this point has none. */
export async function lastWrittenInto(id: string): Promise<number> {
  const times = (await laterCopies(id)).map(({ mtimeMs }) => mtimeMs);
  return Math.max(0, ...times.filter((time) => time <= Date.now()));
}

/**
 * Whether a file with a hard link in a restore point has a path elsewhere too. Several restore points may have links to
 * it: an agent has then moved it while a program had it open.
 */
export const isOutsidePoints = async (file: Stats) => file.nlink > 1 && (await namesOutsidePoints(file)) > 0;

/** How many names a file has, except those that restore points have given it. */
export async function namesOutsidePoints({ nlink, ino, dev }: Stats): Promise<number> {
  const isIt = (other: Stats) => other.ino === ino && other.dev === dev;
  let outside = nlink;
  for (const id of nlink > 1 ? await storedIds() : []) outside -= (await laterCopies(id)).filter(isIt).length;
  return outside;
}

/** The facts about the files that a restore point has at paths from `laterCopy`. */
async function laterCopies(id: string): Promise<Stats[]> {
  const folder = join(home, id, 'later');
  const names = await entriesOf(folder).catch(() => []);
  const found = names.map(({ name }) => lstat(join(folder, name)).catch(() => undefined));
  return (await Promise.all(found)).filter((file) => file !== undefined);
}

/** Writes a restore point's record. Call this last: a point without a record doesn't exist. */
export async function writePoint(point: Checkpoint): Promise<Checkpoint> {
  await atomicWrite(recordOf(point.id), JSON.stringify(point, null, 2), { overwrite: true });
  flushDisk(home); // an agent may delete the files next, and after a power cut the copies would be empty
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
    pipes,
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

/**
 * Notes that no agent has changed anything since a restore point was taken. A call of `noteChanged`, earlier or later,
 * overrules this.
 */
export async function noteUnchanged(id: string) {
  if (changed.get(id)) return;
  changed.set(id, false);
  await writeFile(unchangedMark(id), '').catch(tellUnnoted);
}

/**
 * Notes that an agent may have changed something since these restore points were taken, or that "Changes" needs copies
 * of files that are stored with them.
 */
export async function noteChanged(ids: Iterable<string>) {
  for (const id of new Set(ids)) {
    changed.set(id, true);
    if (POINT_ID.test(id)) await rm(unchangedMark(id), { force: true }).catch(tellUnnoted);
  }
}

const tellUnnoted = (failure: Error) =>
  console.error(`what a restore point is needed for was not noted: ${failure.message}`);

/** Keeps `sweepPoints` from deleting restore points until `work` has ended. */
export async function usingPoints<Result>(
  use: 'preview' | 'restore',
  work: () => Promise<Result>,
): Promise<Result> {
  uses.push(use);
  try {
    await deletions;
    return await work();
  } finally {
    uses.splice(uses.indexOf(use), 1);
  }
}

export const isRestoring = () => uses.includes('restore');

export const arePointsInUse = () => uses.length > 0;

export async function removeEveryPoint() {
  for (const id of await storedIds()) await removePoint(id);
}

export function removePoint(id: string): Promise<unknown> {
  return (deletions = Promise.all([deletions, deletePoint(id)]));
}

/** Deletes a restore point. Its record goes first, so that a half deleted point is never offered. */
async function deletePoint(id: string) {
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
export const ownGroup = () => process.getgid?.();

/** The group that a saved file had: this account's, unless another is noted. Undefined for older restore points. */
const groupOf = ({ folders, groups }: Checkpoint, rel: string) =>
  folders && (noted(groups, rel) ?? ownGroup());

/**
 * A saved file's mode, account and group; `mode` comes from its copy. The app's own account is only named if it is root:
 * no other account could take a file back.
 */
export const ownedAs = (point: Checkpoint, rel: string, { mode }: { mode: number }): Owned => ({
  mode,
  uid: noted(point.owners, rel) ?? (point.owners && isRoot() ? 0 : undefined),
  gid: groupOf(point, rel),
});

/** Looks a path up in a record. Uses `Object.hasOwn`, because a file may be called "constructor". */
export const noted = <Value>(byName: Record<string, Value> = {}, rel: string): Value | undefined =>
  Object.hasOwn(byName, rel) ? byName[rel] : undefined;

const recordOf = (id: string) => join(home, id, 'meta.json');

const unchangedMark = (id: string) => join(home, id, 'unchanged');

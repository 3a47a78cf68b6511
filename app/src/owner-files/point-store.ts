/** Restore points on disk: for each a folder with its record and its copies. */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { atomicWrite, copyWithTime } from '../foundation/atomic-write.ts';
import { errorCode, isThere } from '../foundation/file-errors.ts';
import { cut } from '../shared/cut.ts';
import type { CheckpointSummary } from '../shared/records/restore.ts';
import { survey, type FolderSurvey } from './folder-survey.ts';

const MOST_POINTS = 40;
const KEPT_MS = 7 * 24 * 3600_000;
const POINT_ID = /^cp_\w+$/;

export interface Checkpoint extends Omit<CheckpointSummary, 'has_manifest'> {
  /** The relative paths of the copied files. */
  manifest?: string[];
  /** Those left out for their size. */
  excluded?: string[];
  /** Of an undo point: what its restore brought back. These carry their old times, and yet are new to this point. */
  brought_back?: string[];
}

export interface PointRequest {
  folder: string;
  reason: string;
  runId?: string;
  agentId?: string;
  agentName?: string;
  conversationId?: string;
  ownerId?: string;
}

let home = '';
/** An id for each restore that is under way or waits. */
const inUse: string[] = [];

export function openPointStore(profileFolder: string) {
  home = join(profileFolder, 'checkpoints');
}

export function savedCopy(id: string, rel: string): string {
  return join(home, id, 'files', rel);
}

/** `request.folder` is a real path. Fails only when not even the record can be written. */
export async function takePoint(request: PointRequest): Promise<Checkpoint> {
  const point = await newPoint(request);
  await mkdir(join(home, point.id), { recursive: true, mode: 0o700 });
  const found = await survey(point.folder);
  if (!found.complete) {
    return writePoint({ ...point, skipped: 'too_large', files: found.files.length, bytes: found.bytes });
  }
  const outcome = await copyFiles(point, found).catch(async (failure: Error) => {
    await rm(savedCopy(point.id, ''), { recursive: true, force: true });
    return { skipped: `failed: ${cut(failure.message, 120)}` as const };
  });
  return writePoint({ ...point, ...outcome });
}

/** The record comes last and whole: a point without one doesn't exist. */
export async function writePoint(point: Checkpoint): Promise<Checkpoint> {
  await atomicWrite(recordOf(point.id), JSON.stringify(point, null, 2), { overwrite: true });
  return point;
}

/** Any text may be given. */
export async function readPoint(id: string): Promise<Checkpoint | undefined> {
  if (!home || !POINT_ID.test(id)) return undefined;
  try {
    const point: Checkpoint = JSON.parse(await readFile(recordOf(id), 'utf8'));
    return point.id === id ? point : undefined;
  } catch {
    return undefined;
  }
}

/** Newest first. */
export async function allPoints(): Promise<Checkpoint[]> {
  const points = await Promise.all((await storedIds()).map(readPoint));
  return points.filter((point) => point !== undefined).sort((a, b) => b.at_ms - a.at_ms);
}

/** The sweep passes over the point until `work` has ended. */
export async function usingPoint<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
  inUse.push(id);
  try {
    return await work();
  } finally {
    inUse.splice(inUse.indexOf(id), 1);
  }
}

/** Age is read from the id, so that what a crash left half copied goes as well. */
export async function sweepPoints() {
  const surplus = (await allPoints()).slice(MOST_POINTS).map(({ id }) => id);
  for (const id of await storedIds()) {
    const isOld = Date.now() - parseInt(id.slice('cp_'.length), 36) > KEPT_MS;
    if ((isOld || surplus.includes(id)) && !inUse.includes(id)) await removePoint(id);
  }
}

export async function removeEveryPoint() {
  for (const id of await storedIds()) await removePoint(id);
}

/** The record goes first, so that no half deleted point is ever offered. */
async function removePoint(id: string) {
  try {
    await rm(recordOf(id), { force: true });
    await rm(join(home, id), { recursive: true, force: true });
  } catch (failure) {
    console.error(`restore point ${id} could not be deleted: ${(failure as Error).message}`);
  }
}

async function storedIds(): Promise<string[]> {
  return (await readdir(home).catch(() => [])).filter((name) => POINT_ID.test(name));
}

const recordOf = (id: string) => join(home, id, 'meta.json');

async function newPoint(request: PointRequest): Promise<Checkpoint> {
  const now = new Date();
  return {
    id: `cp_${now.getTime().toString(36)}_${randomUUID().slice(0, 8)}`,
    at: now.toISOString(),
    at_ms: now.getTime(),
    folder: request.folder,
    folder_born: (await stat(request.folder)).birthtimeMs,
    run_id: request.runId ?? '',
    agent_id: request.agentId ?? '',
    agent_name: request.agentName ?? '',
    conversation_id: request.conversationId ?? '',
    owner_id: request.ownerId ?? '',
    reason: request.reason,
    covered: false,
    skipped: '',
    files: 0,
    bytes: 0,
    restored_at: '',
  };
}

/** One file at a time, which leaves the other file threads to the windows. */
async function copyFiles({ id, folder }: Checkpoint, found: FolderSurvey) {
  for (const parent of new Set(found.files.map(({ rel }) => dirname(rel)))) {
    await mkdir(savedCopy(id, parent), { recursive: true });
  }
  const manifest: string[] = [];
  let bytes = 0;
  for (const { rel, size } of found.files) {
    try {
      await copyWithTime(join(folder, rel), savedCopy(id, rel));
      manifest.push(rel);
      bytes += size;
    } catch (failure) {
      // an editor's scratch file that went since the survey costs nobody their restore point
      if (errorCode(failure) !== 'ENOENT' || (await isThere(join(folder, rel)))) throw failure;
    }
  }
  const excluded = found.excluded.map(({ rel }) => rel);
  const { excluded_complete } = found;
  return { covered: true, files: manifest.length, bytes, manifest, excluded, excluded_complete };
}

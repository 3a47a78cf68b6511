/** Which files the steps of agents changed by commands and programs, which the activity log can't know. */
import { join } from 'node:path';
import { lstat } from '../foundation/exact-names.ts';
import { newestFirst, openLineLog } from '../foundation/line-log.ts';
import { besideJournal, isDatabase, isJournal, JOURNALS } from './databases.ts';
import { isSameTime, type SurveyedFile } from './folder-survey.ts';

const LARGEST_RECORD = 4 * 1024 * 1024;

/** Enough to tell one version of a file from another; null where there is no file. */
export type FileState = { size: number; mtimeMs: number } | null;

export interface FileChange {
  /** Within the folder, with the system's separator. */
  rel: string;
  was: FileState;
  now: FileState;
  /** Where the earlier version is kept. */
  earlier?: string;
  /** The owner took back all that a conversation had changed in it. */
  undone?: true;
}

export interface StepChanges {
  /** In milliseconds since 1970. */
  at: number;
  /** The real path. */
  folder: string;
  owner_id: string;
  /** Missing for what the owner did with this app: a restore, an undo. */
  conversation_id?: string;
  /** Somebody else may have worked there at the same time, so a part of it may be theirs. */
  beside?: true;
  /** There were too many files to look at all of them. */
  unseen?: true;
  files: FileChange[];
  /** Those that came, by their folders. */
  repositories?: string[];
  /** The same, each with where it leads. */
  links?: [rel: string, target: string][];
}

let record = openLineLog('', LARGEST_RECORD);

export function openStepChanges(profileFolder: string) {
  record = openLineLog(join(profileFolder, 'step-changes.jsonl'), LARGEST_RECORD);
}

/** Never fails: what happened has happened. */
export async function noteChanges(changes: Omit<StepChanges, 'at'>) {
  await record
    .append({ at: Date.now(), ...changes })
    .catch((failure: Error) => console.error(`the changes of a step were lost: ${failure.message}`));
}

/** Oldest first. */
export async function changesSince(at: number, isWanted: (changes: StepChanges) => boolean) {
  const found: StepChanges[] = [];
  for (const changes of newestFirst<StepChanges>(await record.read())) {
    if (changes.at < at) break;
    if (isWanted(changes)) found.push(changes);
  }
  return found.reverse();
}

/** Null also for a link or a folder: neither is a version of the file. A database's journals count with it. */
export async function stateNow(path: string): Promise<FileState> {
  const found = await lstat(path).catch(() => undefined);
  if (!found?.isFile()) return null;
  const journals = await Promise.all(JOURNALS.map((ending) => lstat(path + ending).catch(() => undefined)));
  const present = journals.filter((journal) => journal !== undefined);
  return present.length && (await isDatabase(path)) ? stateOfAll([found, ...present]) : stateOfAll([found]);
}

/** By their paths. */
export async function statesOf(folder: string, files: SurveyedFile[]): Promise<Map<string, FileState>> {
  const all = new Map(files.map((file) => [file.rel, [file]]));
  for (const file of files) {
    const database = besideJournal(file.rel);
    if (!all.has(database) || !(await isDatabase(join(folder, database)))) continue;
    all.delete(file.rel);
    if (isJournal(file.rel)) all.get(database)!.push(file);
  }
  return new Map([...all].map(([rel, parts]) => [rel, stateOfAll(parts)]));
}

/** An empty journal says nothing. */
function stateOfAll([file, ...journals]: { size: number; mtimeMs: number }[]): FileState {
  const parts = [file!, ...journals.filter(({ size }) => size > 0)];
  return {
    size: parts.reduce((sum, { size }) => sum + size, 0),
    mtimeMs: Math.max(...parts.map(({ mtimeMs }) => mtimeMs)),
  };
}

export function isSameState(a: FileState, b: FileState): boolean {
  if (!a || !b) return a === b;
  return a.size === b.size && isSameTime(a, b);
}

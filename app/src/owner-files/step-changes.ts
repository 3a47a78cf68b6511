/** Which files the steps of agents changed by commands and programs, which the activity log can't know. */
import { join } from 'node:path';
import { lstat } from '../foundation/exact-names.ts';
import { newestFirst, openLineLog } from '../foundation/line-log.ts';
import { isSameTime } from './folder-survey.ts';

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

/** Null also for a link or a folder: neither is a version of the file. */
export async function stateNow(path: string): Promise<FileState> {
  const found = await lstat(path).catch(() => undefined);
  return found?.isFile() ? { size: found.size, mtimeMs: found.mtimeMs } : null;
}

export function isSameState(a: FileState, b: FileState): boolean {
  if (!a || !b) return a === b;
  return a.size === b.size && isSameTime(a, b);
}

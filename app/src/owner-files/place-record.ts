/** `workspaces.json`: where each conversation works, and the folders that owners chose lately. */
import { join, sep } from 'node:path';
import { changeJson, readJson } from '../foundation/json-file.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { makeTurns } from '../foundation/turns.ts';
import { setPrivateCopies } from '../permissions/private-copies.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import type { WorkRefusal } from '../shared/records/work.ts';

const MOST_PLACES = 400;

/** A conversation with an agent. `conversation` is empty until the platform has accepted the first message. */
export interface Whose {
  owner: string;
  agent: string;
  conversation: string;
  /** For a run without a conversation, as triggers start them: the run's id. */
  run?: string | undefined;
}

/** The folder and files that a conversation works with. All paths are real paths. */
export interface WorkPlace {
  /** The picked folder; empty when only files were picked. */
  folder: string;
  files: string[];
  agent_id: string;
  /** When the owner last picked a folder or files, or when the conversation got its id. */
  at: number;
  copy?: WorkCopy;
}

export interface WorkCopy {
  path: string;
  /** The git branch of the private copy; empty for a copy without git. */
  branch: string;
  /** Maps each file's relative path, with "/", to the version that it had when copy and folder were last equal. */
  start: Record<string, string>;
  /**
   * Maps the relative paths of files that were brought to the folder, or deleted there, to the time of that and to the
   * file's `start` before, if it had one. `inFolder` is the folder's version of a text that names the folder where the
   * copy's names the copy.
   */
  brought?: Record<string, { at: number; start?: string | undefined; inFolder?: string | undefined }>;
  /** Identifies what is being brought to the folder. Still set after the app was killed meanwhile. */
  bringing?: string | undefined;
  /** What wasn't copied: files that are too large or not readable, and links to places outside the folder. */
  left_out?: Uncovered;
  at: number;
  /** Where the disk of the owner's folder was mounted. Missing in older records. */
  folder_disk?: string;
  /** Other disks inside the owner's folder; see `disksKnownInside`. Missing in older records. */
  disks?: string[];
}

export interface PlaceRecord {
  places: Record<string, WorkPlace>;
  /** The folders that owners chose lately, the newest first. */
  recent: { owner: string; folder: string }[];
  /**
   * Maps the path of each private copy being made to the copied folder. The next start deletes what a crash has left.
   */
  unfinished?: Record<string, string>;
}

let file = '';
const turns = makeTurns();

export function openWorkPlaces(profileFolder: string) {
  file = join(profileFolder, 'workspaces.json');
  tellPolicy(readPlaces());
}

export function placeKey({ owner, agent, conversation }: Whose): string {
  return conversation ? `${owner}:${conversation}` : `${owner}:new:${agent}`;
}

export function readPlaces(): PlaceRecord {
  return asRecord(readJson(file));
}

export function placeOf(whose: Whose): WorkPlace | undefined {
  return readPlaces().places[placeKey(whose)];
}

/** The folder in which the agent works: the private copy while one is open. */
export function workingFolder(place: WorkPlace | undefined): string {
  return place?.copy?.path ?? place?.folder ?? '';
}

/**
 * Returns a test: whether a change in the folder was brought from the private copy that is open, which has the same
 * change. `at` is the time of the file's latest change.
 */
export function broughtFrom({ folder, copy }: WorkPlace): (change: { place: string; at: number }) => boolean {
  const brought = new Map(Object.entries(copy?.brought ?? {}));
  return ({ place, at }) =>
    brought.size > 0 && at <= (brought.get(pathBelow(folder, place).replaceAll(sep, '/'))?.at ?? 0);
}

/** `change` edits the record as it is on disk now. If `change` throws, nothing is written. */
export function changePlaces(change: (record: PlaceRecord) => void) {
  const written = changeJson(file, (stored) => {
    const record = asRecord(stored);
    change(record);
    dropOldest(record);
    return record;
  });
  tellPolicy(written);
}

/**
 * Runs tasks one after the other that change where a conversation works: its picked folder and files, or its private
 * copy.
 */
export function inTurn<Result>(
  whose: Whose | Whose[],
  work: () => Result | Promise<Result>,
): Promise<Result> {
  return turns.take([whose].flat().map(placeKey), async () => work());
}

export function refuse(reason: WorkRefusal): never {
  throw new Error(reason);
}

function tellPolicy({ places }: PlaceRecord) {
  setPrivateCopies(
    Object.values(places).flatMap(({ folder, copy }) => (copy ? [{ path: copy.path, folder }] : [])),
  );
}

/** Removes the oldest places above the limit, but never the only record of where a private copy is. */
function dropOldest({ places }: PlaceRecord) {
  const all = Object.entries(places);
  const oldestFirst = all.filter(([, { copy }]) => !copy).sort(([, a], [, b]) => a.at - b.at);
  for (const [key] of oldestFirst.slice(0, Math.max(all.length - MOST_PLACES, 0))) delete places[key];
}

function asRecord(stored: unknown): PlaceRecord {
  const { places, recent, unfinished }: Partial<PlaceRecord> = Object(stored);
  const whole = (place: WorkPlace) => ({ ...noPlace(), ...place });
  return {
    places: Object.fromEntries(Object.entries(places ?? {}).map(([key, place]) => [key, whole(place)])),
    recent: Array.isArray(recent) ? recent : [],
    ...(unfinished && Object.keys(unfinished).length > 0 && { unfinished }),
  };
}

export const noPlace = (): WorkPlace => ({ folder: '', files: [], agent_id: '', at: 0 });

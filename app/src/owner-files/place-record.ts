/** `workspaces.json`: where each conversation works, and the folders that owners chose lately. */
import { join } from 'node:path';
import { changeJson, readJson } from '../foundation/json-file.ts';
import { makeTurns } from '../foundation/turns.ts';
import { setPrivateCopies } from '../permissions/private-copies.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import type { WorkRefusal } from '../shared/records/work.ts';

const MOST_PLACES = 400;

/** `conversation` is empty until the platform has accepted the first message. */
export interface Whose {
  owner: string;
  agent: string;
  conversation: string;
}

/** All paths are real paths. */
export interface WorkPlace {
  /** Empty when only files were picked. */
  folder: string;
  files: string[];
  agent_id: string;
  /** When it was last chosen or adopted. */
  at: number;
  copy?: WorkCopy;
}

export interface WorkCopy {
  path: string;
  /** Empty for a plain copy. */
  branch: string;
  /** The version of each file when copy and folder were last equal, by its relative path with "/". */
  start: Record<string, string>;
  /** Files that weren't copied: too large, or not readable. */
  left_out?: Uncovered;
  at: number;
}

export interface PlaceRecord {
  places: Record<string, WorkPlace>;
  /** The folders that owners chose lately, the newest first. */
  recent: { owner: string; folder: string }[];
  /** Copies that are being made, each with its folder. The next start deletes those that a crash left. */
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

/** Where the agent works: in the copy while one is open. */
export function workingFolder(place: WorkPlace | undefined): string {
  return place?.copy?.path ?? place?.folder ?? '';
}

/** `change` edits the record as it is on disk now. When it throws, nothing is written. */
export function changePlaces(change: (record: PlaceRecord) => void) {
  const written = changeJson(file, (stored) => {
    const record = asRecord(stored);
    change(record);
    dropOldest(record);
    return record;
  });
  tellPolicy(written);
}

/** Runs changes of one conversation's place one after the other, since git and the recycle bin take their time. */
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

/** A place with a copy always stays: no other record says where that work is. */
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

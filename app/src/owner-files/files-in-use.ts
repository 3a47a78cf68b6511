/** Files that programs have open. Before a restore the owner is told which of these programs to close. */
import { basename, dirname, join, sep } from 'node:path';
import { linkOver } from '../foundation/atomic-write.ts';
import { lookAt } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { hasOnlyGrown } from '../foundation/file-pieces.ts';
import { versionOf } from '../foundation/known-replace.ts';
import { openForWriting } from '../foundation/open-elsewhere.ts';
import {
  fileId,
  hasLock,
  holdersOf,
  ownersWriters,
  startedWith,
  usersBelow,
  writersOf,
  type FormerPlaces,
  type Holder,
} from '../foundation/programs-using-files.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { MOST_NAMED, type InUse, type PlannedFile } from '../shared/records/restore.ts';
import { canAskDatabases, isDatabase, PARTS, SHARED, usesWal } from './databases.ts';
import { survey } from './folder-survey.ts';
import type { WorkCopy } from './place-record.ts';
import { savedCopy, type Saved } from './point-store.ts';
import { writersOfFileSets } from './file-sets.ts';
import { heldFacts, isApart, isElsewhere, letGo, writtenByAnybody } from './held-files.ts';
import { changesSince, placeOfMoved, type HeldFile } from './step-changes.ts';

/**
 * How a file in use is restored. "database": through the database's own locks. "in place": by overwriting the content
 * of a file to which a program goes on adding. `closeFirst`: only when these programs are closed, or with `knowsOldName`
 * also by a mere renaming: the programs had opened the file before an agent renamed it.
 */
export type WayBack = 'database' | 'in place' | { closeFirst: string[]; knowsOldName?: boolean };

/** Finds out how to restore those files that can't simply be replaced or removed. */
export async function waysBack(
  { point, folder }: Saved,
  files: Pick<PlannedFile, 'rel' | 'does'>[],
): Promise<Map<string, WayBack>> {
  const ways = new Map<string, WayBack>();
  const rels = files.flatMap(({ rel, does }) => (does === 'remove' ? [] : rel));
  // a program may still write to a file that an agent has renamed, and would go on writing in the recycle bin
  const removed = new Map(
    files.flatMap(({ rel, does }) => (does === 'remove' ? [[join(folder, rel), rel]] : [])),
  );
  for (const [path, closeFirst] of await ownersWriters(removed.keys()))
    ways.set(removed.get(path)!, { closeFirst, knowsOldName: hasLock(path, point.at_ms) });
  const isBack = new Set(rels);
  for (const { place, formerPlace, programs } of await writersOfMoved(point.at_ms)) {
    const rel = removed.get(place) ?? pathBelow(folder, formerPlace);
    if (removed.has(place)) ways.set(rel, { closeFirst: programs, knowsOldName: true });
    else if (isBack.has(rel)) ways.set(rel, { closeFirst: programs });
  }
  const databases = new Set<string>();
  for (const rel of rels) if (await isDatabase(savedCopy(point.id, rel))) databases.add(rel);
  const partsOf = (rel: string) =>
    databases.has(rel) ? PARTS.map((part) => join(folder, rel) + part) : [join(folder, rel)];
  const ofFileSets = await writersOfFileSets(folder, rels, point.manifest ?? [], (rel) =>
    savedCopy(point.id, rel),
  );
  for (const [rel, closeFirst] of ofFileSets) ways.set(rel, { closeFirst });
  const formerPlaces = await placesOfHeld(point.at_ms);
  const holders = await holdersOf(rels.flatMap(partsOf), formerPlaces);
  for (const rel of holders.size ? rels : []) {
    if (ways.has(rel)) continue;
    const all = partsOf(rel).flatMap((path) => holders.get(path) ?? []);
    const writers = all.filter(({ writes }) => writes);
    if (!writers.length) continue;
    const isReplaced = all.some(({ hasOld }) => hasOld);
    if (databases.has(rel)) {
      const path = join(folder, rel);
      // if another database was copied over this one, a program may still use the old one's journal, and so lock every
      // other program out of the database
      const isSound =
        !isReplaced &&
        canAskDatabases() &&
        (await isDatabase(path)) &&
        (!holders.has(path + SHARED) || (await usesWal(path)));
      ways.set(rel, isSound ? 'database' : { closeFirst: namesOf(writers) });
    } else {
      // a program that still has a deleted log open would go on adding lines to that one, and not to the restored log
      const canGoOn = writers.every(({ appends, hasOld }) => appends && !hasOld);
      ways.set(rel, canGoOn ? 'in place' : { closeFirst: namesOf(writers) });
    }
  }
  for (const [rel, way] of ways) {
    const path = join(folder, rel);
    const found = typeof way === 'string' && lookAt(path);
    const former = found ? formerPlaces.get(fileId(found))?.at(-1) : undefined;
    // an agent has moved the program's file here: if it were overwritten, the program would get the content of another
    // file
    if (former && former !== path)
      ways.set(rel, { closeFirst: namesOf(partsOf(rel).flatMap((part) => holders.get(part) ?? [])) });
  }
  for (const rel of await openElsewhere(
    folder,
    [...databases].filter((each) => !ways.has(each)),
  ))
    ways.set(rel, 'database');
  return ways;
}

/**
 * The former places of files that agents have deleted, replaced or moved since the time `since`, while a program had
 * them open.
 */
export async function placesOfHeld(since: number): Promise<FormerPlaces> {
  const places = new Map<string, string[]>();
  for (const { folder, files } of await changesSince(since, () => true))
    for (const { rel, held } of files) {
      const facts = held && (await heldFacts(held.path));
      const id = facts && fileId(facts);
      if (id) places.set(id, [...(places.get(id) ?? []), join(folder, rel)]);
    }
  return places;
}

/**
 * The programs that go on writing to files that agents have moved since the time `since`. A file restored to its former
 * place would lack all that these programs write from then on. An agent may have started such a program for the owner.
 */
export async function writersOfMoved(since: number) {
  const moved = new Map<string, string>();
  for (const step of await changesSince(since, () => true))
    for (const change of step.files) {
      const { rel, held, now } = change;
      const place = held && !now && (await placeOfMoved(change, step));
      if (place && place !== held.path) moved.set(place, join(step.folder, rel));
    }
  const writers = await writersOf(moved.keys());
  return [...writers].map(([place, programs]) => ({ place, formerPlace: moved.get(place)!, programs }));
}

/**
 * Call this after files have come back in the places of some that an agent had deleted or replaced. Programs of other
 * accounts, such as a web server, may still have the old ones open: nothing tells which programs these are. So that what
 * they go on adding isn't lost, their own files get their names back, if they have all that has come back.
 */
export async function reconnectOthers(places: string[]) {
  const wanted = new Set(places);
  const held = new Map<string, HeldFile>();
  for (const { folder, files } of places.length ? await changesSince(0, () => true) : [])
    for (const { rel, held: own } of files)
      if (own && wanted.has(join(folder, rel))) held.set(join(folder, rel), own);
  const open = await writtenByAnybody([...held.values()].map(({ path }) => path));
  for (const [place, { path, state }] of held) {
    const [version, present] = [versionOf(place), lookAt(place)];
    const isWhole = present && state && present.size >= state.size; // else the owner has chosen an older version
    const isOnlyThere = open.has(path) && (await isApart(place, path)) && !(await isElsewhere(path));
    if (!isWhole || !isOnlyThere || (await isDatabase(place))) continue;
    if (!(await hasOnlyGrown({ present: path, saved: place }))) continue;
    await linkOver(path, place, version).then(
      () => letGo(path),
      ({ message }: Error) => console.error(`a program is cut off from ${place}: ${message}`),
    );
  }
}

/**
 * Databases that a program of another account has open, such as a web server. The system doesn't tell which program it
 * is.
 */
async function openElsewhere(folder: string, databases: string[]): Promise<string[]> {
  const present = new Map<string, string>();
  for (const rel of canAskDatabases() ? databases : [])
    if (await isDatabase(join(folder, rel))) present.set(join(folder, rel), rel);
  return [...(await openForWriting([...present.keys()]))].map((path) => present.get(path)!);
}

/**
 * In which programs the owner has to open restored files anew. A program that was started with a file may have kept its
 * earlier text without having the file open, and would write that back at its next save. One that has a database open,
 * such as calibre, may have kept its earlier rows, and would give new ones the wrong authors.
 */
export async function toOpenAnew(folder: string, rels: string[]): Promise<InUse | undefined> {
  const places = new Map(rels.map((rel) => [join(folder, rel), rel]));
  const databases: string[] = [];
  for (const place of places.keys()) if (await isDatabase(place)) databases.push(place);
  const found = new Map<string, string[]>();
  for (const programs of [await startedWith([...places.keys()]), await ownersWriters(databases)])
    for (const [place, names] of programs)
      found.set(places.get(place)!, [...(found.get(places.get(place)!) ?? []), ...names]);
  return summed(found);
}

/**
 * The programs in which somebody may be working on files of a private copy. Once the copy is closed, some of them would
 * make its folder anew at their next save, and the owner would never see it there.
 */
export async function usedInCopy({ path, start }: WorkCopy): Promise<InUse | undefined> {
  const users = await usersBelow(path);
  if (!users.size) return undefined;
  // what tools can make again is left out: some of them go on running in the background with their files open
  const earlier = { files: Object.keys(start).map((name) => name.replaceAll('/', sep)) };
  const { files, complete } = await survey(path, { earlier, entersHistory: false });
  const isListed = new Set(files.map(({ rel }) => rel));
  const found = [...users].map(([place, programs]) => [pathBelow(path, place), programs] as const);
  return summed(new Map(found.filter(([rel]) => !complete || isListed.has(rel))));
}

/** Adds to the answer to an undo the programs in which the file has to be opened anew. */
export async function withProgramsOf<
  Answer extends { ok: boolean; saved_path?: string; only_renamed?: true },
>(answer: Answer) {
  const { ok, saved_path = '', only_renamed } = answer;
  const isBack = ok && !only_renamed && (await isThere(saved_path));
  const open_anew = isBack ? await toOpenAnew(dirname(saved_path), [basename(saved_path)]) : undefined;
  return { ...answer, ...(open_anew && { open_anew }) };
}

/** `programs` maps each file to the names of the programs that have it open. */
export function summed(programs: Map<string, string[]>): InUse | undefined {
  if (!programs.size) return undefined;
  return {
    programs: [...new Set([...programs.values()].flat())],
    names: [...programs.keys()].slice(0, MOST_NAMED),
    count: programs.size,
  };
}

const namesOf = (holders: Holder[]) => [...new Set(holders.map(({ program }) => program))];

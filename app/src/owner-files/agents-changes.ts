/** What agents' programs have made, moved and deleted. */
import { join } from 'node:path';
import { lookAt, lstat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isThere, unlessMissing } from '../foundation/file-errors.ts';
import { CLOCK_STEP_MS, idOfFile } from '../foundation/file-facts.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { newestRows } from './activity-log.ts';
import { isAfter, type SurveyedFile, type SurveyedLink } from './folder-survey.ts';
import { gitFolderOf } from './git-history.ts';
import { sameContentAmong } from './same-content.ts';
import {
  changesSince,
  isSameState,
  type FileChange,
  type FileState,
  type StepChanges,
} from './step-changes.ts';
import { catchUp } from './step-watch.ts';

/**
 * Whether the owner made these changes, by an undo or a restore. Changes by an agent always have a `conversation_id`,
 * which is empty if a trigger started the run.
 */
export const isByOwner = ({ conversation_id }: Pick<StepChanges, 'conversation_id'>) =>
  conversation_id === undefined;

/**
 * Returns a test: whether agents' programs made or changed a file, or a restore brought it back, and nobody has changed
 * it since. File times don't show this: unpacked, moved and restored files keep old ones.
 */
export async function madeByAgents(
  folder: string,
  since: number,
): Promise<(file: SurveyedFile | SurveyedLink) => boolean> {
  await catchUp();
  const made = new Map<string, FileState>();
  const links = new Map<string, string>();
  /** For each path, whether there was no file at the time `since`: a file that a restore only puts back isn't new. */
  const wasEmpty = new Map<string, boolean>();
  const writes = await newestRows(Infinity, (row) => row.created_new === true, since);
  const written = new Set(writes.map(({ resolved_path = '' }) => pathBelow(folder, resolved_path)));
  for (const step of await changesSince(since, () => true)) {
    for (const [rel, target] of step.beside ? [] : (step.links ?? []))
      links.set(pathBelow(folder, join(step.folder, rel)), target);
    for (const { rel, was, now, undone } of step.files) {
      const place = pathBelow(folder, join(step.folder, rel));
      if (!wasEmpty.has(place)) wasEmpty.set(place, !was);
      const isNew = wasEmpty.get(place) && !undone;
      if (!was && (!isByOwner(step) || isNew)) made.set(place, now);
      else if (isByOwner(step) || !now) made.delete(place);
      else if (!step.beside || made.has(place) || written.has(place)) made.set(place, now);
    }
    for (const [rel, mark] of step.marks ?? []) {
      const place = pathBelow(folder, join(step.folder, rel));
      if (!wasEmpty.has(place)) wasEmpty.set(place, isByOwner(step));
      if (isByOwner(step) && wasEmpty.get(place)) links.set(place, mark);
    }
  }
  return (file) =>
    'target' in file ? links.get(file.rel) === file.target : isSameState(made.get(file.rel) ?? null, file);
}

/** Whether agents' programs have deleted or moved any of these files of a folder since the time `since`. */
export async function lostToAgents(rels: string[], folder: string, since: number): Promise<boolean> {
  const places = new Set(rels.map((rel) => join(folder, rel)));
  const steps = await changesSince(since, (changes) => !isByOwner(changes));
  return steps.some((step) => step.files.some(({ rel, now }) => !now && places.has(join(step.folder, rel))));
}

/**
 * The paths of all files that agents have changed, made or deleted since the time `since`. Includes those that somebody
 * else may have changed while an agent's program ran, but not what was changed in the run `except`.
 */
export async function changedByAgents(since: number, except = ''): Promise<Set<string>> {
  const isOther = ({ run_id = '' }: { run_id?: string | undefined }) => !except || run_id !== except;
  const steps = await changesSince(since, (changes) => !isByOwner(changes) && isOther(changes));
  const rows = await newestRows(Infinity, (row) => Boolean(row.resolved_path) && isOther(row), since);
  return new Set([
    ...steps.flatMap(({ folder, files }) => files.map(({ rel }) => join(folder, rel))),
    ...rows.map(({ resolved_path = '' }) => resolved_path),
  ]);
}

/**
 * Returns a test: whether anything about a file, such as its tags, may have changed after the latest change that was
 * recorded for its path since the time `since`.
 */
export async function touchedLater(since: number): Promise<(place: string) => boolean> {
  const last = new Map<string, number>();
  for (const { folder, at, files, retouched = [] } of await changesSince(since, () => true))
    for (const rel of [...files.map((file) => file.rel), ...retouched.map(([name]) => name)])
      last.set(join(folder, rel), at);
  return (place) => isAfter(lookAt(place)?.ctimeMs ?? 0, last.get(place) ?? 0);
}

/** The files in `places` that agents' programs have deleted, and not just moved, since the time `since`. */
export async function deletedByAgents(places: string[], since: number): Promise<string[]> {
  const deleted = new Set<string>();
  for (const step of places.length ? await changesSince(since, (changes) => !isByOwner(changes)) : []) {
    const come = new Set(step.files.flatMap(({ was, now }) => (now && !was ? versionOf(now) : [])));
    for (const { rel, was, now } of step.files)
      if (was && !now && !come.has(versionOf(was))) deleted.add(join(step.folder, rel));
  }
  return places.filter((place) => deleted.has(place));
}

/**
 * Returns a test: whether a file was moved or copied here since the time `since`, from a place where it is gone and
 * where no copy of it was kept. Removing such a file would destroy the only copy. `restored` is the folder that a
 * restore is about to change. With it, the test is also true if a copy was kept that this restore doesn't put back:
 * invoices that an agent sorted from the downloads into this folder would otherwise be in neither folder afterwards.
 */
export async function movedFromUnsaved(
  since: number,
  restored?: string,
): Promise<(place: string) => Promise<boolean>> {
  const { copies, origins, moved, lastVersions } = await deletedVersions(since);
  const nameOf = (place: string, version: string) => `${place} ${version}`;
  const byOwner = await changesSince(since, isByOwner);
  /** Files that a restore has brought back, maybe by giving them their old names. */
  const back = new Set(
    byOwner.flatMap(({ folder, files }) =>
      files.flatMap(({ rel, was, now }) => (!was && now ? nameOf(join(folder, rel), versionOf(now)) : [])),
    ),
  );
  /** Whether a file is gone from all these places, and the restore doesn't put it back into one of them. */
  async function isNowhereElse(places: string[] = []): Promise<boolean> {
    if (!restored || !places.length || places.some((place) => pathBelow(restored, place))) return false;
    for (const place of places) if (await isThere(place)) return false;
    return true;
  }
  /**
   * Maps the kept copies of files that were deleted in other folders to their versions: an agent may have copied them here
   * before it deleted them.
   */
  const kept = new Map<string, string>();
  for (const [version, copy] of restored ? copies : [])
    if (copy && origins.get(version)?.every((place) => !pathBelow(restored!, place))) kept.set(copy, version);
  const keptLike = await sameContentAmong([...kept.keys()]);
  return async (place) => {
    const found = await lstat(place).catch(() => undefined);
    if (!found?.isFile()) return false;
    // an agent may have changed the file in the same command that moved it
    const version = lastVersions.get(idOfFile(found)) ?? versionOf(found);
    const copy = copies.get(version);
    if (copy !== undefined && !(copy && (await isThere(copy)))) return true;
    if (copy !== undefined || moved.has(version)) return isNowhereElse(origins.get(version));
    for (const like of await keptLike(place))
      if (await isNowhereElse(origins.get(kept.get(like)!))) return true;
    // a file from before `since` may have come from a folder that wasn't watched. If the disk doesn't tell when files
    // were made, none counts as older
    const isOlder = found.birthtimeMs > 0 && found.birthtimeMs < since - CLOCK_STEP_MS;
    return isOlder && !back.has(nameOf(place, version));
  };
}

/**
 * Returns a function that finds where a file was at the time `since`, if nothing but its name or folder has changed since
 * then. Knows only files that agents' programs or restores have moved.
 */
export async function formerPlaces(since: number): Promise<(place: string) => string | undefined> {
  const first = new Map<string, FileState>();
  for (const { folder, files } of await changesSince(since, () => true))
    for (const { rel, was } of files) if (!first.has(join(folder, rel))) first.set(join(folder, rel), was);
  const byId = new Map([...first].map(([place, was]) => [was?.id, { place, was }]));
  return (place) => {
    const found = lookAt(place);
    const former = found && byId.get(idOfFile(found));
    return former?.place !== place && former && isSameState(former.was, found) ? former.place : undefined;
  };
}

/**
 * Returns a test: whether agents' programs have moved or deleted this version of a file since the time `since`, and no
 * copy of it was kept. What is now done to it under its new name can't be undone.
 */
export async function unsavedVersions(since: number): Promise<(version: FileState) => boolean> {
  const { copies } = await deletedVersions(since);
  return (version) => version !== null && copies.get(versionOf(version)) === '';
}

/** The versions of files that agents' programs have deleted or moved since the time `since`. */
async function deletedVersions(since: number) {
  /**
   * Maps the version of each file that an agent's program deleted to the path of its kept copy; empty if there is no
   * copy.
   */
  const copies = new Map<string, string>();
  /**
   * Maps the version of each deleted file to the paths at which agents' programs deleted it, except files that they had
   * made there.
   */
  const origins = new Map<string, string[]>();
  /** Maps the id of each such file itself (`idOfFile`) to the version that it had when it was last at its old path. */
  const lastVersions = new Map<string, string>();
  const created = new Set<string>();
  /**
   * Maps paths to the versions that agents made there. `moved` has those versions that agents have moved or deleted
   * since.
   */
  const made = new Map<string, string>();
  const moved = new Set<string>();
  for (const step of await changesSince(since, (changes) => !isByOwner(changes))) {
    for (const { rel, was, now, earlier = '', wasWritten } of step.files) {
      const place = join(step.folder, rel);
      const version = was && !now && !wasWritten ? versionOf(was) : undefined;
      if (version && made.get(place) === version) moved.add(version);
      else if (version) copies.set(version, copies.get(version) || earlier);
      if (version && was?.id) lastVersions.set(was.id, version);
      if (version && !created.has(place)) origins.set(version, [...(origins.get(version) ?? []), place]);
      if (now && !was) created.add(place);
      if (now && (!was || earlier) && !step.beside) made.set(place, versionOf(now));
    }
  }
  return { copies, origins, moved, lastVersions };
}

export const versionOf = ({ size, mtimeMs }: NonNullable<FileState>) => `${size} ${Math.round(mtimeMs)}`;

/**
 * Returns a test: whether a repository in the folder was made by a program of an agent, or is a `.git` file that a
 * restore has brought back and nobody has committed there since.
 */
export async function repositoriesOfAgents(
  folder: string,
  since: number,
): Promise<(rel: string) => Promise<boolean>> {
  /**
   * Maps each repository's path to the time when a restore brought back its `.git` file; `Infinity` if an agent made
   * it.
   */
  const made = new Map<string, number>();
  for (const step of await changesSince(since, () => true))
    for (const rel of step.beside ? [] : (step.repositories ?? []))
      made.set(join(step.folder, rel), isByOwner(step) ? step.at : Infinity);
  return async (rel) => {
    const place = join(folder, rel);
    return (made.get(place) ?? -Infinity) > (await lastCommitBeside(place));
  };
}

/**
 * When somebody last made a commit or a checkout in the repository to which a `.git` file leads; 0 if `.git` is a
 * folder, and `Infinity` if only another account can tell.
 */
async function lastCommitBeside(place: string): Promise<number> {
  const repository = await gitFolderOf(place);
  if (repository === place) return 0;
  return unlessMissing(lstat(join(repository, 'logs/HEAD'))).then(
    (found) => found?.mtimeMs ?? 0,
    () => Infinity,
  );
}

/** Whether anything else than agents' writes has changed one of the files since the time `since`. */
export async function includesOthersWork(folder: string, files: FileChange[], since: number) {
  const present = files.filter(({ now }) => now);
  if (!present.length) return false;
  const rows = (await newestRows(Infinity, (row) => Boolean(row.resolved_path), since)).reverse();
  const written = new Map(rows.map(({ resolved_path, sha256_after }) => [resolved_path, sha256_after]));
  for (const { rel } of present) {
    const digest = written.get(join(folder, rel));
    if (!digest || (await sha256File(join(folder, rel))) !== digest) return true;
  }
  return false;
}

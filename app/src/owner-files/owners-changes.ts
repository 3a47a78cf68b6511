/** Tells the owner's changes from those of agents. Changes by this app count as an agent's. */
import { dirname, join, resolve } from 'node:path';
import { lstat, readFile } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isFolder, isThere, unlessMissing } from '../foundation/file-errors.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import { newestRows } from './activity-log.ts';
import { holdsNothing, isDatabase } from './databases.ts';
import {
  changesSince,
  isSameState,
  stateNow,
  type FileChange,
  type FileState,
  type StepChanges,
} from './step-changes.ts';
import { repositoryAmong, type SurveyedFile, type SurveyedLink } from './folder-survey.ts';
import { markAt, modeIn, modeOfNewFiles, savedMark } from './marks.ts';
import { showsNoMore } from './other-owners.ts';
import type { Saved } from './point-store.ts';
import { catchUp } from './step-watch.ts';

/** The clock by which the system notes when a file was made may be this much behind. */
const CLOCK_STEP_MS = 20;
const MODE = 0o7777;
const PERMISSIONS = 0o777;

/**
 * Whether the owner made these changes, by an undo or a restore. Changes by an agent always name a conversation, if
 * only by an empty text, as when a trigger started the run.
 */
const isByOwner = ({ conversation_id }: Pick<StepChanges, 'conversation_id'>) =>
  conversation_id === undefined;

/**
 * Returns a test for files that agents' programs made or changed, or a restore brought back, and that are unchanged
 * since. File times don't show this: unpacked, moved and restored files keep old ones.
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
      if (!was && (isByOwner(step) ? isNew : !step.beside)) made.set(place, now);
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
 * Returns a test: whether a file was moved or copied here since the time `since`, from a place where it is gone and where
 * no copy of it was kept. Removing such a file would destroy the only copy. With `restored`, the folder that a restore is
 * about to change, a copy counts only if this restore uses it: invoices that an agent sorted from the downloads into this
 * folder would otherwise be in neither.
 */
export async function movedFromUnsaved(
  since: number,
  restored?: string,
): Promise<(place: string) => Promise<boolean>> {
  const { copies, origins, moved } = await deletedVersions(since);
  /** Whether a file is gone from all these places, and the restore doesn't put it back into one of them. */
  async function isNowhereElse(places: string[] = []): Promise<boolean> {
    if (!restored || !places.length || places.some((place) => pathBelow(restored, place))) return false;
    for (const place of places) if (await isThere(place)) return false;
    return true;
  }
  return async (place) => {
    const found = await lstat(place).catch(() => undefined);
    if (!found?.isFile()) return false;
    const version = versionOf(found);
    const copy = copies.get(version);
    if (copy !== undefined && !(copy && (await isThere(copy)))) return true;
    if (copy !== undefined || moved.has(version)) return isNowhereElse(origins.get(version));
    // the file may also come from a folder that nobody watched; some disks don't tell when a file was made
    const isOlder = found.birthtimeMs > 0 && found.birthtimeMs < since - CLOCK_STEP_MS;
    return isOlder;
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
  /** By version, the path of the kept copy of a file that an agent's program deleted; empty if there is no copy. */
  const copies = new Map<string, string>();
  /** By version, where agents' programs deleted such a file, unless they had made it there themselves. */
  const origins = new Map<string, string[]>();
  const created = new Set<string>();
  /** The versions that agents made, by path, and those of them that agents have moved or deleted since. */
  const made = new Map<string, string>();
  const moved = new Set<string>();
  for (const step of await changesSince(since, (changes) => !isByOwner(changes))) {
    for (const { rel, was, now, earlier = '', wasWritten } of step.files) {
      const place = join(step.folder, rel);
      const version = was && !now && !wasWritten ? versionOf(was) : undefined;
      if (version && made.get(place) === version) moved.add(version);
      else if (version) copies.set(version, copies.get(version) || earlier);
      if (version && !created.has(place)) origins.set(version, [...(origins.get(version) ?? []), place]);
      if (now && !was) created.add(place);
      if (now && (!was || earlier) && !step.beside) made.set(place, versionOf(now));
    }
  }
  return { copies, origins, moved };
}

export const versionOf = ({ size, mtimeMs }: NonNullable<FileState>) => `${size} ${Math.round(mtimeMs)}`;

/**
 * Returns a test: whether a repository in the folder was made by a program of an agent, or is a `.git` file that a restore
 * has brought back and nobody has committed there since.
 */
export async function repositoriesOfAgents(
  folder: string,
  since: number,
): Promise<(rel: string) => Promise<boolean>> {
  /** By path, when a restore brought back the `.git` file. */
  const made = new Map<string, number>();
  for (const step of await changesSince(since, () => true))
    for (const rel of step.beside ? [] : (step.repositories ?? []))
      made.set(join(step.folder, rel), isByOwner(step) ? step.at : Infinity);
  return async (rel) => {
    const place = join(folder, rel);
    return (made.get(place) ?? -Infinity) > (await lastCommitBeside(place));
  };
}

/** When somebody last committed or checked something out where a `.git` file leads; 0 for a folder. */
async function lastCommitBeside(place: string): Promise<number> {
  const text = String(await readFile(place).catch(() => ''));
  const elsewhere = /^gitdir: (.+)/.exec(text)?.[1];
  const log = elsewhere && resolve(dirname(place), elsewhere, 'logs/HEAD');
  return (log && (await unlessMissing(lstat(log)))?.mtimeMs) || 0;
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

/** A version of a file, as far as the records describe it. */
interface Version {
  state?: FileState | undefined;
  digest?: string | undefined;
  /** The path of a copy of this version; empty if there is none. */
  copy?: string | undefined;
  /** Whether this version contains work of the owner that is newer than the restore point. */
  yours?: 'yes' | 'maybe' | undefined;
  /** Where a copy of the owner's newer work is kept, if an agent deleted it before this version; else empty. */
  deleted?: string | undefined;
  /**
   * The copy `deleted` may be the agent's work: the file changed while both were at work, and no program had it open
   * when it was deleted.
   */
  isUnsure?: boolean | undefined;
  /** A copy with the owner's newer work from before agents changed it to this version, if one is kept. */
  owners?: string | undefined;
  /** Agents had changed the file before too, so the copy `owners` may also have their work. */
  isMixed?: boolean | undefined;
  /** Set if the owner had deleted the file and only agents have made it again: whether that is certain. */
  wasGone?: Version['yours'];
}

/** One recorded change of a file from one version to the next. */
interface Change {
  at: number;
  was: Version;
  now: Version;
  /** Somebody else than the agent may have made this change. */
  beside: boolean;
  /** The owner restored the file or undid a change to it. */
  isBack: boolean;
  /** The file was deleted or replaced while a program had it open; see `FileChange`. */
  wasOpen?: true | undefined;
  held?: { wasClosed?: true } | undefined;
  /** The version that the change replaced was written by the app itself; see `FileChange`. */
  wasWritten?: true | undefined;
  /** See `FileChange`. */
  mode?: number | undefined;
}

export interface OwnersWork extends Pick<Version, 'yours' | 'deleted' | 'isUnsure' | 'owners' | 'isMixed'> {
  /** Copies of all the owner's newer work that agents changed or deleted under this name, or only moved away. */
  moved?: string[];
  /**
   * A copy of an earlier version that can't come back under its name, since work of the owner has the name: a new file
   * that the owner made after an agent had deleted the old one, or a newer version that an agent had changed too.
   */
  displaced?: string;
  /** The owner's program had the file open when an agent's began, and closed it before that one ended. */
  wasClosed?: boolean;
}

export interface OwnersChanges {
  /**
   * Whether a file contains work that the owner did after `since`, even if an agent has changed the file afterwards. If
   * an agent has deleted that work, `deleted` is the place of a copy. `saved` is the file's copy from the time `since`;
   * empty for a new file. Set `isMarked` for links, folders and whatever else is compared by its marks (`marks.ts`), and
   * `isGone` if the path now leads through a link, to another file.
   */
  of(place: string, saved: string, how?: { isMarked?: boolean; isGone?: boolean }): Promise<OwnersWork>;
  /**
   * The mode that the owner has given a file since it was saved with `mode`, so that others can't read it, or so that it
   * can be run. Undefined if an agent has set the present mode, or if nothing is known.
   */
  ownMode(place: string, mode: number): Promise<number | undefined>;
  /** Whether a file had the content of one of these copies before agents or the owner's undo changed it. */
  hadContentOf(copies: string[], place: string): Promise<boolean>;
  /** Files that agents' programs moved away, and that somebody else has deleted or moved since, by their old places. */
  goneAfterMove: ReadonlySet<string>;
  /** All files of which changes are recorded. */
  changed: string[];
  /** Those that were deleted by the last of these changes. */
  gone: string[];
}

/**
 * Finds the owner's changes since a restore point. If some program's changes weren't recorded, any file may contain the
 * owner's work; if the whole folder is gone, none does.
 */
export async function ownersChanges({ point, folder }: Saved): Promise<OwnersChanges> {
  const since = point.at_ms;
  await catchUp();
  const isBelow = (path: string) => Boolean(pathBelow(folder, path));
  const steps = await changesSince(
    since,
    (step) => step.folder === folder || isBelow(step.folder) || Boolean(pathBelow(step.folder, folder)),
  );
  const isGone = !isFolder(folder);
  if (isGone || steps.some(({ unseen }) => unseen))
    return {
      of: async () => (isGone ? {} : { yours: 'maybe' }),
      ownMode: async () => undefined,
      hadContentOf: async () => false,
      goneAfterMove: new Set(),
      changed: [],
      gone: [],
    };

  const changes = new Map<string, Change[]>();
  const note = (place: string, change: Change) => changes.set(place, [...(changes.get(place) ?? []), change]);
  for (const step of steps) {
    const { folder: place, at, beside = false, files } = step;
    for (const { rel, was, now, earlier, ...how } of files) {
      const versions = { was: { state: was, copy: earlier }, now: { state: now } };
      note(join(place, rel), { at, ...versions, beside, isBack: isByOwner(step), ...how });
    }
  }
  const isWrite = (row: ActivityRow) => Date.parse(row.at) >= since && isBelow(row.resolved_path ?? '');
  for (const row of await newestRows(Infinity, isWrite)) {
    const { resolved_path = '', sha256_before, sha256_after = '', backup_path, created_new, answer } = row;
    const was = created_new ? { state: null } : { digest: sha256_before, copy: backup_path };
    const mode = created_new && answer !== 'undo' ? await modeOfNewFiles() : undefined;
    const how = { beside: false, isBack: answer === 'undo', mode };
    note(resolved_path, { at: Date.parse(row.at), was, now: { digest: sha256_after }, ...how });
  }

  const marks = new Map<string, { mark: string; was?: string | undefined; step: StepChanges }[]>();
  for (const step of steps) {
    for (const [rel, mark, was] of step.marks ?? []) {
      const place = join(step.folder, rel);
      marks.set(place, [...(marks.get(place) ?? []), { mark, was, step }]);
    }
  }

  const repositoryOf = repositoryAmong(point.repositories);
  /** Whether the owner has changed a link, folder, permission or repository file, judged by its marks (`marks.ts`). */
  async function byMark(place: string): Promise<Version['yours']> {
    const rel = pathBelow(folder, place);
    const isInRepository = Boolean(repositoryOf(rel));
    const digest = isInRepository && (await sha256File(place));
    if (digest && changes.get(place)?.some(({ now }) => now.digest === digest)) return undefined;
    const known = new Map<string, Version['yours']>();
    const changed = marks.get(place) ?? [];
    if (changed.some(({ was }) => was)) known.set(await savedMark(point, rel, isInRepository), undefined);
    for (const { mark, was, step } of changed) {
      const earlier = !was || known.has(was) ? known.get(was ?? '') : 'yes';
      const yours = isByOwner(step) ? known.get(mark) : (earlier ?? (step.beside && 'maybe'));
      known.set(mark, yours);
    }
    const present = await markAt(folder, rel, isInRepository);
    return known.has(present) ? known.get(present) : 'yes';
  }

  const inOrder = (place: string) => (changes.get(place) ?? []).sort((a, b) => a.at - b.at);
  async function of(
    place: string,
    saved: string,
    { isMarked = false, isGone = false } = {},
  ): Promise<OwnersWork> {
    // undefined also if the file's folder can no longer be read
    const there = isGone ? undefined : await lstat(place).catch(() => undefined);
    const found = there?.isFile() ? there : undefined;
    if (isMarked || (there && !found)) {
      const yours = await byMark(place);
      // marks in repositories also tell what a file contains
      if (repositoryOf(pathBelow(folder, place))) return { yours };
      // a file that an agent has put where a link was: its mark doesn't tell whether the owner has written into it
      if (!yours && found && !(await isThere(saved))) return { yours: (await of(place, '')).yours };
      // likewise a link that an agent has put where a file was: the owner may have deleted the file before
      if (yours || found || !there) return { yours };
    }
    const known: Version[] = [saved ? { state: await stateNow(saved), copy: saved } : { state: null }];
    const replaced: Version[] = [];
    const moved: string[] = [];
    /** `gone` is a copy of the file as an agent deleted it. It becomes `displaced` if the owner uses the name again. */
    let [gone, displaced] = ['', ''];
    let isMixed = false;
    /**
     * The agent's deletion of the file, if all that came after it is an empty file or database: a shop's program makes
     * one when it doesn't find its orders.
     */
    async function deletionBefore({ copy }: Version): Promise<Version | undefined> {
      const last = known.at(-1);
      if (last?.state !== null || !(saved || last.deleted)) return undefined;
      return copy && (await holdsNothing(copy)) ? last : undefined;
    }
    let wasClosed = false;
    /** A copy of what a program still wrote after the latest change, which cut it off from the file. */
    let wentOn: string | undefined;
    /** The version that the latest change left. */
    let left = known[0]!;
    /** Which known version this is. A missing file that was there after the latest change was deleted by the owner. */
    const find = async (version: Version) =>
      version.state !== null ? versionAmong(known, version) : left.state === null ? left : undefined;
    for (const { was, now, beside, isBack, wasOpen, held, wasWritten } of inOrder(place)) {
      // if one work folder lies inside another, both record the same change
      if (was.state === null && now.state && left.state && isSameState(left.state, now.state)) continue;
      wasClosed = held?.wasClosed === true;
      wentOn = wasOpen && was.copy;
      let before =
        (await (isBack ? versionAmong(known, was) : find(was))) ??
        (wasWritten && known.findLast(({ digest }) => digest)) ??
        (await deletionBefore(was));
      if (isBack) {
        gone = '';
        isMixed = false;
        if (!before) replaced.push(was);
        const isKnown = (await versionAmong(known, now)) ?? (await versionAmong(replaced, now));
        // the file is back in a version from before the restore point, or in one to which a program wrote after the
        // file was deleted
        left = isKnown ?? { ...now, yours: before?.deleted && now.state ? 'yes' : undefined };
        if (!isKnown) known.push(left);
        continue;
      }
      if (!before) {
        if (known.at(-1)?.state === null) displaced ||= gone;
        known.push((before = { ...was, yours: isUnknown(was) ? undefined : 'yes' }));
      }
      const isGone = now.state === null;
      if (isGone && before.wasGone && !wasOpen) {
        known.push((left = { ...now, yours: before.wasGone }));
        gone = '';
        continue;
      }
      // if a program went on writing to the replaced file, the owner's latest work is there, not in the agent's file
      const yours = isGone || wasOpen ? undefined : before.yours;
      const itself = was.copy || before.copy;
      // an agent may have written the whole file anew, so its version needn't have what the owner wrote
      const last = wasOpen ? itself || before.owners : before.owners || itself;
      const hadWork = (isGone && before.yours) || wasOpen;
      const deleted = hadWork ? (last ?? '') : before.deleted;
      const isUnsure = hadWork ? before.yours === 'maybe' && !held : before.isUnsure;
      const owners = before.yours && last;
      if (owners) moved.push(owners);
      if (isGone) gone = beside ? '' : deleted || saved;
      if (isGone && deleted && isMixed) displaced ||= saved;
      left = {
        ...now,
        yours: yours ?? (beside ? 'maybe' : undefined),
        deleted,
        isUnsure,
        owners: beside ? '' : owners,
        isMixed,
        wasGone: before.state === null ? before.yours : before.wasGone,
      };
      known.push(left);
      isMixed ||= !isGone && before.state !== null;
    }
    const present = found ? { state: await stateNow(place), copy: place } : { state: null };
    const version = (await find(present)) ?? (await deletionBefore(present));
    if (!version && known.at(-1)?.state === null) displaced ||= gone;
    return { ...(version ?? { yours: 'yes', deleted: wentOn }), moved, displaced, wasClosed };
  }

  async function ownMode(place: string, mode: number): Promise<number | undefined> {
    const known = inOrder(place);
    if (!steps.length && !known.length) return undefined;
    const ofSteps = (marks.get(place) ?? []).filter(({ step }) => !isByOwner(step));
    const byAgents = new Set(ofSteps.map(({ mark }) => modeIn(mark)));
    for (const { mode } of known) byAgents.add(mode);
    let last = mode & PERMISSIONS;
    const versions = [
      ...known.map(({ at, was }) => ({ at, copy: was.copy, mark: '' })),
      ...ofSteps.map(({ step, was = '' }) => ({ at: step.at, copy: '', mark: was })),
      { at: Infinity, copy: place, mark: '' },
    ];
    for (const { copy, mark } of versions.sort((a, b) => a.at - b.at)) {
      // copies of earlier versions have the modes that the file had
      const found = copy ? await lstat(copy).catch(() => undefined) : undefined;
      const had = found?.isFile() ? found.mode : modeIn(mark);
      if (had !== undefined && !byAgents.has(had & MODE)) last = had & PERMISSIONS;
    }
    // after a restore, a mode that lets the file be run may be that of another restore point
    const isOwn = known.some(({ isBack }) => isBack) ? (last & mode) === last : showsNoMore(last, mode);
    return isOwn && last !== (mode & PERMISSIONS) ? last : undefined;
  }

  async function hadContentOf(copies: string[], place: string): Promise<boolean> {
    const earlier = inOrder(place).flatMap(({ was }) => (was.state === null ? [] : was));
    for (const copy of earlier.length ? copies : [])
      if (await versionAmong(earlier, { state: await stateNow(copy), copy })) return true;
    return false;
  }

  return {
    of,
    ownMode,
    hadContentOf,
    // a file may have been at both places, or at neither, when "Changes" was opened in the middle of a move
    goneAfterMove: await goneAfterMove(withoutParts(steps)),
    changed: [...changes.keys()],
    gone: [...changes.keys()].filter((place) => inOrder(place).at(-1)?.now.state === null),
  };
}

/** Joins the parts in which the changes of one program are recorded, up to the owner's next undo or restore. */
function withoutParts(steps: StepChanges[]): StepChanges[] {
  const whole: StepChanges[] = [];
  let first = new Map<string, StepChanges>();
  for (const step of steps) {
    const key = `${step.began} ${step.folder}`;
    const earlier = step.began ? first.get(key) : undefined;
    if (isByOwner(step)) first = new Map();
    if (earlier) earlier.files = joined(earlier.files, step.files);
    else {
      const own = { ...step };
      first.set(key, own);
      whole.push(own);
    }
  }
  return whole;
}

function joined(earlier: FileChange[], later: FileChange[]): FileChange[] {
  const files = new Map(earlier.map((file) => [file.rel, file]));
  for (const file of later) files.set(file.rel, { ...file, was: (files.get(file.rel) ?? file).was });
  return [...files.values()].filter(({ was, now }) => was || now);
}

/** See `OwnersChanges`. Leaves out a file if the same command moved others with its size and time. */
async function goneAfterMove(steps: StepChanges[]): Promise<Set<string>> {
  /** The present places of files that agents' programs have moved, by their first places. */
  const presentPlaces = new Map<string, string>();
  for (const step of steps) {
    const firstPlaces = new Map([...presentPlaces].map(([first, place]) => [place, first]));
    const movedBefore = new Set(presentPlaces.keys());
    const come = placesOf(step, ({ now }) => now);
    const left = placesOf(step, ({ was, now }) => (now ? null : was));
    const moved = new Map<string, string>();
    for (const { rel, was, now } of step.files) {
      const place = join(step.folder, rel);
      const first = firstPlaces.get(place) ?? place;
      if (isByOwner(step)) presentPlaces.delete(place); // the file is back
      // what agents do with another file that has had this place since tells nothing about the one that they moved
      if ((now || (first === place && movedBefore.has(place))) && !isByOwner(step)) continue;
      presentPlaces.delete(first);
      const version = was && !isByOwner(step) ? versionOf(was) : '';
      const [to] = come.get(version) ?? [];
      if (to && come.get(version)?.length === 1 && left.get(version)?.length === 1) moved.set(first, to);
    }
    for (const [first, place] of moved) presentPlaces.set(first, place);
  }
  const gone = new Set<string>();
  for (const [first, place] of presentPlaces) if (!(await isThere(place))) gone.add(first);
  return gone;
}

function placesOf({ folder, files }: StepChanges, stateOf: (file: FileChange) => FileState) {
  const places = new Map<string, string[]>();
  for (const file of files) {
    const state = stateOf(file);
    if (state)
      places.set(versionOf(state), [...(places.get(versionOf(state)) ?? []), join(folder, file.rel)]);
  }
  return places;
}

/** Whether nothing is known of a version: a file that was too large for a backup left neither digest nor copy. */
const isUnknown = ({ state, digest, copy }: Version) => state === undefined && !digest && !copy;

/** The latest of the versions that is the same as `wanted`. */
async function versionAmong(versions: Version[], wanted: Version): Promise<Version | undefined> {
  for (const version of versions.toReversed()) if (await isSameVersion(version, wanted)) return version;
  return undefined;
}

/** Compares two versions by size and time if both have these, otherwise by content alone. */
async function isSameVersion(a: Version, b: Version): Promise<boolean> {
  const [one, other] = [await stateOf(a), await stateOf(b)];
  if (one !== undefined && other !== undefined)
    return isSameState(one, other) && !(await differInContent(a, b));
  if (one === null || other === null) return false;
  const [first, second] = [await digestOf(a), await digestOf(b)];
  return Boolean(first) && first === second;
}

/**
 * Compares two versions of the same size and time: the owner may have turned a photo, or written into an encrypted safe,
 * whose programs set the old time again.
 */
async function differInContent(a: Version, b: Version): Promise<boolean> {
  if (!a.state || !hasContent(a) || !hasContent(b) || (await areOneFile(a.copy, b.copy))) return false;
  const [one, other] = [await contentOf(a), await contentOf(b)];
  return Boolean(one && other) && one !== other && !(await isDatabase(a.copy || b.copy || ''));
}

const hasContent = ({ state, digest, copy }: Version) => Boolean(state?.digest || digest || copy);

/** Whether two paths lead to the same file: restore points share the copies of files that haven't changed. */
async function areOneFile(a = '', b = ''): Promise<boolean> {
  const [one, other] = [await lstat(a).catch(() => undefined), await lstat(b).catch(() => undefined)];
  return one !== undefined && one.ino === other?.ino && one.dev === other.dev;
}

/** The digest of a version; empty if no copy is kept, or if a program has written into the copy since. */
async function contentOf({ state = null, digest, copy }: Version): Promise<string> {
  if (state?.digest || digest || !copy) return state?.digest || digest || '';
  return isSameState(await stateNow(copy), state) ? sha256File(copy) : '';
}

/** The size and time of a version, if needed from its copy: a backup keeps the time of its file. */
async function stateOf(version: Version): Promise<FileState | undefined> {
  if (version.state === undefined && version.copy)
    version.state = (await stateNow(version.copy)) ?? undefined;
  return version.state;
}

async function digestOf(version: Version): Promise<string | undefined> {
  if (!version.digest && version.copy) version.digest = await sha256File(version.copy);
  return version.digest;
}

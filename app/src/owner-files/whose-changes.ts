/**
 * Records what agents' programs have changed, and which of these changes may be somebody else's work: that of the
 * owner, of other accounts, or of servers that agents have started. A restore leaves such work alone, or asks the owner
 * about it.
 */
import { basename, dirname, join } from 'node:path';
import { lookAt, lstat } from '../foundation/exact-names.ts';
import { BLOCK, CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { hasExactTimes, sharesBlocks } from '../foundation/mounts.ts';
import { writtenByOthers } from '../foundation/other-accounts.ts';
import {
  agentsOpenFiles,
  haveAnyEnded,
  othersAreIn,
  fileId,
  ownersWriters,
  savedBeside,
  savedByEditors,
  seePrograms,
  serversHaveWritten,
  writersOfDeleted,
} from '../foundation/programs-using-files.ts';
import type { Written } from '../foundation/written-by-ended.ts';
import { besideJournal, isDatabase, NEW_ROWS } from './databases.ts';
import type { SurveyedFile } from './folder-survey.ts';
import { writtenByAnybody } from './held-files.ts';
import { keptVersion } from './kept-versions.ts';
import { hasShrunk } from './only-copies.ts';
import { holderOf, noteChanged } from './point-store.ts';
import {
  isSameState,
  noteChanges,
  stateNow,
  type FileChange,
  type FileState,
  type StepChanges,
} from './step-changes.ts';
import { wasSynchronized } from './synchronized.ts';
import { type Watched, overlapping, type Step, pointsOf, MOMENT_MS } from './watched-folder.ts';

/** On a busy computer, a timer may fire this much late. */
const TIMER_LATE_MS = 200;

/** How many bytes the system counts as a page of a file. */
const PAGE = 4096;

/** Programs hardly ever write smaller files through mapped memory. */
const LARGE = 64 * 1024;

const SWAP_FILE = /^\.(.+)\.(sw\w|kate-swp)$/;

/**
 * Returns a test: whether agents' running programs, or only the given ones, may have changed a file. A file saved
 * between the last comparison and the programs' start, or after their end, is certainly somebody else's work. Times
 * from before the last comparison prove nothing, because the files of a renamed folder keep their times.
 */
export function changedWhileRunning(
  { folder, running, missedEnd, seenAt, timesOfLinks }: Watched,
  files: SurveyedFile[],
) {
  // if no agent's program runs in this folder, the test accepts every change: the changes only update the list of files
  // before the next program begins
  const steps = running.size
    ? [...running, ...overlapping(folder).flatMap((other) => [...other.running])]
    : [];
  const isKnown = steps.every(({ ran }) => ran) && !missedEnd && hasExactTimes(folder);
  if (!steps.length || !isKnown) return () => true;
  const changedAt = new Map(files.map(({ rel, ctimeMs }) => [rel, ctimeMs]));
  return (rel: string, among = steps) => {
    if (!changedAt.has(rel)) return true; // nothing tells when a file was deleted, not even the journal it has left
    const at = Math.max(changedAt.get(rel)!, changedAt.get(rel + NEW_ROWS) ?? 0);
    const isLater = (time: number) => at > time + CLOCK_STEP_MS;
    if (timesOfLinks.has(at)) return true;
    return !among.every(
      ({ ran }) => isLater(ran!.until) || (isLater(seenAt) && at < ran!.from - CLOCK_STEP_MS),
    );
  };
}

export async function noteFor(
  step: Step,
  it: Watched,
  changes: FileChange[],
  { moved, unlinked, served }: { moved: Set<string>; unlinked: Map<string, string>; served: Served },
  more: More,
) {
  const { owner_id, conversation_id, run_id, point, beganAt, before, seen, ran, sawOthers, goesOn } = step;
  const { isInBackground, worksElsewhere } = step;
  const files = [];
  const places = changes.map(({ rel }) => join(it.folder, rel));
  /**
   * Maps the app's hard links to the states in which the agent has left the files. Read before looking which programs
   * have written: what one writes right after that look would otherwise count as the agent's.
   */
  const states = new Map<string, FileState>();
  for (const path of unlinked.values()) states.set(path, await stateNow(path));
  const stillWritten = await writersOfDeleted(it.held.size ? places : [], { before });
  const stillOpen = await writersOfDeleted(unlinked.size ? places : []);
  const openToAnybody = await writtenByAnybody([...unlinked.values()]);
  const writtenNow = unlinked.size ? await ownersWriters(places, before) : new Map<string, string[]>();
  /** The places of new files, of which some may only have been moved, by `fileId`. */
  const newPlaces = new Map<string, string>();
  for (const { rel, was, now } of unlinked.size ? changes : []) {
    const found = !was && now ? lookAt(join(it.folder, rel)) : undefined;
    if (found) newPlaces.set(fileId(found), join(it.folder, rel));
  }
  for (const change of changes) {
    const place = join(it.folder, change.rel);
    const path = unlinked.get(change.rel);
    const earlier = (await keptVersion(it, point, change)) || path;
    const held = path ? await lstat(path).catch(() => undefined) : undefined;
    const left = states.get(path ?? '') ?? null;
    /** Whether something was saved after the agent's command had ended. */
    const isLater = (mtimeMs = 0) => mtimeMs > (ran?.until ?? Infinity) + CLOCK_STEP_MS;
    const mayHaveWritten =
      stillWritten.has(place) || (!stillOpen.has(place) && (await isDatabase(path ?? '')));
    const isOwners = path && (isLater(held?.mtimeMs) || mayHaveWritten);
    const movedTo = held && newPlaces.get(fileId(held));
    // If a program of the owner is writing to the moved file, all changes in it count as that program's. Not in a
    // database, in which the agent may have changed something too.
    const isBusy = movedTo && writtenNow.has(movedTo) && !(await isDatabase(movedTo));
    const isWhole = movedTo && (isBusy || isLater(left?.mtimeMs) || isSameState(left, change.was));
    const hasChanged = path && !movedTo && change.was && !isSameState(left, change.was);
    // if programs were writing too, only what is missing tells
    const wasChanged =
      hasChanged &&
      (!isOwners || (earlier !== path && (await hasShrunk({ present: path, saved: earlier! }))));
    const written = change.was && isSameState(it.written.get(change.rel) ?? null, change.was);
    files.push({
      ...change,
      ...(earlier && { earlier }),
      ...(path && {
        held: {
          path,
          state: isOwners ? change.was : left,
          ...(movedTo && { movedTo }),
          ...(isWhole && { isWhole: true as const }),
          ...(wasChanged && { wasChanged: true as const }),
          ...(!stillOpen.has(place) && !openToAnybody.has(path) && { wasClosed: true as const }),
        },
      }),
      ...(written && ({ wasWritten: true } as const)),
    });
  }
  await noteChanged([
    ...pointsOf(step),
    ...files.flatMap(({ earlier }) => (earlier ? holderOf(earlier) : [])),
  ]);
  // leaves out the time for the restore point and the list of files, which may take longer than the command
  const from = ran?.from ?? beganAt;
  const inForegroundUntil = goesOn ? from + MOMENT_MS : Infinity;
  const lasted = Math.min(Date.now(), ran?.until ?? Infinity, inForegroundUntil) - from;
  /** Whether a step of another conversation works here too. One that works elsewhere hardly changes anything. */
  const isOthers = (other: Step) =>
    other.conversation_id !== conversation_id && (worksElsewhere || !other.worksElsewhere);
  const isAnybodys =
    it.missedEnd ||
    isInBackground ||
    step.bringsOthersWork ||
    overlapping(it.folder).some(({ running }) => [...running].some(isOthers)) ||
    (await wasSynchronized(it.folder, from));
  const areOthersIn =
    isAnybodys ||
    sawOthers ||
    haveAnyEnded(it.folder, places, await seen) ||
    (lasted > MOMENT_MS &&
      (await othersAreIn(it.folder, places, {
        since: beganAt,
        before,
        wasMoved: async () => (await movedHere(it, changes, step)).size > 0,
      })));
  const saved = areOthersIn || !places.length ? 0 : await savedBeside(it.folder, places, before);
  /** The changes that the owner's programs may have made. Undefined if none has worked here, or if nothing tells. */
  const theirs =
    !isAnybodys && (areOthersIn || saved) ? await changedMeanwhile(it, changes, step) : undefined;
  const beside = areOthersIn && !theirs;
  const present = files.flatMap(({ rel, was, now }) =>
    now ? { path: join(it.folder, rel), isNew: !was } : [],
  );
  const others = beside ? new Set<string>() : await writtenByOthers(present, before);
  // files that other programs have open, such as a shop's database: an order may come in during a short command
  const held = beside
    ? []
    : [...(await ownersWriters(places, before)).keys(), ...savedByEditors(places, await seen, before)];
  for (const path of held) others.add(path).add(editedBeside(path));
  if (areOthersIn) for (const path of theirs?.files ?? []) others.add(path);
  const byCommand = files.filter(({ rel }) => {
    const place = join(it.folder, rel);
    return !served.shared.has(place) && !theirs?.files.has(place);
  });
  const isMore = !beside && ran?.wrote && (await neededMore(it.folder, byCommand, ran.from, ran.wrote));
  for (const { rel, now } of files) {
    const place = join(it.folder, rel);
    const isSaved = saved > 0 && now && now.size <= saved && (!theirs || theirs.files.has(place));
    if (now && (isMore || isSaved)) others.add(place);
  }
  if (!beside) for (const path of [...moved, ...served.shared]) others.add(path);
  // nothing tells when a file was deleted, only when its absence was noticed
  const isMissedLate = it.seenAt > inForegroundUntil + TIMER_LATE_MS;
  for (const { rel, now } of files)
    if (now ? (it.touchedAt.get(rel) ?? 0) > inForegroundUntil : isMissedLate)
      others.add(join(it.folder, rel));
  const renamed = new Set(
    isAnybodys || worksElsewhere
      ? []
      : renamesAmong(changes).flatMap(([from, to]) =>
          moved.has(join(it.folder, to)) || (it.touchedAt.get(to) ?? 0) > inForegroundUntil ? [] : [from, to],
        ),
  );
  function isDoubtful({ rel, now, wasSaved }: FileChange) {
    if (renamed.has(rel)) return false;
    const place = join(it.folder, rel);
    // a program that still has a deleted file open, such as a shop its database, hasn't deleted it
    const isStillUsed = !isAnybodys && !now && stillOpen.has(place);
    if (wasSaved || isStillUsed) return false;
    return beside ? !served.own.has(place) : others.has(place);
  }
  // what a moved file's old and new place do belongs together
  const theirIds = new Set(files.filter(isDoubtful).map(idOf));
  const doubtful = files.filter((file) => theirIds.has(idOf(file)));
  for (const file of doubtful) if (file.now) it.doubtful.add(file.rel);
  const began = isInBackground ? undefined : beganAt;
  const who = { began, folder: it.folder, owner_id, conversation_id, run_id, point: pointsOf(step)[0] };
  const own = files.filter((file) => !theirIds.has(idOf(file)));
  const [ofOwn, ofDoubtful] = beside
    ? [{}, more]
    : areOthersIn && theirs
      ? divided(more, (rel) => theirs.mayHaveChanged(join(it.folder, rel)))
      : [more, {}];
  if (doubtful.length || Object.keys(ofDoubtful).length || beside)
    await noteChanges({ ...who, beside: true, ...ofDoubtful, files: doubtful });
  if (own.length || !beside) await noteChanges({ ...who, ...ofOwn, files: own });
}

/**
 * If the step's command works elsewhere, which of the changes in the folder are hardly its work, since the owner has the
 * folder for themselves meanwhile. `saved`: files as somebody else has left them. A database that the owner's
 * programs have changed may have changes of the command too, and so may a file that it has overwritten since.
 */
export async function ownersMeanwhile(
  { worksElsewhere, worksInCopy, isInBackground, saving, opened = [] }: Step,
  { folder, missedEnd }: Watched,
  changes: FileChange[],
  { saved, served }: { saved: string[]; served: Served },
): Promise<Set<FileChange>> {
  if (!worksElsewhere || missedEnd) return new Set();
  const places = changes.map(({ rel }) => join(folder, rel));
  // a server may run for days, so only what it has open counts as its work
  const its = new Set([...opened, ...served.own, ...served.shared]);
  const theirs = new Set([
    ...saved.map((rel) => join(folder, rel)),
    ...((await saving?.among(places)) ?? []),
  ]);
  // a script in the copy may change the folder's files by their full paths, but hardly gives them other names
  const renamed = new Set(worksInCopy ? renamesAmong(changes).flat() : []);
  const owners = new Set<FileChange>();
  for (const change of changes) {
    const place = join(folder, change.rel);
    const isOwners = isInBackground
      ? !its.has(place)
      : renamed.has(change.rel) ||
        (theirs.has(place) && !change.wasSaved && !(await isDatabase(besideJournal(place) || place)));
    if (isOwners) owners.add(change);
  }
  return owners;
}

type More = Pick<StepChanges, 'repositories' | 'links' | 'joined' | 'marks' | 'retouched' | 'unseen'>;

/**
 * Divides changes into those that are certainly an agent's, and those that `mayBeTheirs`: made by the owner's programs,
 * judged by their paths.
 */
function divided(
  { unseen, repositories = [], links = [], joined = [], marks = [], retouched = [] }: More,
  mayBeTheirs: (rel: string) => boolean,
): [More, More] {
  const isTheirs = new Map<string, boolean>();
  function partOf(areTheirs: boolean): More {
    const isOne = (rel: string) => {
      // a repository's `HEAD` stands for all that is checked out or committed
      const place = basename(rel) === 'HEAD' ? dirname(rel) : rel;
      if (!isTheirs.has(place)) isTheirs.set(place, mayBeTheirs(place));
      return isTheirs.get(place) === areTheirs;
    };
    const lists = {
      repositories: repositories.filter(isOne),
      links: links.filter(([rel]) => isOne(rel)),
      joined: joined.filter(isOne),
      marks: marks.filter(([rel]) => isOne(rel)),
      retouched: retouched.filter(([rel]) => isOne(rel)),
    };
    return Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length));
  }
  return [{ ...partOf(false), ...(unseen && { unseen }) }, partOf(true)];
}

/**
 * What the owner's programs have written up to now while a command ran beside them. Undefined if that isn't known:
 * no program was followed, or one has ended unfollowed that used the folder or watched one of the `places` for changes.
 */
export async function writingUntilNow(folder: string, places: string[], { writing, seen }: Step) {
  const watch = await writing;
  if (!watch) return undefined;
  await watch.follow(await seePrograms(folder, new Map(), true), places);
  const missed = new Map([...(await seen)].filter(([pid]) => !watch.isFollowed(pid)));
  return haveAnyEnded(folder, places, missed) ? undefined : watch;
}

/**
 * The changed files that the owner's programs may have written or moved while a command ran beside them, and a test
 * whether they may have changed a link, folder or repository. Undefined if nothing tells.
 */
async function changedMeanwhile(it: Watched, changes: FileChange[], step: Step) {
  const { folder } = it;
  const places = changes.map(({ rel }) => join(folder, rel));
  const watch = await writingUntilNow(folder, places, step);
  if (!watch) return undefined;
  // a program that moves a file here writes nothing, so that anybody may have done it
  const files = await movedHere(it, changes, step);
  for (const { rel, was } of changes) {
    const place = join(folder, rel);
    const isTheirs = (ending: string) => watch.mayHaveWritten(place + ending, was?.mtimeMs);
    if (['', NEW_ROWS].some(isTheirs)) files.add(place);
  }
  // what is gone, such as the `.git` file of a second working tree, is judged like the files that went with it
  const mayHaveChanged = (path: string) =>
    lookAt(path) ? watch.mayHaveChanged(path) : watch.mayHaveWritten(path);
  return { files, mayHaveChanged };
}

/** Identifies the changed file, which has the same id at its old and its new place if it was moved. */
const idOf = ({ rel, was, now }: FileChange) => (now ?? was)?.id ?? rel;

interface Served {
  /** Files that only the servers write: their logs. */
  own: Set<string>;
  /** Other files, such as databases, into which a server may have written an order or other work of the owner. */
  shared: Set<string>;
}

/** The files that servers and other programs of agents in the background may have written. */
export async function writtenByServers(
  { folder, running, missedEnd }: Watched,
  changes: FileChange[],
  commands: { step: Step }[],
): Promise<Served> {
  const served = { own: new Set<string>(), shared: new Set<string>() };
  const inBackground = [...running].filter(({ isInBackground }) => isInBackground);
  if (missedEnd || !inBackground.length || !changes.length) return served;
  // while a command runs, only programs that were started before it count
  const [latest] = commands.map(({ step }) => step).sort((a, b) => b.beganAt - a.beganAt);
  const seen = latest ? [] : inBackground.flatMap(({ logs = [] }) => logs);
  const open = await agentsOpenFiles(folder, latest?.before);
  const places = changes.map(({ rel }) => join(folder, rel));
  const logs = new Set([...seen, ...open.logs]);
  const writers = await ownersWriters(places.filter((place) => logs.has(place)));
  // a server that has written anything counts too, since many servers open their database only for a moment
  const mayHaveServed = latest !== undefined && (await serversHaveWritten(folder, latest.before));
  for (const place of places) {
    if (logs.has(place) && !writers.has(place)) served.own.add(place);
    else if (open.files.has(place) || (mayHaveServed && (await isDatabase(place)))) served.shared.add(place);
  }
  return served;
}

/**
 * The old and new paths of files of which nothing but the name or folder has changed. While an agent's command works in the
 * folder, these count as renamed by it: whoever it was, a restore gives the old name back and loses nothing.
 */
function renamesAmong(changes: FileChange[]): [from: string, to: string][] {
  const gone = new Map(changes.flatMap((change) => (change.now ? [] : [[change.was?.id, change]])));
  return changes.flatMap(({ rel, was, now }) => {
    const from = was ? undefined : gone.get(now?.id);
    return from && isSameState(from.was, now) ? [[from.rel, rel]] : [];
  });
}

/**
 * The files that somebody has moved here from another folder while a command ran. If the command `worksElsewhere`, also
 * those that were moved within this folder: the owner has it for themselves meanwhile.
 */
async function movedHere(
  { folder, fileIds }: Watched,
  changes: FileChange[],
  { beganAt, worksElsewhere }: Step,
) {
  const moved = new Set<string>();
  for (const { rel, was, now } of changes) {
    if (!now || (!worksElsewhere && fileIds.has(now.id ?? ''))) continue;
    const found = await lstat(join(folder, rel)).catch(() => undefined);
    if (found && found.birthtimeMs < beganAt && (!was || found.mtimeMs < beganAt))
      moved.add(join(folder, rel));
  }
  return moved;
}

/**
 * Whether more was written into these files than the command wrote in all (`wrote`): some changes are then somebody
 * else's, such as mail that arrived or a document saved in an editor. Always false on a disk on which copies share
 * blocks, since the system doesn't count such a copy as written.
 */
export async function neededMore(
  folder: string,
  changes: FileChange[],
  beganAt: number,
  wrote: Written,
): Promise<boolean> {
  if (sharesBlocks(folder)) return false;
  const needed = { bytes: 0, toDisk: 0 };
  const counted = new Set<string>();
  for (const { rel, was, now } of changes) {
    const found = now ? await lstat(join(folder, rel)).catch(() => undefined) : undefined;
    // hard links are several names of one file, and what is written to it appears under each
    if (!found || counted.has(`${found.dev} ${found.ino}`)) continue;
    counted.add(`${found.dev} ${found.ino}`);
    const isNew = found.birthtimeMs >= beganAt;
    const size = Math.min(found.size, found.blocks * BLOCK);
    // a file that was only moved over another one keeps its time, and nothing was written into it
    const hasGrown = was && found.mtimeMs > beganAt - CLOCK_STEP_MS;
    const bytes = isNew ? size : hasGrown ? Math.max(0, found.size - was.size) : 0;
    needed.bytes += bytes;
    needed.toDisk += (isNew ? Math.ceil(bytes / PAGE) : Math.floor(bytes / PAGE)) * PAGE;
  }
  // `wrote.bytes` lacks what linkers and the like write through mapped memory; `wrote.toDisk` has it, in whole pages
  return needed.bytes > wrote.bytes && (needed.bytes < LARGE || needed.toDisk > wrote.toDisk);
}

/** The file to which an editor's swap file belongs, such as Vim's. The editor itself doesn't keep the file open. */
function editedBeside(path: string): string {
  const name = SWAP_FILE.exec(basename(path))?.[1];
  return name ? join(dirname(path), name) : path;
}

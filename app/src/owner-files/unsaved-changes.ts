/**
 * Notices which of the owner's files a command changed or deleted that weren't saved before it: a script may find any
 * folder, whatever its command line says, and some files are too large. Such changes can't be undone, so the agent and
 * the owner are told about them. Looks into the home folder and where its links lead, such as a website's folder, and
 * into the other folders that restore points are taken of, such as one on an external disk. Works on Linux only, whose
 * own `find` lists a home folder in a fraction of a second.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, parse } from 'node:path';
import { promisify } from 'node:util';
import { isTextName, mkdir, nameOf, rm, stat } from '../foundation/exact-names.ts';
import { isFolder, unlessMissing } from '../foundation/file-errors.ts';
import { leftovers } from '../foundation/leftovers.ts';
import { UNWRITTEN_MS } from '../foundation/file-facts.ts';
import { countsWrittenBytes, isOnNetwork } from '../foundation/mounts.ts';
import { writtenByOthers } from '../foundation/other-accounts.ts';
import { ownersWriters, savedBeside, writtenSoFar } from '../foundation/programs-using-files.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { countWritten, startedPrograms, type Written } from '../foundation/written-by-ended.ts';
import { foldersChangedIn } from '../permissions/changed-folders.ts';
import { appDataFolder } from '../permissions/protected-places.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { newestRows } from './activity-log.ts';
import { watchPackages } from './account-packages.ts';
import { backupFromCopy } from './backups.ts';
import { foldersToSave, isOwnersWork, mayWrite } from './before-step.ts';
import { copyHomeFiles } from './home-files.ts';
import { savedRepositories } from './lost-refs.ts';
import { unsavedVersions } from './agents-changes.ts';
import { REUSED_MS } from './restore-points.ts';
import { followSaving } from './saved-elsewhere.ts';
import { watchSchedule } from './scheduled-commands.ts';
import { OBJECT } from './point-store.ts';
import { isSameState, noteChanges, stateNow, type FileChange, type FileState } from './step-changes.ts';
import { isWatched, lackedByPoints } from './step-watch.ts';
import { MOMENT_MS } from './watched-folder.ts';
import { neededMore } from './whose-changes.ts';

/** For how many seconds listing the files may delay a command's start, and listing them again may delay its result. */
const LONGEST = { before: 1, after: 5 };
/** After a list took too long, no files are listed for this time. The next list is quicker: the system caches names. */
const PAUSE_MS = 60_000;
const MOST_BYTES = 64 * 1024 ** 2;
const MOST_FILES = 5000;
/** How many places outside the home folder are listed. */
const MOST_OUTSIDE = 10;

/**
 * Writes a sorted list of the visible files in "$2", each with its size, time and number on the disk, to the file "$1",
 * and the links that may lead out of "$2" to "$1.links". After the command, also lists the recycle bin, so that what was
 * thrown away isn't taken for deleted.
 */
const LIST = `
to=$1
timeout "$3" find "$2" -xdev \\( -name '.?*' -o -name node_modules -o -name snap \\) -prune \\
  -o -type l \\( -lname '/*' -o -lname '*..*' \\) -fprintf "$to.links" '%p\\0' \\
  -o -type f -printf '%p//%s %T@ %i\\0' > "$to" 2> /dev/null
[ $? -lt 2 ] || exit 1
[ "$4" = after ] && timeout 1 find "$2/.local/share/Trash/files" -type f -printf '%p//%s %T@ %i\\0' >> "$to" 2> /dev/null
sort -z -o "$to" "$to"`;

/** Prints where the links in the file "$1" lead. */
const FOLLOW = `timeout 1 xargs -0 -r realpath -zqe -- < "$1" | sort -zu`;

const run = promisify(execFile);
const options = {
  env: { PATH: '/usr/bin:/bin', LC_ALL: 'C' },
  encoding: 'latin1',
  maxBuffer: MOST_BYTES,
} as const;

/** Maps places that aren't listed for a while to the time when that ends. */
const pausedUntil = new Map<string, number>();
const isPaused = (place: string) => performance.now() < (pausedUntil.get(place) ?? 0);

/** Folders with lists of the owner's files, which a killed app leaves behind. */
export const fileLists = leftovers<string>('file-list', removeLists);

/**
 * Looks at the owner's files, scheduled commands and packages before an action that runs a program. The returned function
 * finds the unsaved changes afterwards, and names them. Undefined for other actions, and for a command that only reads.
 */
export async function watchUnsaved(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  if (!mayWrite(request)) return undefined;
  const all = await Promise.all([
    watchFiles(changedFolder, origin, request),
    watchSchedule(),
    watchPackages(),
  ]);
  const watched = all.filter((find) => find !== undefined);
  return watched.length ? async () => (await Promise.all(watched.map((find) => find()))).flat() : undefined;
}

/**
 * The returned function also records the changes for "Changes". Undefined if the files can't be listed quickly, and on
 * other systems than Linux.
 */
async function watchFiles(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  const home = realPath(homedir());
  const isListed = process.platform === 'linux' && home !== dirname(home) && !isOnNetwork(home);
  if (!isListed || isPaused(home)) return undefined;
  const lists = join(tmpdir(), `zevovozo-${randomUUID()}`);
  const note = fileLists.note(lists);
  await mkdir(lists, { mode: 0o700 });
  const drop = () => removeLists(lists).finally(note.drop);

  /** Lists the files in a place; "at" is its number. False if that takes too long. */
  async function list(place: string, at: number, when: keyof typeof LONGEST): Promise<boolean> {
    if (isPaused(place)) return false;
    const words = [join(lists, `${when}-${at}`), place, String(LONGEST[when]), when];
    const isDone = await run('/bin/sh', ['-c', LIST, 'sh', ...words], options).catch(() => undefined);
    if (!isDone) pausedUntil.set(place, performance.now() + PAUSE_MS);
    return Boolean(isDone);
  }

  /** The files of a place that were changed or deleted since the first list, each with its earlier state. */
  async function changedIn(place: string, at: number): Promise<[string, FileState][]> {
    if (!(await list(place, at, 'after'))) return [];
    const both = [`before-${at}`, `after-${at}`];
    return changesIn((await run('comm', ['-z', '-3', ...both], { ...options, cwd: lists })).stdout);
  }

  if (!(await list(home, 0, 'before'))) return void (await drop());
  const worksIn = foldersChangedIn({ cwd: changedFolder, ...request }).map(realPath);
  const copies = await copyHomeFiles(home, worksIn, lists);
  const { folder, large, original, others } = await foldersToSave(changedFolder, origin, request);
  const linked = await placesBehind(join(lists, 'before-0.links')).catch((failure: Error) => {
    console.error(`where the links in the home folder lead was not found: ${failure.message}`);
    return [];
  });
  const outside = await placesOutside(home, [
    folder || large,
    original,
    ...others.map(({ path }) => path),
    ...linked,
  ]);
  const places = [home, ...outside];
  const areListed = await Promise.all(places.map((place, at) => at === 0 || list(place, at, 'before')));
  const written = writtenSoFar(); // not awaited, since the command needn't wait for it
  const beganAt = Date.now();
  const writtenByCommand = countWritten();
  const savings = places.map((place) => followSaving(place));
  async function findChanges(): Promise<string[]> {
    const isBrief = Date.now() - beganAt < MOMENT_MS;
    for (const saving of savings) saving.end();
    const wrote = startedPrograms.size ? undefined : writtenByCommand();
    const all = places.map((place, at) => (areListed[at] ? changedIn(place, at) : []));
    const found = (await Promise.all(all)).flat();
    const appData = appDataFolder();
    const isLacked = await lackedByPoints(beganAt);
    const isUnsavedVersion = await unsavedVersions(beganAt - REUSED_MS);
    const saved = [appData, ...savedRepositories(origin)].filter(Boolean);
    const isUnsaved = ([place, was]: [string, FileState]) =>
      (!isWatched(place) || isLacked(place) || isUnsavedVersion(was)) &&
      !saved.some((folder) => pathBelow(folder, place));
    const files = new Map<string, Pick<FileChange, 'was' | 'now' | 'earlier'>>();
    // `find` doesn't list hidden files
    const hidden = [...copies].filter(([place]) => pathBelow(home, place).startsWith('.'));
    const copied = hidden.map(([place, { was }]): [string, FileState] => [place, was]);
    const unsaved = [...found.filter(isUnsaved).slice(0, MOST_FILES), ...copied.filter(isUnsaved)];
    for (const [place, was] of unsaved) {
      // looks at the file itself, since a full disk may have cut short the list made after the command
      const now = await stateNow(place);
      // git only renews the date of its objects, perhaps for another repository that shares them
      const isObject = now && was?.size === now.size && OBJECT.test(place);
      if (isObject || isSameState(was, now)) continue;
      if (!wrote || !(await isByOthers(place, { was, now }, beganAt, wrote))) files.set(place, { was, now });
    }
    if (!files.size) return [];
    const isWrite = ({ at, resolved_path = '' }: ActivityRow) =>
      Date.parse(at) >= beganAt && files.has(resolved_path);
    for (const { resolved_path = '' } of await newestRows(MOST_FILES, isWrite)) files.delete(resolved_path);
    for (const place of (await ownersWriters(files.keys())).keys()) files.delete(place);
    for (const saving of savings)
      for (const place of await saving.among([...files.keys()])) files.delete(place);
    const isAtHome = (place: string) => Boolean(pathBelow(home, place));
    // leaves out what other accounts have written outside the home folder: a web server writes in its website's folder
    // all the time
    const elsewhere = [...files.keys()].flatMap((path) => (isAtHome(path) ? [] : { path, isNew: false }));
    for (const place of await writtenByOthers(elsewhere, await written)) files.delete(place);
    for (const [place, change] of files) {
      const { copy } = copies.get(place) ?? {};
      const earlier = copy && !isWatched(place) && (await backupFromCopy(copy, place).catch(() => ''));
      if (earlier) change.earlier = earlier;
    }
    const most = isBrief ? await savedBeside(home, [...files.keys()], await written) : Infinity;
    const { owner_id = '' } = loadConfig();
    const { conversation_id } = origin;
    for (const folder of [home, parse(home).root]) {
      const own = [...files].filter(([place]) => !isWatched(place) && isAtHome(place) === (folder === home));
      const changes = own.map(([place, states]) => ({ rel: pathBelow(folder, place), ...states }));
      // The command worked in another folder, so these may be the owner's changes, however short it was. Only files that
      // were copied hardly change in such a moment, unless a program of the owner has saved as much
      const isSure = ({ earlier, now }: FileChange) => earlier && (now?.size ?? Infinity) > most;
      const [sure, others] = [changes.filter(isSure), changes.filter((change) => !isSure(change))];
      if (sure.length) await noteChanges({ folder, owner_id, conversation_id, files: sure });
      if (others.length)
        await noteChanges({ folder, owner_id, conversation_id, beside: true, files: others });
    }
    return [...files].flatMap(([place, { earlier }]) => (earlier ? [] : place));
  }
  return () => findChanges().finally(drop);
}

/** Whether the commands that have ended since can't have written what is in this file: they wrote nothing, or too little. */
async function isByOthers(
  place: string,
  { was, now }: Pick<FileChange, 'was' | 'now'>,
  since: number,
  wrote: Written,
) {
  if (!was || !now || !countsWrittenBytes(place)) return false;
  const wroteNothing = wrote.toDisk === 0 && since - was.mtimeMs > UNWRITTEN_MS;
  return wroteNothing || neededMore(dirname(place), [{ rel: basename(place), was, now }], since, wrote);
}

/** Where the links in the file `links` lead. */
async function placesBehind(links: string): Promise<string[]> {
  if (!(await unlessMissing(stat(links)))?.size) return [];
  return namesIn((await run('/bin/sh', ['-c', FOLLOW, 'sh', links], options)).stdout);
}

/** Those of these places that lie outside the home folder and may hold the owner's work. */
async function placesOutside(home: string, places: string[]): Promise<string[]> {
  const found: string[] = [];
  for (const place of new Set(places)) {
    if (found.length === MOST_OUTSIDE) break;
    if (!place || !isTextName(place) || isOnHomesWay(place, home) || isOnNetwork(place)) continue;
    if (found.some((outer) => pathBelow(outer, place))) continue;
    if (await isOwnersWork(isFolder(place) ? place : dirname(place))) found.push(place);
  }
  return found;
}

/** Whether a place is the home folder, or lies in it or around it. */
const isOnHomesWay = (place: string, home: string) =>
  place === home || Boolean(pathBelow(home, place) || pathBelow(place, home));

function removeLists(folder: string) {
  return rm(folder, { recursive: true, force: true });
}

/**
 * The changed and deleted files in what `comm` printed, each with its earlier state. Leaves out those that were only moved:
 * they are among the lines of the second list, which begin with a tab.
 */
function changesIn(printed: string): [string, FileState][] {
  const lines = namesIn(printed);
  const factsOf = (line: string) => line.slice(line.lastIndexOf('//') + 2);
  const moved = new Set(lines.flatMap((line) => (line.startsWith('\t') ? factsOf(line) : [])));
  return lines.flatMap((line) => {
    const [, path, size, time] = /^(\/[^]+)\/\/(\d+) ([\d.]+) \d+$/.exec(line) ?? [];
    return path && !moved.has(factsOf(line))
      ? [[path, { size: Number(size), mtimeMs: Number(time) * 1000 }]]
      : [];
  });
}

/** The paths or lines in what a program printed with a zero byte after each. */
const namesIn = (printed: string) =>
  printed.split('\0').flatMap((name) => (name ? nameOf(Buffer.from(name, 'latin1')) : []));

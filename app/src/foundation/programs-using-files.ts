// Finds programs that use the owner's files or folders, on Linux only. Other accounts' programs can hardly be examined.
// A mounted disk image counts as a program of the owner: its process id is the name of its disk (`mounted-images.ts`).
import { readdirSync, readFileSync, readlinkSync, statSync, type Stats } from 'node:fs';
import { dirname, resolve, sep } from 'node:path';
import { lstatIfThere, lstatSync, nameOf as textOf } from './exact-names.ts';
import { inItsTurn } from './in-turns.ts';
import { bytesWrittenTo, disksOfImages, imageOf, isOfImage, isReadOnly, shownAt } from './mounted-images.ts';
import { countsWrittenBytes, diskAt, isOnNetwork, namesFor } from './mounts.ts';
import { openForWriting } from './open-elsewhere.ts';
import { GROUP_MARK, LAUNCH } from './process-identity.ts';
import { isInside } from './real-path.ts';
import { showsWindow } from './shown-windows.ts';

/** If there are more files than this, the system isn't asked about each of them whether it is open. */
const MOST_ASKED = 1000;
/** Linux notes the time of typing in a terminal only in steps of 8 seconds. */
const TERMINAL_STEP_MS = 8000;
/** Programs that have run for less than this are hardly editors: an IDE starts many short ones to examine a folder. */
const MOMENT_SECONDS = 3;
/** Linux gives the start of a process in hundredths of a second. */
const TICKS = 100;
/** Bits in the flags of an open file. */
const WRITABLE = 0o3;
const APPENDING = 0o2000;
/** The system's mark on the path of a file that is open but deleted. */
const DELETED = / \(deleted\)$/;
/**
 * The endings of a lock or index that a program keeps open beside a file, as GnuCash and Thunderbird do. The program
 * has read the file itself only once. Later it overwrites the file, or expects each e-mail at its old place in it.
 */
const LOCKS = ['.LCK', '.lck', '.msf'];
/** The beginning of a local file's address. */
const FILE = 'file://';
/** Programs whose windows and icons have another name than their processes. Linux cuts the latter at 15 characters. */
const KNOWN_AS = new Map([
  ['soffice.bin', 'LibreOffice'],
  ['oosplash', 'LibreOffice'],
  ['DesktopEditors', 'ONLYOFFICE'],
  ['wps', 'WPS Office'],
  ['et', 'WPS Office'],
  ['wpp', 'WPS Office'],
  ['gnome-text-edit', 'Text Editor'],
  ['code', 'Visual Studio Code'],
]);
const INSTALLED = /^\/usr\/(?:local\/)?bin\/([^/]+)$/;
const TERMINAL = /^\/dev\/(pts\/|tty)\d/;
/** The device that a program has open if it provides a disk, such as an encrypted folder. */
const PROVIDES_DISK = '/dev/fuse';
/** Finds the files that a program has mapped into its memory to change them, in the system's list of memory areas. */
const MAPPED = /^\S+ .w.s \S+ \S+ \d+ +(\/.*)$/gm;

interface OpenFile {
  path: string;
  /** The system's details on the open file, such as its flags. */
  facts(): string;
  /**
   * The result of `fileId` for this file. Missing if the file is only mapped into memory, or is a mounted disk image.
   */
  id?(): string;
  /** Whether the program's standard output or its error messages go to this file. */
  isOutput?: boolean;
}

/** A program that has a file open. */
export interface Holder {
  pid: string;
  program: string;
  writes: boolean;
  /** Whether the program can only add to the end of the file. */
  appends: boolean;
  /** Whether the file has been deleted or replaced since it was opened. */
  hasOld: boolean;
}

/**
 * Maps the `fileId` of deleted files to the places where they were. The system only tells by which name they were
 * deleted, and somebody may have renamed them before, as when a log is packed.
 */
export type FormerPlaces = ReadonlyMap<string, string[]>;

/** The programs that have these files open, by path. Empty on other systems than Linux. */
export async function holdersOf(
  files: Iterable<string>,
  formerPlaces: FormerPlaces = new Map(),
): Promise<Map<string, Holder[]>> {
  const wanted = new Set(files);
  const holders = await holdersAmong(wanted, openFilesOf, formerPlaces);
  const isOwn = async (file: string) =>
    (await lstatIfThere(file).catch(() => undefined))?.uid === process.getuid?.();
  const others: string[] = [];
  for (const file of wanted) if (!holders.has(file) && (await isOwn(file))) others.push(file);
  // searches all programs' lists of memory areas, which takes a second, only for files that a program may be writing
  const mapped = await openForWriting(others);
  return new Map([...holders, ...(await holdersAmong(mapped, mappedFilesOf))]);
}

/** The `files` that programs of this account change through their memory. */
export async function mappedAmong(files: string[]): Promise<string[]> {
  // asking the system about each of thousands of files takes longer than the search itself
  const wanted = files.length > MOST_ASKED ? new Set(files) : await openForWriting(files);
  return [...(await holdersAmong(wanted, mappedFilesOf)).keys()];
}

/** Those of the `files` that programs have open. Programs of other accounts count only if they may be writing them. */
export async function openAmong(files: string[]): Promise<Set<string>> {
  const open = await openForWriting(files);
  for (const [file, holders] of await holdersAmong(new Set(files), openFilesOf))
    // a program may only have an earlier file of that name open, which an agent has deleted
    if (holders.some(({ hasOld }) => !hasOld)) open.add(file);
  return open;
}

export const isOpenAnywhere = async (file: string) => (await openAmong([file])).size > 0;

async function holdersAmong(
  wanted: Set<string>,
  filesOf: (pid: string) => OpenFile[],
  formerPlaces: FormerPlaces = new Map(),
) {
  const holders = new Map<string, Holder[]>();
  for await (const pid of wanted.size ? runningPrograms() : []) {
    if (Number(pid) === process.pid) continue;
    for (const { path: open, facts, id } of filesOf(pid)) {
      const former = formerPlaces.size && DELETED.test(open) ? formerPlaces.get(id?.() ?? '') : undefined;
      for (const itself of former ?? [wanted.has(open) ? open : open.replace(DELETED, '')]) {
        const path = wanted.has(itself) ? itself : lockedBy(itself);
        if (!wanted.has(path)) continue;
        const flags = flagsOf(facts());
        const holder = {
          pid,
          program: nameOf(pid),
          writes: (flags & WRITABLE) > 0,
          appends: (flags & APPENDING) > 0,
        };
        holders.set(path, [
          ...(holders.get(path) ?? []),
          { ...holder, hasOld: path === itself && path !== open },
        ]);
      }
    }
  }
  return holders;
}

const lockedBy = (lock: string) => (LOCKS.some((ending) => lock.endsWith(ending)) ? lock.slice(0, -4) : '');

/**
 * Whether a lock or index beside the file shows that a program uses the file, perhaps without keeping it open. With
 * `before`, only if it has done so since before that time, in milliseconds since 1970.
 */
export const hasLock = (file: string, before = Infinity) =>
  LOCKS.some((ending) => quietly(() => lstatSync(file + ending)!.mtimeMs < before, false));

/**
 * The files below the folder that programs have open for writing and that may be somebody's work. Those of agents'
 * programs count too, except logs: an agent may have started a program for the owner, such as a shop's server.
 */
export async function openWork(folder: string): Promise<string[]> {
  const work = new Set<string>();
  for await (const { pid, files } of openFilesBelow(folder)) {
    const isOwners = isOfOwner(pid);
    for (const { path, isLog } of isOwners || wasStartedByApp(pid) ? files : [])
      if (isOwners || !isLog) work.add(path);
  }
  return [...work];
}

/**
 * Maps files below the folder to the programs in which somebody may be working on them: the programs have them open for
 * writing, or were started with them and may keep their text without having them open. Of agents' programs, only the
 * first count, and no logs.
 */
export async function usersBelow(folder: string): Promise<Map<string, string[]>> {
  const users = new Map<string, string[]>();
  for await (const pid of process.platform === 'linux' ? runningPrograms() : []) {
    if (Number(pid) === process.pid) continue;
    const isAgents = wasStartedByApp(pid);
    const open = writtenBelow(pid, folder).flatMap(({ path, isLog }) => (isAgents && isLog ? [] : path));
    const named = isAgents ? [] : namedBy(pid).filter((path) => path.startsWith(folder + sep));
    for (const path of new Set([...open, ...named]))
      users.set(path, [...new Set([...(users.get(path) ?? []), nameOf(pid)])]);
  }
  return users;
}

/**
 * The files below the folder that agents' programs have open for writing, and which of them are `logs`. With `before`,
 * only files of programs that ran already then, such as servers in the background, and that have written anything since.
 */
export async function agentsOpenFiles(folder: string, before?: WrittenSoFar) {
  const areLogs = new Map<string, boolean>();
  for await (const { pid, files } of openFilesBelow(folder)) {
    const isWanted = !before || (before.has(pid) && before.get(pid) !== writtenBy(pid));
    for (const { path, isLog } of isWanted && wasStartedByApp(pid) ? files : [])
      areLogs.set(path, isLog && areLogs.get(path) !== false);
  }
  return {
    files: new Set(areLogs.keys()),
    logs: [...areLogs].flatMap(([path, isLog]) => (isLog ? path : [])),
  };
}

/** The programs that have files below the folder open for writing, with these files. */
async function* openFilesBelow(folder: string) {
  for await (const pid of runningPrograms()) {
    const files = writtenBelow(pid, folder);
    if (files.length) yield { pid, files };
  }
}

/**
 * The files below the folder that a program has open for writing. `isLog` tells whether a file only takes the program's
 * output and was emptied for it (`server > log`). What a program opens itself may be somebody's work, such as a shop's
 * orders or a document.
 */
const writtenBelow = (pid: string, folder: string) =>
  openFilesOf(pid)
    .filter((file) => !DELETED.test(file.path) && isWritten(file, folder + sep))
    .map(({ path, isOutput, facts }) => ({
      path,
      isLog: isOutput === true && !(flagsOf(facts()) & APPENDING),
    }));

/** All files that programs of this account have open for writing below the folder, as `fileId` names them. */
export async function filesWrittenBelow(folder: string): Promise<Set<string>> {
  const files = new Set<string>();
  for await (const pid of runningPrograms())
    for (const file of openFilesOf(pid)) if (isWritten(file, folder + sep)) files.add(file.id?.() ?? '');
  return files;
}

/** Whether the file is open for writing, and its path starts with `beginning`. */
const isWritten = ({ path, facts }: OpenFile, beginning: string) =>
  path.startsWith(beginning) && (flagsOf(facts()) & WRITABLE) > 0;

/** A text that tells one file from another, whatever they are called. */
export const fileId = ({ dev, ino }: Pick<Stats, 'dev' | 'ino'>) => `${dev} ${ino}`;

/**
 * The files that the owner's own programs have open for writing, with the programs' names. With `before`, only programs
 * that have written anything since.
 */
export const ownersWriters = (files: Iterable<string>, before?: WrittenSoFar) =>
  writersAmong(files, ({ pid, hasOld }) => !hasOld && before?.get(pid) !== writtenBy(pid) && isOfOwner(pid));

/**
 * The deleted and replaced files to which programs go on writing, with the programs' names. Agents' programs count too:
 * what they write there would be lost like anybody's. With `before`, only programs that have written anything since.
 */
export const writersOfDeleted = (
  files: Iterable<string>,
  { before, formerPlaces }: { before?: WrittenSoFar; formerPlaces?: FormerPlaces } = {},
) => writersAmong(files, ({ pid, hasOld }) => hasOld && before?.get(pid) !== writtenBy(pid), formerPlaces);

/** The files that anybody's programs have open for writing, with the programs' names. Empty except on Linux. */
export const writersOf = (files: Iterable<string>) => writersAmong(files, ({ hasOld }) => !hasOld);

async function writersAmong(
  files: Iterable<string>,
  isWanted: (holder: Holder) => boolean,
  formerPlaces?: FormerPlaces,
) {
  const writers = new Map<string, string[]>();
  for (const [file, holders] of await holdersOf(files, formerPlaces)) {
    const wanted = holders.filter((holder) => holder.writes && isWanted(holder));
    const names = new Set(wanted.map(({ program }) => program));
    if (names.size) writers.set(file, [...names]);
  }
  return writers;
}

/** Throws if a program is writing the file. For several files use `ownersWriters` once, and `refuseWhileOpen`. */
export const refuseIfOpen = async (file: string) => refuseWhileOpen(file, await ownersWriters([file]));

/** Throws if `writers` has programs for the file: they would go on writing into it after it has moved to the bin. */
export function refuseWhileOpen(file: string, writers: Map<string, string[]>) {
  const programs = writers.get(file);
  if (programs) throw new OpenElsewhere(programs, file);
}

/** Thrown if a file can't be changed because programs have it open. */
export class OpenElsewhere extends Error {
  readonly programs: string[];

  constructor(programs: string[], file: string) {
    super(
      `${programs.join(', ')} has ${file} open for writing, so nothing was written. Close the file there, then try again.`,
    );
    this.programs = programs;
  }
}

/** The names of the programs whose working folder this is, or was until it was deleted. */
export async function programsIn(folder: string): Promise<string[]> {
  const programs = new Set<string>();
  for await (const pid of runningPrograms())
    if (placesOf(pid).some((place) => place.replace(DELETED, '') === folder)) programs.add(nameOf(pid));
  return [...programs];
}

/** The names of the programs that agents have started and that work in a folder or below it. */
export async function agentsProgramsIn(folder: string): Promise<string[]> {
  const found = await programsOfAgents();
  return [
    ...new Set(found.filter((pid) => placesOf(pid).some((place) => isInside(place, folder))).map(nameOf)),
  ];
}

/** The names of programs, but no terminals, that write or work in a place whose path starts with `beginning`. */
export async function writersBelow(beginning: string): Promise<string[]> {
  const programs = new Set<string>();
  for await (const pid of runningPrograms()) {
    if (Number(pid) === process.pid) continue;
    const open = openFilesOf(pid);
    const isItsPlace =
      placesOf(pid).some((place) => place + sep === beginning) &&
      !open.some(({ path }) => TERMINAL.test(path));
    if (isItsPlace || open.some((file) => isWritten(file, beginning))) programs.add(nameOf(pid));
  }
  return [...programs];
}

const flagsOf = (facts: string) => parseInt(/flags:\s*(\d+)/.exec(facts)?.[1] ?? '0', 8);
/** The paths of the program's working folder: several if its disk is mounted more than once. */
const placesOf = (pid: string) => pathsAt(pid)('cwd');

/** The program's name for the owner. */
function nameOf(pid: string): string {
  if (isOfImage(pid)) return shownAt(pid);
  // the process of an installed script may have the name of its interpreter, or of a thread, as calibre's has
  const [, script = ''] = readQuietly(`/proc/${pid}/cmdline`).split('\0');
  const name = INSTALLED.exec(script)?.[1] ?? readQuietly(`/proc/${pid}/comm`).trim();
  return KNOWN_AS.get(name) ?? name;
}

/**
 * Whether anybody but this app and its agents may be changing files in the folder. Always true on other systems than
 * Linux and in network folders. A program counts if it uses the folder and has written anything since `before`; or if
 * it watches one of the `changed` files, as editors do, and has saved any file. A file manager saves none, but it may
 * have moved a file there: `wasMoved` decides that. A terminal counts if somebody typed in it `since`.
 */
export async function othersAreIn(
  folder: string,
  changed: string[],
  {
    since,
    before,
    wasMoved = async () => false,
  }: { since: number; before: WrittenSoFar; wasMoved?: () => Promise<boolean> },
): Promise<boolean> {
  if (process.platform !== 'linux' || isOnNetwork(folder)) return true;
  const watched = watchedPlaces(folder, changed);
  const hasWritten = (pid: string) =>
    before.get(pid) !== writtenBy(pid) &&
    !(writtenBy(pid) === NOTHING_WRITTEN && isHelper(pid, folder, before));
  const hasSaved = (pid: string) => bytesOf(before.get(pid)) !== bytesOf(writtenBy(pid));
  const watching: string[] = [];
  for await (const pid of runningPrograms()) {
    const found = isIn(pid, folder, { watched, since, hasWritten });
    if (!found || !isOfOwner(pid)) continue;
    if (found !== 'watches') return true;
    watching.push(appOf(pid));
  }
  if (!watching.length) return false;
  if (![folder, ...new Set(changed.map((path) => dirname(path)))].every((place) => countsWrittenBytes(place)))
    return true;
  // an editor often watches in one process and saves in another
  for await (const pid of runningPrograms()) if (watching.includes(appOf(pid)) && hasSaved(pid)) return true;
  return wasMoved();
}

/**
 * Whether a program has begun since `before`, and was started by one that was in the folder already. Scripts start
 * `sleep` again and again only to wait.
 */
function isHelper(pid: string, folder: string, before: WrittenSoFar): boolean {
  let above = pid;
  while (Number(above) > 1 && !before.has(above)) above = parentOf(above);
  return above !== pid && before.has(above) && tracesOf(above).places.some(isWithin(folder));
}

/** The traces by which a program is recognised as working with files. */
interface Traces {
  /** Its working folder and its open files. */
  places: string[];
  /** The files that its command line names, such as the one that an editor was started with. */
  named: string[];
  /** The files and folders that it watches for changes, each as `inodeOf` returns it. */
  watches: string[];
}

/** Maps process ids to programs of the owner, noted while they run: the system forgets programs that have ended. */
export type ProgramsSeen = Map<string, Traces>;

/**
 * Adds to `seen` the programs of the owner that may be changing files in the folder now. Leaves out those that have run
 * for less than `MOMENT_SECONDS`, unless `areAllWanted`.
 */
export async function seePrograms(
  folder: string,
  seen: ProgramsSeen = new Map(),
  areAllWanted = false,
): Promise<ProgramsSeen> {
  const youngest = areAllWanted ? 0 : MOMENT_SECONDS * 1000;
  for await (const pid of process.platform === 'linux' ? runningPrograms() : []) {
    const traces = tracesOf(pid);
    const mayUseIt = traces.watches.length > 0 || [...traces.places, ...traces.named].some(isWithin(folder));
    if (mayUseIt && ranFor(pid) >= youngest && !isInBackground(pid) && isOfOwner(pid)) seen.set(pid, traces);
  }
  return seen;
}

/**
 * The programs in `seen` that still run, with the files that their command lines name. A word that is no file counts as one
 * in the working folder.
 */
export const namedByRunning = (seen: ProgramsSeen) =>
  [...seen].flatMap(([pid, { named }]) => (isRunning(pid) ? { program: nameOf(pid), named } : []));

/**
 * The `files` that an editor may have saved: a program in `seen` was started with the file, and has saved something
 * since `before`.
 */
export const savedByEditors = (files: string[], seen: ProgramsSeen, before: WrittenSoFar): string[] =>
  files.filter((file) =>
    [...seen].some(
      ([pid, { named }]) => named.includes(file) && bytesOf(before.get(pid)) !== bytesOf(writtenBy(pid)),
    ),
  );

/**
 * Maps files to the running programs of the owner that were started with them. Such a program may have read the file's
 * text and keep it without having the file open.
 */
export async function startedWith(files: string[]): Promise<Map<string, string[]>> {
  const wanted = new Set(files);
  const found = new Map<string, string[]>();
  for await (const pid of process.platform === 'linux' && files.length ? runningPrograms() : []) {
    const named = namedBy(pid).filter((file) => wanted.has(file));
    if (!named.length || !isOfOwner(pid)) continue;
    for (const file of named) found.set(file, [...(found.get(file) ?? []), nameOf(pid)]);
  }
  return found;
}

/**
 * Whether a program in `seen` that used the folder, or watched one of the `changed` files, has ended: an editor may
 * have saved a file before it was closed.
 */
export function haveAnyEnded(folder: string, changed: string[], seen: ProgramsSeen): boolean {
  const watched = watchedPlaces(folder, changed);
  return [...seen].some(
    ([pid, { places, named, watches }]) =>
      !isRunning(pid) &&
      ([...places, ...named].some(isWithin(folder)) || watches.some((inode) => watched.has(inode))),
  );
}

/**
 * The most bytes that a single program of the owner has saved since `before`. Only programs count that use the folder
 * or watch one of the `changed` files, such as one that synchronises the folder with other computers. Infinite in
 * network folders, where other computers save too. Always 0 except on Linux.
 */
export async function savedBeside(folder: string, changed: string[], before: WrittenSoFar): Promise<number> {
  if (process.platform !== 'linux') return 0;
  if (isOnNetwork(folder)) return Infinity;
  const watched = watchedPlaces(folder, changed);
  let most = 0;
  for await (const pid of runningPrograms()) {
    const saved = bytesSaved(writtenBy(pid)) - bytesSaved(before.get(pid));
    // `since: Infinity` leaves out programs in a terminal
    if (
      saved > most &&
      isIn(pid, folder, { watched, since: Infinity, hasWritten: () => true }) &&
      isOfOwner(pid)
    )
      most = saved;
  }
  return most;
}

/** Whether a program that an agent has started since `before` still uses the folder. Always false except on Linux. */
export const agentsStillUse = (folder: string, before: WrittenSoFar): Promise<boolean> =>
  isUsedByAgents(folder, (pid) => !before.has(pid));

/**
 * Whether a program that an agent had already left running, such as a server, uses the folder and has written anything
 * since `before`. Always false except on Linux.
 */
export const serversHaveWritten = (folder: string, before: WrittenSoFar): Promise<boolean> =>
  isUsedByAgents(folder, (pid) => before.has(pid) && before.get(pid) !== writtenBy(pid));

async function isUsedByAgents(folder: string, isWanted: (pid: string) => boolean): Promise<boolean> {
  for await (const pid of process.platform === 'linux' ? runningPrograms() : []) {
    if (!isWanted(pid) || !wasStartedByApp(pid)) continue;
    if (placesOf(pid).some(isWithin(folder)) || openFilesOf(pid).some(({ path }) => isWithin(folder)(path)))
      return true;
  }
  return false;
}

/** Maps process ids to the system's counters of what each process has written. Only for comparing. */
export type WrittenSoFar = Map<string, string>;

export async function writtenSoFar(): Promise<WrittenSoFar> {
  const written: WrittenSoFar = new Map();
  if (process.platform !== 'linux') return written;
  for await (const pid of runningPrograms()) {
    const counted = writtenBy(pid);
    if (counted) written.set(pid, counted);
  }
  return written;
}

/**
 * A text that changes whenever the program writes. Includes the number of write calls, since bytes count only when a
 * new page of a file is touched. Of other accounts' programs the system only tells how much processor time they used.
 */
export const writtenBy = (pid: string) =>
  isOfImage(pid)
    ? `write_bytes: ${bytesWrittenTo(pid)}`
    : (
        readQuietly(`/proc/${pid}/io`).match(/^(?:syscw|write_bytes): \d+/gm) ?? [
          readQuietly(`/proc/${pid}/schedstat`),
        ]
      ).join();

/** The result of `writtenBy` for a program that has written nothing so far. */
const NOTHING_WRITTEN = 'syscw: 0,write_bytes: 0';

/** The part of a result of `writtenBy` that counts what went to disks. Programs also write to draw their windows. */
const bytesOf = (written = 'write_bytes: 0') => /write_bytes: \d+/.exec(written)?.[0] ?? written;

/** How many bytes went to disks according to a result of `writtenBy`; 0 where the system doesn't tell. */
export const bytesSaved = (written = '') => Number(/write_bytes: (\d+)/.exec(written)?.[1] ?? 0);

/**
 * Whether a program has written to a disk between two results of `writtenBy`. `earlier` is missing if the program
 * started later.
 */
export const hasSaved = (earlier: string | undefined, now: string) => bytesOf(earlier) !== bytesOf(now);

/** A text that is the same for all processes of an app that were started together. */
const appOf = (pid: string) => `${readQuietly(`/proc/${pid}/cgroup`)} ${statOf(pid)[2]}`;

/**
 * The ids of programs that have written since `before`, and of other accounts' programs that have used the processor
 * since then.
 */
export async function activeSince(before: WrittenSoFar): Promise<string[]> {
  const active: string[] = [];
  for await (const pid of runningPrograms()) if (before.get(pid) !== writtenBy(pid)) active.push(pid);
  return active;
}

export const factsOfProgram = (pid: string) => readQuietly(`/proc/${pid}/status`);

/** The ids of all processes. Gives way to other work every few milliseconds. */
async function* runningPrograms(): AsyncGenerator<string> {
  for (const pid of [...quietly(() => readdirSync('/proc'), []), ...disksOfImages()])
    if (/^\d+$/.test(pid) || isOfImage(pid)) yield inItsTurn(() => pid);
}

/** The files that a program has open. None for programs of other accounts, or if the program has ended. */
function openFilesOf(pid: string): OpenFile[] {
  if (isOfImage(pid))
    return [{ path: textOf(imageOf(pid)), facts: () => `flags: ${isReadOnly(pid) ? 0 : 2}` }];
  const pathsOf = pathsAt(pid);
  return quietly(() => readdirSync(`/proc/${pid}/fd`), []).flatMap((name) => {
    const facts = () => readQuietly(`/proc/${pid}/fdinfo/${name}`);
    const id = () => quietly(() => fileId(statSync(`/proc/${pid}/fd/${name}`)), '');
    const isOutput = name === '1' || name === '2';
    return pathsOf(`fd/${name}`).map((path) => ({ path: presentName(path, id), facts, id, isOutput }));
  });
}

/** The path without the mark of deleted files if the file has its name again: Linux keeps the mark even then. */
function presentName(path: string, id: () => string): string {
  const name = path.replace(DELETED, '');
  return name !== path && quietly(() => fileId(lstatSync(name)!), 'none') === id() ? name : path;
}

/** Where links in the process's folder below `/proc` lead; to several paths if a disk is mounted more than once. */
function pathsAt(pid: string): (link: string) => string[] {
  const namesOf = namesFor(pid);
  return (link) => {
    const path = quietly(() => textOf(readlinkSync(`/proc/${pid}/${link}`, 'buffer')), '');
    return path.startsWith('/') ? namesOf(path) : [path];
  };
}

/** Files that a program has mapped into its memory and changes there, perhaps after closing them. */
function mappedFilesOf(pid: string): OpenFile[] {
  const namesOf = namesFor(pid);
  return [...readQuietly(`/proc/${pid}/maps`).matchAll(MAPPED)]
    .flatMap(([, path = '']) => namesOf(textOf(Buffer.from(path, 'latin1'))))
    .map((path) => ({ path, facts: () => 'flags: 2' }));
}

interface Signs {
  watched: Set<string>;
  since: number;
  hasWritten(pid: string): boolean;
}

/** Whether the program uses the folder. "watches": perhaps the program only shows it, as a file manager does. */
function isIn(pid: string, folder: string, { watched, since, hasWritten }: Signs): boolean | 'watches' {
  const found = useOf(pid, tracesOf(pid), folder, watched);
  if (!found) return false;
  if (found.terminal) return isTypedIn(found.terminal, since);
  return found.isThere && hasWritten(pid) ? true : found.isWatching && 'watches';
}

/** How a program uses a folder. */
export interface FolderUse {
  /** The program works in the folder or has a file open there, and doesn't only watch the folder. */
  isThere: boolean;
  isWatching: boolean;
  /** The terminal in which somebody must type before the program does anything; empty if it has other input too. */
  terminal: string;
}

function useOf(
  pid: string,
  { places, named, watches }: Traces,
  folder: string,
  watched: Set<string>,
): FolderUse | undefined {
  const isThere = places.some(isWithin(folder));
  const isWatching = watches.some((inode) => watched.has(inode)) || named.some(isWithin(folder));
  // a mounted disk image changes only itself, and an encrypted folder's program writes only what other programs save
  const isDisk = isOfImage(pid) || places.includes(PROVIDES_DISK);
  if ((!isWatching && !isThere) || isInBackground(pid) || isDisk) return undefined;
  const hasOtherInput = places.some((path) => path.startsWith('socket:'));
  const terminal = hasOtherInput ? undefined : places.find((path) => TERMINAL.test(path));
  return { isThere, isWatching, terminal: terminal ?? '' };
}

/**
 * The programs in `seen` that use the folder, or watch one of the places in `watched`, and how. If a program watches,
 * all processes of its app are included: an editor often watches in one and saves in another.
 */
export async function usersOf(
  folder: string,
  watched: string[],
  seen: ProgramsSeen,
): Promise<Map<string, FolderUse>> {
  const inodes = new Set(watched.map(inodeOf));
  const users = new Map<string, FolderUse>();
  const apps = new Set<string>();
  for (const [pid, traces] of seen) {
    const use = useOf(pid, traces, folder, inodes);
    if (use) users.set(pid, use);
    if (use?.isWatching) apps.add(appOf(pid));
  }
  for await (const pid of apps.size ? runningPrograms() : [])
    if (!users.has(pid) && apps.has(appOf(pid)) && isOfOwner(pid))
      users.set(pid, { isThere: false, isWatching: true, terminal: '' });
  return users;
}

/** Whether somebody has typed in the terminal since this time, in milliseconds since 1970. True in doubt. */
export const isTypedIn = (terminal: string, since: number) =>
  quietly(() => statSync(terminal).atimeMs, Infinity) > since - TERMINAL_STEP_MS;

const isWithin = (folder: string) => (path: string) => path === folder || path.startsWith(folder + sep);

/** Whether the program is a background service such as desktop search, which watches all files but writes none. */
const isInBackground = (pid: string) => readQuietly(`/proc/${pid}/cgroup`).includes('/background.slice/');

function tracesOf(pid: string): Traces {
  const open = openFilesOf(pid);
  return {
    places: [...placesOf(pid).filter(Boolean), ...open.map(({ path }) => path)],
    named: namedBy(pid),
    watches: open
      .filter(({ path }) => path === 'anon_inode:inotify')
      .flatMap(({ facts }) => [...facts().matchAll(/ ino:(\w+ sdev:\w+)/g)].map(([, inode = '']) => inode)),
  };
}

/** The files that a program's command line names, by their paths or as addresses: file managers use either. */
function namedBy(pid: string): string[] {
  const words = readQuietly(`/proc/${pid}/cmdline`).split('\0').slice(1);
  const files = words
    .filter((word) => word && !word.startsWith('-'))
    .map((word) => textOf(Buffer.from(word.startsWith(FILE) ? decoded(word) : word, 'latin1')));
  return placesOf(pid)
    .filter(Boolean)
    .flatMap((folder) => files.map((file) => resolve(folder, file)));
}

const decoded = (address: string) =>
  address
    .slice(FILE.length)
    .replace(/%([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)));

/** The ids of all running programs that agents have started since the app's start. */
export async function programsOfAgents(): Promise<string[]> {
  const found: string[] = [];
  for await (const pid of runningPrograms()) if (wasStartedByApp(pid, LAUNCH)) found.push(pid);
  return found;
}

const wasStartedByApp = (pid: string, mark = '') =>
  readQuietly(`/proc/${pid}/environ`).includes(`${GROUP_MARK}=${mark}`);

/**
 * Whether the program is the owner's: neither this app, nor started by it, nor left running by an agent, unless it has a
 * window, in which the owner may work. False if it has ended meanwhile: nothing tells any more who had started it, and
 * servers start many short programs.
 */
export function isOfOwner(pid: string): boolean {
  if (showsWindow(pid)) return isRunning(pid);
  if (wasStartedByApp(pid)) return false;
  for (let above = pid; Number(above) > 1; above = parentOf(above)) {
    if (Number(above) === process.pid) return false;
  }
  return isRunning(pid);
}

/** The fields of a process's `stat` file after the program's name, which may itself contain blanks and brackets. */
function statOf(pid: string): string[] {
  const stat = readQuietly(`/proc/${pid}/stat`);
  return stat.slice(stat.lastIndexOf(')') + 2).split(' ');
}

/** For how many milliseconds the program has run. */
export const ranFor = (pid: string) =>
  1000 * (parseFloat(readQuietly('/proc/uptime')) - Number(statOf(pid)[19]) / TICKS);

/** False also for a program that has ended and is only still listed. */
const isRunning = (pid: string) =>
  isOfImage(pid) ? imageOf(pid).length > 0 : !['', 'Z'].includes(statOf(pid)[0] ?? '');
/** The id of the process that has started this one. */
export const parentOf = (pid: string) => statOf(pid)[1] ?? '';

/** How a program was started. `parent` and `group` are process ids. */
export const beginningOf = (pid: string) => ({
  parent: parentOf(pid),
  group: Number(statOf(pid)[2]),
  command: readQuietly(`/proc/${pid}/cmdline`).replaceAll('\0', ' ').trim(),
  folder: placesOf(pid)[0] ?? '',
  ranFor: ranFor(pid),
});

/** The places that a program watches to learn of changes to these files: the files and their folders. */
const watchedPlaces = (folder: string, changed: string[]) =>
  new Set([folder, ...changed, ...changed.map((path) => dirname(path))].map(inodeOf));

/** The file's number and its disk's, in the format in which the system lists watched files. */
function inodeOf(path: string): string {
  return quietly(() => {
    const [major = 0, minor = 0] = diskAt(path).split(':').map(Number);
    return `${lstatSync(path)!.ino.toString(16)} sdev:${(major * 2 ** 20 + minor).toString(16)}`;
  }, '');
}
const readQuietly = (path: string) => quietly(() => readFileSync(path, 'latin1'), '');

function quietly<Value>(look: () => Value, otherwise: Value): Value {
  try {
    return look();
  } catch {
    return otherwise;
  }
}

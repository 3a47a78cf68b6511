/**
 * Recognises commands that bring the work of colleagues from other computers, and the lists in which synchronizing
 * programs note what both sides have. If a restore took either back, the next synchronization would delete files on both
 * sides.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { lookAt, nameOf, readBeginning } from '../foundation/exact-names.ts';
import { CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { namesIn } from '../foundation/folder-entries.ts';
import { callsOneOf } from '../permissions/shell-scripts.ts';
import { doOverlap } from './watched-folder.ts';

/** Programs that exchange changes with other computers. */
const SYNCHRONIZERS = [
  'unison',
  'rclone bisync',
  'osync',
  'onedrive',
  'nextcloudcmd',
  'owncloudcmd',
  'freefilesync',
];

/** The name of the list by which Nextcloud's client knows what was there at the last synchronization. */
const LIST = /(^|[/\\])\._?sync_\w+\.db(-wal|-shm)?$/;
/**
 * How the lists of other programs begin, since the owner may give them any name: those of `mbsync`, Unison, `rclone
 * bisync`, OfflineIMAP and vdirsyncer.
 */
const LIST_BEGINS =
  /^((Far|Master)UidValidity |(==> .* <==\n)?Unison archive |# bisync listing |OFFLINEIMAP LocalStatus |SQLite format 3.*(CREATE TABLE status \(id INTEGER PRIMARY KEY, flags |"href_a" TEXT))/s;
/** Finds the real path of the synchronized folder at the beginning of Unison's list. */
const UNISONS_FOLDER = /^Archive for root \/\/.*?\/(\/.*) synchronizing roots /m;
const BEGINNING = 4096;

/** Whether a command, or a shell script that it names, plainly calls a program that synchronizes. */
export const callsSynchronizer = (command?: string, cwd?: string) => callsOneOf(SYNCHRONIZERS, command, cwd);

/** Whether a program that synchronizes notes in this file what both sides have. */
export const isSynchronizedList = async (path: string) =>
  LIST.test(path) || LIST_BEGINS.test(await beginningOf(path));

/**
 * Whether Unison has synchronized the folder since a time in milliseconds since 1970, or `rclone bisync` any folder,
 * however they were started. Most runs are too short to be seen among the running programs, but each renews its list.
 */
export async function wasSynchronized(folder: string, since: number): Promise<boolean> {
  const { UNISON, XDG_CACHE_HOME } = process.env;
  const places = [
    UNISON || join(homedir(), '.unison'),
    join(XDG_CACHE_HOME || join(homedir(), '.cache'), 'rclone', 'bisync'),
  ];
  for (const path of places.flatMap((place) => namesIn(place).map((name) => join(place, name)))) {
    if ((lookAt(path)?.ctimeMs ?? 0) < since - CLOCK_STEP_MS || !(await isSynchronizedList(path))) continue;
    const [, root] = UNISONS_FOLDER.exec(await beginningOf(path)) ?? [];
    if (!root || doOverlap(folder, nameOf(Buffer.from(root, 'latin1')))) return true;
  }
  return false;
}

const beginningOf = (path: string) =>
  readBeginning(path, BEGINNING).then(
    (bytes) => bytes.toString('latin1'),
    () => '',
  );

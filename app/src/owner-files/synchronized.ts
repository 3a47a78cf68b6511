/**
 * Recognises commands that bring the work of colleagues from other computers. If a restore took that back, the next
 * synchronization would delete it there too.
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

/** The names of the files in which Unison and `rclone bisync` note after each run what both sides have. */
const RECORD = /^ar[\da-f]{32}$|\.lst$/;
/** Finds the real path of the synchronized folder at the beginning of Unison's record. */
const UNISONS_FOLDER = /^Archive for root \/\/.*?\/(\/.*) synchronizing roots /m;
const BEGINNING = 4096;

/** Whether a command, or a shell script that it names, plainly calls a program that synchronizes. */
export const callsSynchronizer = (command?: string, cwd?: string) => callsOneOf(SYNCHRONIZERS, command, cwd);

/**
 * Whether Unison has synchronized the folder since a time in milliseconds since 1970, or `rclone bisync` any folder,
 * however they were started. Most runs are too short to be seen among the running programs, but each leaves its record.
 */
export async function wasSynchronized(folder: string, since: number): Promise<boolean> {
  const { UNISON, XDG_CACHE_HOME } = process.env;
  const places = [
    UNISON || join(homedir(), '.unison'),
    join(XDG_CACHE_HOME || join(homedir(), '.cache'), 'rclone', 'bisync'),
  ];
  for (const place of places) {
    for (const record of namesIn(place).filter((name) => RECORD.test(name))) {
      const path = join(place, record);
      if ((lookAt(path)?.ctimeMs ?? 0) < since - CLOCK_STEP_MS) continue;
      const beginning = await readBeginning(path, BEGINNING).catch(() => Buffer.of());
      const [, root] = UNISONS_FOLDER.exec(beginning.toString('latin1')) ?? [];
      if (!root || doOverlap(folder, nameOf(Buffer.from(root, 'latin1')))) return true;
    }
  }
  return false;
}

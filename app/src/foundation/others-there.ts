/** Whether somebody else than this app and its agents may be changing files in a folder just now. */
import { lstatSync, readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs';
import { dirname, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { GROUP_MARK } from './process-identity.ts';

const LONGEST_TURN_MS = 8;
/** The system notes only so exactly when somebody typed in a terminal. */
const TERMINAL_STEP_MS = 8000;

/**
 * True also where the system doesn't tell. Somebody is there whose program stands in the folder, has a file of it open or
 * watches one of the `changed`, as editors do. A terminal counts only if somebody has typed in it `since`.
 */
export async function othersAreIn(folder: string, changed: string[], since: number): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  const watched = new Set([folder, ...changed, ...changed.map((path) => dirname(path))].map(inodeOf));
  let turnBegan = performance.now();
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    if (isThere(`/proc/${pid}`, folder, watched, since) && !isOurs(pid)) return true;
    if (performance.now() - turnBegan < LONGEST_TURN_MS) continue;
    await nextTurn();
    turnBegan = performance.now();
  }
  return false;
}

/** False for what has ended meanwhile, and for other accounts' programs, which don't show what they do. */
function isThere(program: string, folder: string, watched: Set<string>, since: number): boolean {
  const isIn = (path: string) => path === folder || path.startsWith(folder + sep);
  const open = quietly(() => readdirSync(`${program}/fd`), []).map((name) => ({
    name,
    path: quietly(() => readlinkSync(`${program}/fd/${name}`), ''),
  }));
  const watches = ({ name, path }: (typeof open)[number]) =>
    path === 'anon_inode:inotify' &&
    [...readQuietly(`${program}/fdinfo/${name}`).matchAll(/ ino:(\w+)/g)].some(([, inode = '']) =>
      watched.has(String(parseInt(inode, 16))),
    );
  const stands = isIn(quietly(() => readlinkSync(`${program}/cwd`), ''));
  if (!stands && !open.some((file) => isIn(file.path) || watches(file))) return false;
  // an index of all files watches them too, and writes none
  if (readQuietly(`${program}/cgroup`).includes('/background.slice/')) return false;

  const terminal = open.find(({ path }) => /^\/dev\/(pts\/|tty)\d/.test(path))?.path;
  const hasOtherInput = open.some(({ path }) => path.startsWith('socket:'));
  if (!terminal || hasOtherInput) return true;
  return quietly(() => statSync(terminal).atimeMs, Infinity) > since - TERMINAL_STEP_MS;
}

/** This app, what it has started, and what agents have left running. */
function isOurs(pid: string): boolean {
  if (readQuietly(`/proc/${pid}/environ`).includes(`${GROUP_MARK}=`)) return true;
  for (let above = pid; Number(above) > 1; above = parentOf(above)) {
    if (Number(above) === process.pid) return true;
  }
  return false;
}

/** Counted from the program's name on, which may hold blanks and brackets. */
function parentOf(pid: string): string {
  const stat = readQuietly(`/proc/${pid}/stat`);
  return stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1] ?? '';
}

const inodeOf = (path: string) => quietly(() => String(lstatSync(path).ino), '');
const readQuietly = (path: string) => quietly(() => readFileSync(path, 'latin1'), '');

function quietly<Value>(look: () => Value, otherwise: Value): Value {
  try {
    return look();
  } catch {
    return otherwise;
  }
}

/**
 * Notices which of the owner's files a command changed or deleted outside the folders that were saved before it. A
 * script may find any folder, whatever its command line says. Such changes can't be undone, so the agent and the owner
 * are told about them. Works on Linux only, whose own `find` lists a home folder in a fraction of a second.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { mkdir, nameOf, rm } from '../foundation/exact-names.ts';
import { leftovers } from '../foundation/leftovers.ts';
import { isOnNetwork } from '../foundation/mounts.ts';
import { ownersWriters } from '../foundation/programs-there.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { commandsIn } from '../permissions/command-line.ts';
import { onlyReads } from '../permissions/named-files.ts';
import { appDataFolder } from '../permissions/protected-places.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import { newestRows } from './activity-log.ts';
import { isSameState, noteChanges, stateNow, type FileChange } from './step-changes.ts';
import { isWatched, MOMENT_MS } from './step-watch.ts';

/** For how many seconds listing the files may delay a command's start, and listing them again may delay its result. */
const LONGEST = { before: 1, after: 5 };
/** After a list took too long, no files are listed for this time. The next list is quicker: the system caches names. */
const PAUSE_MS = 60_000;
const MOST_BYTES = 64 * 1024 ** 2;
const MOST_FILES = 5000;

/** Writes a sorted list of the visible files in "$2", each with its size and time, to the file "$1". */
const LIST = `
to=$1
timeout "$3" find "$2" -xdev \\( -name '.?*' -o -name node_modules -o -name snap \\) -prune \\
  -o -type f -printf '%p//%s %T@\\0' > "$to" 2> /dev/null
[ $? -lt 2 ] && sort -z -o "$to" "$to"`;

const run = promisify(execFile);
const options = {
  env: { PATH: '/usr/bin:/bin', LC_ALL: 'C' },
  encoding: 'latin1',
  maxBuffer: MOST_BYTES,
} as const;

let pausedUntil = -Infinity;

/** Folders with lists of the owner's files, which a killed app leaves behind. */
export const fileLists = leftovers<string>('file-list', removeLists);

/**
 * Lists the owner's files before a command runs. The returned function finds the unsaved changes afterwards, records
 * them for "Changes" and returns the paths. Undefined for a command that only reads, if the files can't be listed
 * quickly, and on other systems than Linux.
 */
export async function watchUnsaved({ conversation_id }: ActionOrigin, command: string) {
  if (commandsIn(command).every(({ words }) => onlyReads(words))) return undefined;
  const home = realPath(homedir());
  const isListed = process.platform === 'linux' && home !== dirname(home) && !isOnNetwork(home);
  if (!isListed || performance.now() < pausedUntil) return undefined;
  const lists = join(tmpdir(), `zevovozo-${randomUUID()}`);
  const note = fileLists.note(lists);
  await mkdir(lists, { mode: 0o700 });
  const list = (when: keyof typeof LONGEST) =>
    run('/bin/sh', ['-c', LIST, 'sh', join(lists, when), home, String(LONGEST[when])], options);
  const drop = () => removeLists(lists).finally(note.drop);
  const giveUp = async () => {
    pausedUntil = performance.now() + PAUSE_MS;
    await drop();
  };
  if (!(await list('before').catch(giveUp))) return undefined;
  const beganAt = Date.now();
  return async (): Promise<string[]> => {
    if (!(await list('after').catch(giveUp))) return [];
    const { stdout } = await run('comm', ['-z', '-3', 'before', 'after'], { ...options, cwd: lists }).finally(
      drop,
    );
    const appData = appDataFolder();
    const isUnsaved = ({ rel }: FileChange) =>
      !isWatched(join(home, rel)) && !(appData && pathBelow(appData, join(home, rel)));
    const places = new Map<string, FileChange>();
    for (const change of changesIn(stdout, home).filter(isUnsaved).slice(0, MOST_FILES)) {
      const place = join(home, change.rel);
      // looks at the file itself, since a full disk may have cut short the list made after the command
      const now = await stateNow(place);
      if (!isSameState(change.was, now)) places.set(place, { ...change, now });
    }
    if (!places.size) return [];
    const isWrite = ({ at, resolved_path = '' }: ActivityRow) =>
      Date.parse(at) >= beganAt && places.has(resolved_path);
    for (const { resolved_path = '' } of await newestRows(MOST_FILES, isWrite)) places.delete(resolved_path);
    for (const place of (await ownersWriters(places.keys())).keys()) places.delete(place);
    const beside = Date.now() - beganAt > MOMENT_MS && { beside: true as const };
    const { owner_id = '' } = loadConfig();
    const files = [...places.values()];
    if (files.length) await noteChanges({ folder: home, owner_id, conversation_id, ...beside, files });
    return [...places.keys()];
  };
}

function removeLists(folder: string) {
  return rm(folder, { recursive: true, force: true });
}

/**
 * The changed and deleted files in what `comm` printed, each with its earlier state. Lines of the second list begin
 * with a tab, and are left out.
 */
function changesIn(printed: string, home: string): FileChange[] {
  return printed.split('\0').flatMap((line) => {
    const [, path, size, time] = /^(\/[^]+)\/\/(\d+) ([\d.]+)$/.exec(line) ?? [];
    if (!path) return [];
    const was = { size: Number(size), mtimeMs: Number(time) * 1000 };
    return { rel: pathBelow(home, nameOf(Buffer.from(path, 'latin1'))), was, now: null };
  });
}

/**
 * Protects files that programs have open while an agent's command runs in the same folder. Each gets a second name, a
 * hard link: if the command deletes the file, what the program still writes into it isn't lost. See `held-files.ts`.
 */
import { dirname, join } from 'node:path';
import { lookAt, lstat, mkdir } from '../foundation/exact-names.ts';
import { versionOf } from '../foundation/known-replace.ts';
import { isOnNetwork } from '../foundation/mounts.ts';
import { openToOthers } from '../foundation/other-accounts.ts';
import { fileId, filesWrittenBelow, openWork } from '../foundation/programs-using-files.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { callsOneOf } from '../permissions/shell-scripts.ts';
import { besideJournal, canAskDatabases, isDatabase, NEW_ROWS, PARTS, settleJournals } from './databases.ts';
import { heldFacts, hold, isApart, isOnlyOpen, keepDeleted, letGo, noteTimes } from './held-files.ts';
import { holderOf, laterCopy, readPoint } from './point-store.ts';
import { noteChanges, stateNow, type FileChange, type Renewed } from './step-changes.ts';
import type { Watched } from './watched-folder.ts';

/**
 * Files that other accounts' programs may write are protected only if they are databases or among this many that were
 * changed last. A server's log is among these, since the server keeps adding lines to it.
 */
export const MOST_SHARED = 100;

/** Programs that refuse to pack or unpack a file with two hard links, as `programName` gives them. */
const NEED_ONE_NAME = 'gzip gunzip bzip bunzip pbzip lbzip xz unxz lzma unlzma compress uncompress'.split(
  ' ',
);

/** Whether a command, or a script that it runs in the folder `cwd`, calls one of the programs in `NEED_ONE_NAME`. */
export const needsOneName = (command?: string, cwd?: string) => callsOneOf(NEED_ONE_NAME, command, cwd);

/**
 * Gives files that programs have open a second hard link, so that an agent can't destroy them by deleting the first.
 * With `isNamed` false the app only keeps the files open, even those that have got a second hard link because of other
 * commands that still run.
 */
export async function holdOpenFiles(it: Watched, point: string, isNamed: boolean) {
  const renewed: Renewed[] = [];
  async function holdOne(rel: string) {
    const [place, earlier, path] = [join(it.folder, rel), it.held.get(rel), laterCopy(point)];
    await mkdir(dirname(path), { recursive: true });
    const times = await changeTimes(place);
    if (await hold(place, path, isNamed)) it.held.set(rel, path);
    if (earlier && it.held.get(rel) === path) await letGo(earlier);
    await noteTimes(place, it.timesOfLinks);
    renewed.push(...(await times(rel)));
  }
  for (const [rel, path] of isNamed ? [] : [...it.held])
    if (!isOnlyOpen(path) && !(await isApart(join(it.folder, rel), path))) await holdOne(rel);
  const shared: string[] = [];
  // on another computer, accounts have other numbers, so nothing tells whose programs could have a file open
  const mostShared = isOnNetwork(it.folder) ? 0 : MOST_SHARED;
  for (const [at, rel] of it.sharedFiles.entries())
    if (at < mostShared || (await isDatabase(join(it.folder, rel)))) shared.push(join(it.folder, rel));
  for (const place of [...(await openWork(it.folder)), ...(await openToOthers(shared))]) {
    const rel = pathBelow(it.folder, place);
    // a database's journal is held with it, but not that of an encrypted database, which looks like any other file
    const isHeldWith = besideJournal(rel) && (await isDatabase(besideJournal(place)));
    if (!it.held.has(rel) && !isHeldWith && (await stateNow(place))) await holdOne(rel);
  }
  await noteRenewed(it.folder, point, renewed);
}

/**
 * Maps the journals of open databases to their versions after they were last emptied. A program may prevent that for
 * hours, and then it isn't tried again before the journal changes.
 */
const settled = new Map<string, string | undefined>();

/**
 * Has SQLite move what programs have last written to their open databases from the journals into the databases' own
 * files, and empty the journals: if an agent puts another database in place, SQLite takes the old journal for that
 * one's. Call this before a command and, so that only new work changes the files between two commands, after it. Does
 * nothing if the `journals` that are known in the folder haven't changed.
 */
export async function settleOpenDatabases(folder: string, journals?: Iterable<string>) {
  const isUnsettled = (journal: string) =>
    journal.endsWith(NEW_ROWS) &&
    Boolean(lookAt(journal)?.size) &&
    settled.get(journal) !== versionOf(journal);
  const isNeeded = !journals || [...journals].some((rel) => isUnsettled(join(folder, rel)));
  const open = new Set(isNeeded && canAskDatabases() ? await openWork(folder) : []);
  // if only one of the two is open, an agent may have replaced the database under the program that has it open, and the
  // journal may belong to the old one. Of a database that SQLite can't read, it might delete the journal
  const unsettled: string[] = [];
  for (const path of open)
    if (open.has(besideJournal(path)) && isUnsettled(path) && (await isDatabase(besideJournal(path))))
      unsettled.push(path);
  await settleJournals(unsettled.map(besideJournal)).catch((failure: Error) =>
    console.error(`rows stay in a database's journal: ${failure.message}`),
  );
  for (const journal of unsettled) settled.set(journal, versionOf(journal));
}

export async function releaseHeld({ folder, held, timesOfLinks }: Watched) {
  const renewed = new Map<string, Renewed[]>();
  for (const [rel, path] of held) {
    const times = await changeTimes(join(folder, rel));
    await letGo(path);
    renewed.set(holderOf(path), [...(renewed.get(holderOf(path)) ?? []), ...(await times(rel))]);
  }
  for (const [point, files] of renewed) await noteRenewed(folder, point, files);
  held.clear();
  timesOfLinks.clear();
}

/**
 * Reads a file's change times. Call this before the file gets or loses a hard link, and the returned function
 * afterwards: it returns the times that have changed.
 */
async function changeTimes(place: string) {
  const look = () =>
    Promise.all(
      PARTS.map((part) =>
        lstat(place + part).then(
          ({ ctimeMs }) => ctimeMs,
          () => 0,
        ),
      ),
    );
  const before = await look();
  return async (rel: string): Promise<Renewed[]> => {
    const after = await look();
    return PARTS.flatMap((part, at): Renewed[] =>
      before[at] && before[at] < after[at]! ? [[rel + part, before[at], after[at]!]] : [],
    );
  };
}

/** Notes new change times of files without a copy: only these times tell whether such a file was changed. */
async function noteRenewed(folder: string, point: string, files: Renewed[]) {
  const { excluded = [] } = (files.length && (await readPoint(point))) || {};
  const isLacking = new Set(excluded);
  const renewed = files.filter(([rel]) => isLacking.has(rel));
  if (renewed.length) await noteChanges({ folder, owner_id: '', conversation_id: '', renewed, files: [] });
}

/**
 * Returns the files that programs still have open although an agent's command has deleted or replaced them. Each comes
 * with a hard link by which the old file still exists.
 */
export async function unlinkedAmong(
  { folder, held }: Watched,
  changes: FileChange[],
  moved: Set<string>,
  cutOff: Set<string>,
) {
  const unlinked = new Map<string, string>();
  for (const { rel, now } of changes) {
    const path = held.get(rel);
    if (!path || moved.has(join(folder, rel)) || (now && !cutOff.has(rel))) continue;
    if ((await heldFacts(path)) && (await keepDeleted(path))) unlinked.set(rel, path);
  }
  return unlinked;
}

/** The old and new paths of those changed files that a program has finished and renamed, as it does with a download. */
export async function movedByPrograms(
  { folder, held }: Watched,
  changes: FileChange[],
): Promise<Set<string>> {
  const moved = new Set<string>();
  const made = new Map<string, string>();
  for (const { rel, was, now } of held.size ? changes : []) {
    const found = !was && now ? lookAt(join(folder, rel)) : undefined;
    if (found) made.set(fileId(found), join(folder, rel));
  }
  // if a program is still writing the file, an agent's command may have renamed it, not the program
  const written = made.size ? await filesWrittenBelow(folder) : new Set<string>();
  for (const { rel, now } of made.size ? changes : []) {
    const old = now ? undefined : await heldFacts(held.get(rel) ?? '');
    const place = old && made.get(fileId(old));
    if (place && !written.has(fileId(old))) moved.add(place).add(join(folder, rel));
  }
  return moved;
}

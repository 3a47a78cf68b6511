/**
 * Keeps a restore from putting files at odds with what git or another such program has checked out. An agent's
 * `git pull` brings a colleague's changes, and its commits stay. If only the files went back, they would look like
 * changes by the owner, whose next commit would undo the colleague's work.
 */
import { basename, dirname, join, sep } from 'node:path';
import { readFile } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import type { TwoVersions } from '../foundation/file-pieces.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { checkoutAround } from '../permissions/repositories-around.ts';
import { isByOwner } from './agents-changes.ts';
import { finderOf } from './find-texts.ts';
import { headOf } from './git-history.ts';
import { gitIn } from './git.ts';
import { sameContentAmong } from './same-content.ts';
import { savedCopy, type Checkpoint } from './point-store.ts';
import { changesSince } from './step-changes.ts';

/** A line in git's log of what was checked out: the earlier commit, the new one, when, and by which command. */
const LINE = /^(\w+) (\w+) .*> (\d+) \S+\t(.*)/;

const LOG = join('logs', 'HEAD');

const MAKES_COMMITS = /^(commit|cherry-pick|revert)\b/;

/** Where Mercurial, Subversion, Fossil, Bazaar, Jujutsu, Pijul and Darcs note what is checked out. */
const OTHER_CHECKOUT = /^(\.hg|\.svn|\.fslckout|_FOSSIL_|\.bzr|\.jj|\.pijul|_darcs)$/;

interface Since {
  folder: string;
  point: Pick<Checkpoint, 'id' | 'at_ms' | 'repositories' | 'history'>;
}

/** What others have committed and an agent has brought into a checkout since a restore point. */
export interface Fetched {
  /** The folder in which the files are checked out. */
  tree: string;
  /** Git's own folder for it. */
  data: string;
  /** The commit that was checked out before. */
  had: string;
  /** The branch or commit that is checked out after the restore. */
  tip: string;
  /** The paths of files that these commits have changed. */
  changed: Set<string>;
  /** The paths of files that commits made here since have changed, or a merge that isn't finished. */
  changedHere: Set<string>;
}

/**
 * A restore would take back the changes `taken`, and leave the changes `staying`. Returns those in `taken` that came
 * with commits made elsewhere, such as a colleague's, if these commits are still checked out after the restore. It may
 * also bring back what was checked out: the branch that this was then has its newer commits still.
 */
export async function withFetchedCommits<File extends TwoVersions>(
  taken: File[],
  staying: TwoVersions[],
  since: Since,
): Promise<File[]> {
  const all = await fetchedCommits(taken, since);
  const changed = new Set(await changedWithCheckouts(staying, since));
  return taken.filter(
    ({ present }) => changed.has(present) || all.some((fetched) => fetched.changed.has(present)),
  );
}

/** The commits made elsewhere that are still checked out after a restore which takes back the changes `taken`. */
export async function fetchedCommits(taken: TwoVersions[], { point, folder }: Since): Promise<Fetched[]> {
  const found: Fetched[] = [];
  const places = new Set(taken.map(({ present }) => present));
  const inside = (point.repositories ?? []).map((rel) => dirname(join(folder, rel)));
  for (const place of new Set(taken.length ? [folder, ...inside] : [])) {
    const { tree, data } = checkoutAround(place);
    const rel = pathBelow(folder, data);
    const saved = rel && savedCopy(point.id, rel);
    const isBack = places.has(join(data, 'HEAD'));
    const branch = isBack && saved ? (await headOf(saved)).branch : '';
    if (!tree || (isBack && !branch)) continue;
    // counts the commits of an unfinished merge too, since the owner may still finish it
    const isMerging = !isBack && (await isThere(join(data, 'MERGE_HEAD')));
    const tip = branch || 'HEAD';
    const log = saved && join(saved, LOG);
    const gained = await changedElsewhere(data, tip, { isMerging, since: point.at_ms, log }).catch(
      () => undefined,
    );
    if (!gained) continue;
    const [changed, changedHere] = [gained.names, gained.namesHere].map(
      (names) => new Set(names.map((name) => join(tree, name))),
    );
    found.push({
      tree,
      data,
      had: gained.had,
      tip,
      changed: changed!,
      changedHere: isMerging ? changed! : changedHere!,
    });
  }
  return found;
}

/**
 * For Mercurial and the like: the files that agents' programs have changed together with the record of what is checked
 * out, if the restore leaves this record as it is. It isn't known whose commits these were. Includes files that the
 * record names, since Fossil keeps its commits in such a file. Leaves out files that are in the
 * saved record as they are now: Subversion keeps those that are checked out there, so an agent has only thrown away what
 * the owner hadn't committed.
 */
async function changedWithCheckouts(files: TwoVersions[], { folder, point }: Since): Promise<string[]> {
  const staying = new Set(files.flatMap(({ present }) => checkoutOf(pathBelow(folder, present))));
  if (!staying.size) return [];
  const changed: string[] = [];
  const records = (point.history ?? []).filter((rel) => checkoutOf(rel).length);
  const inRecords = await sameContentAmong(records.map((rel) => savedCopy(point.id, rel)));
  for (const step of await changesSince(point.at_ms, (changes) => !isByOwner(changes))) {
    const places = step.files.map(({ rel }) => join(step.folder, rel));
    const marked = (step.marks ?? []).map(([rel]) => join(step.folder, rel));
    const notes = new Set([...places, ...marked].flatMap((place) => checkoutOf(pathBelow(folder, place))));
    for (const rel of notes) {
      if (!staying.has(rel)) continue;
      const called = await finderOf(places.map((place) => basename(place)))(join(folder, rel));
      const tree = dirname(join(folder, rel));
      for (const place of places)
        if (pathBelow(tree, place) || called.has(basename(place)))
          if (!(await inRecords(place)).length) changed.push(place);
    }
  }
  return changed;
}

/** The path of the `OTHER_CHECKOUT` that a file is or that contains it; none for any other file. */
function checkoutOf(rel: string): string[] {
  const parts = rel.split(sep);
  const at = parts.findIndex((name) => OTHER_CHECKOUT.test(name));
  return at < 0 ? [] : [parts.slice(0, at + 1).join(sep)];
}

/**
 * The files changed by commits that came into a checkout from elsewhere since the time `since` and are in `tip`, and
 * those changed by commits made here. `log` is a copy of the checkout's log from that time, if there is one: the times
 * in the log are whole seconds. Undefined if nothing else has been checked out since.
 */
async function changedElsewhere(
  data: string,
  tip: string,
  { isMerging, since, log }: { isMerging: boolean; since: number; log: string },
) {
  const made = new Set<string>();
  const earlier = String(await readFile(log).catch(() => ''))
    .trimEnd()
    .split('\n');
  const isEarlier = new Set(earlier);
  // an agent may have cloned the repository anew since, and then its log begins with the newer commits
  const [, , last] = LINE.exec(earlier.at(-1)!) ?? [];
  let had: string | undefined;
  for (const line of String(await readFile(join(data, LOG))).split('\n')) {
    const [, was, now = '', time, command = ''] = LINE.exec(line) ?? [];
    if (!was || isEarlier.has(line) || (Number(time) + 1) * 1000 <= since) continue;
    had ??= last ?? (/^0+$/.test(was) ? now : was);
    if (MAKES_COMMITS.test(command)) made.add(now);
  }
  if (!had) return undefined;
  const listed = ['-c', 'core.quotePath=false', 'log', '--format=%x00%H', '--name-only', '--no-renames'];
  const [names, namesHere]: [string[], string[]] = [[], []];
  for (const each of [tip, ...(isMerging ? ['MERGE_HEAD'] : [])]) {
    // leaves out commits that were only copied or rebased
    const gained = ['--right-only', '--cherry-pick', '--no-merges', `${had}...${each}`];
    for (const text of (await gitIn(data, [...listed, ...gained])).split('\0').slice(1)) {
      const [commit = '', ...changed] = text.split('\n').filter(Boolean);
      (made.has(commit) ? namesHere : names).push(...changed);
    }
  }
  return { had, names, namesHere };
}

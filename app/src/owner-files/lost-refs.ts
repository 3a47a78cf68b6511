/**
 * Notices when a command deletes branches, tags or stashes of a git repository: a project's script can do so from any
 * subfolder and from a private copy, whose commits are in the owner's repository. If no restore point has the
 * repository, one is taken of the repository alone. The agent and the owner are told what disappeared.
 */
import { basename, dirname, join } from 'node:path';
import { lookAt, open, readlink } from '../foundation/exact-names.ts';
import { isFolder, isThere } from '../foundation/file-errors.ts';
import { CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { foldersChangedIn } from '../permissions/changed-folders.ts';
import { commandsIn, type Command } from '../permissions/command-line.ts';
import { PROGRAM_KINDS } from '../permissions/kind-groups.ts';
import { onlyReads } from '../permissions/named-files.ts';
import { programName } from '../permissions/programs.ts';
import {
  checkoutAround,
  commitsAround,
  sharedFrom,
  submoduleFileAround,
} from '../permissions/repositories-around.ts';
import { enabled } from '../settings/capability-switches.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { mapFewAtOnce } from '../shared/few-at-once.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { isOwnersWork } from './before-step.ts';
import { isOthers, isStash, namedCommits, refFolders, type NamedCommits } from './git-history.ts';
import { isApplied, makeWhole, type Checkout } from './git.ts';
import type { Whose } from './place-record.ts';
import { allPoints, noteChanged, noteUnchanged, savedCopy } from './point-store.ts';
import { isReachableIn, isStillIn, lossesSince } from './recorded-losses.ts';
import { saveFolder } from './restore-points.ts';
import { noteChanges, type LostRefs } from './step-changes.ts';
import { repositoriesBeside, watchOthers } from './step-watch.ts';
import { MOMENT_MS } from './watched-folder.ts';

const MOST_REPOSITORIES = 50;
/** How many times git is started at once. */
const MOST_AT_ONCE = 4;
/** How many entries each of the maps below keeps. */
const MOST_REMEMBERED = 50;
/** How many restore points are searched for a repository. */
const MOST_POINTS = 3;

/** A repository in which a run's commands work. Branches, tags and stashes are lines here, as from `namedCommits`. */
interface SavedRefs {
  /** The id of a restore point with the repository; empty if none could be taken. */
  point: string;
  /** The lines that need no further restore point, because `point` has them or the run's own commands made them. */
  lines: Set<string>;
  /** The lines that the run's own commands made. */
  own: Set<string>;
  /** The owner's branches, tags and stashes as the run found them. A branch may have got commits of the run since. */
  owners: NamedCommits;
}

/** The keys consist of a run's id and a repository's path. */
const savedByRun = new Map<string, SavedRefs>();
/** Maps the path of each repository's copy in a restore point to the branches, tags and stashes of the copy. */
const savedByCopy = new Map<string, ReadonlySet<string>>();
/**
 * Maps each repository's path to its branches, tags and stashes at the last look, and to the `timesOf` its files then.
 */
const looks = new Map<string, { refs: NamedCommits; times: string }>();

/**
 * Call this before a program runs, and after other restore points are taken for it. The returned function tells what
 * has disappeared since then, or since it was last called itself, and records it for "Changes".
 */
export async function watchRefs(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  const { kind, command, cwd = changedFolder, access } = request;
  if (!PROGRAM_KINDS.has(kind) || access === 'read') return undefined;
  const commands = command === undefined ? undefined : commandsIn(command);
  if (commands?.every(({ words }) => onlyReads(words))) return undefined;
  const places = [changedFolder, cwd, ...foldersChangedIn({ ...request, cwd })]
    .filter(Boolean)
    .map((folder) => realPath(folder));
  // a script may also work in repositories that the command doesn't name
  const sends = commands?.some(({ words }) => words.some(({ text }) => text === 'push'));
  const shared = sends ? places.flatMap(sharedFrom) : [];
  const folders = [...places, ...shared, ...repositoriesBeside(realPath(changedFolder))];
  const repositories = [...new Set(folders.map(commitsAround))].filter(Boolean).slice(0, MOST_REPOSITORIES);
  const isOwn = ownWork(commands, realPath(changedFolder));
  const all = await Promise.all(
    repositories.map((repository) => {
      const place = folders.find((folder) => commitsAround(folder) === repository) ?? repository;
      return watchRepository(repository, origin, { kind, isOwn, checkout: checkoutAround(place) });
    }),
  );
  const submodules = [...new Set(folders.map(submoduleFileAround))].filter(Boolean);
  const watched = [...all, ...submodules.map((file) => watchSubmodule(file, origin))].filter(
    (look) => look !== undefined,
  );
  if (!watched.length) return undefined;
  return async () => (await Promise.all(watched.map((look) => look()))).filter((lost) => lost !== undefined);
}

/** The repositories in which a run's commands worked and that a restore point has. */
export const savedRepositories = ({ run_id }: Pick<ActionOrigin, 'run_id'>): string[] =>
  [...savedByRun].flatMap(([key, { point }]) =>
    point && key.startsWith(`${run_id} `) ? key.slice(run_id.length + 1) : [],
  );

/**
 * Maps repositories to the branches, tags and stashes that a conversation's commands deleted and that are still
 * missing.
 */
export async function lostRefs({ owner, conversation }: Whose): Promise<Map<string, LostRefs[]>> {
  const losses = await lossesSince(
    0,
    ({ owner_id, conversation_id }) => owner_id === owner && conversation_id === conversation,
  );
  const all = new Map<string, LostRefs[]>();
  for (const lost of losses) all.set(lost.repository, [...(all.get(lost.repository) ?? []), lost]);
  for (const [repository, lost] of all) {
    // where an agent had begun a repository anew, there may be a submodule's `.git` file again: then nothing is lost
    if ((await isThere(repository)) && !isFolder(repository)) {
      all.delete(repository);
      continue;
    }
    const missed = lost.flatMap((each) => each.lines);
    const isReachable = isReachableIn(repository, await lookAtRefs(repository), missed);
    const missing: LostRefs[] = [];
    for (const each of lost) {
      const lines = await mapFewAtOnce(MOST_AT_ONCE, each.lines, async (line) =>
        (await isReachable(line)) ? [] : line,
      );
      if (lines.flat().length) missing.push({ ...each, lines: lines.flat() });
    }
    all.set(repository, missing);
    if (!all.get(repository)?.length) all.delete(repository);
  }
  return all;
}

/**
 * Returns a test for the commits, tags and stashes that a repository has got during a short command: whether the
 * command has made them, and not the owner. In doubt they count as the owner's, so the owner is told if an agent
 * deletes them later.
 */
function ownWork(commands: Command[] = [], folder: string): (repository: string) => Promise<boolean> {
  // a script may run git too, but nothing tells whether it has
  const runsGit = commands.some(({ words }) => words.some(({ text }) => programName(text) === 'git'));
  // only Linux tells which other programs are at work
  if (!runsGit || process.platform !== 'linux') return async () => runsGit;
  const mayBeOthers = watchOthers(folder);
  return async (repository) => !(await mayBeOthers(repository));
}

async function watchRepository(
  found: string,
  origin: ActionOrigin,
  {
    kind,
    isOwn,
    checkout,
  }: { kind: string; isOwn(repository: string): Promise<boolean>; checkout: Checkout },
) {
  let repository = found;
  let before = await lookAtRefs(repository);
  if (!before.size) return undefined;
  const saved = await ensureSaved(repository, [...before.values()], origin, kind);
  for (const name of saved.owners.keys()) if (!before.has(name)) saved.owners.delete(name);
  for (const [name, line] of before) if (!saved.own.has(line)) saved.owners.set(name, line);
  const { times } = await timesOf(repository);
  const beganAt = performance.now();
  const placeNow = await follow(repository);
  return async (): Promise<LostRefs | undefined> => {
    repository = await placeNow();
    const earlier = before;
    const now = await lookAtRefs(repository);
    before = now;
    const known = new Set(earlier.values());
    const wasShort = performance.now() - beganAt < MOMENT_MS;
    const made = [...now.values()].filter((line) => !known.has(line));
    for (const line of wasShort && made.length && (await isOwn(repository)) ? made : []) {
      // an agent that wants to test something puts away the owner's uncommitted work with `git stash`
      if (isStash(line)) continue;
      saved.own.add(line);
      saved.lines.add(line);
    }
    const [isStill, isReachable] = [
      isStillIn(repository, now),
      isReachableIn(repository, now, earlier.values()),
    ];
    const lines: string[] = [];
    for (const name of earlier.keys()) {
      const line = saved.owners.get(name);
      if (!line || earlier.get(name) === now.get(name) || (await isStill(line))) continue;
      if (isStash(line) && (await isApplied(checkout, line.split(' ')[1] ?? '').catch(() => false))) {
        saved.owners.delete(name);
        continue;
      }
      lines.push(line);
      saved.owners.delete(name);
    }
    if (saved.point && (lines.length || (await timesOf(repository)).times !== times))
      await noteChanged([saved.point]);
    if (!lines.length) return undefined;
    const lost = { repository, point: saved.point, lines };
    await noteLost(lost, origin);
    const unreachable: string[] = [];
    for (const line of lines) if (!(await isReachable(line))) unreachable.push(line);
    return unreachable.length ? { ...lost, lines: unreachable } : undefined;
  };
}

/**
 * Returns a function that tells where a folder is now: an agent may rename the project around a repository. Further calls
 * give the same place, since an open folder would keep its disk from being removed. Only Linux tells.
 */
async function follow(folder: string): Promise<() => Promise<string>> {
  let place = folder;
  let handle = process.platform === 'linux' ? await open(folder, 'r').catch(() => undefined) : undefined;
  return async () => {
    const now = handle && (await readlink(`/proc/self/fd/${handle.fd}`).catch(() => ''));
    await handle?.close();
    handle = undefined;
    if (now && (await isThere(now)) && (await isOwnersWork(dirname(now)))) place = now;
    return place;
  };
}

/**
 * Notices when a command deletes or replaces a submodule's `.git` file. The commits are still in the outer repository
 * then, but the submodule no longer has them. Call this after `watchRepository`.
 */
function watchSubmodule(file: string, origin: ActionOrigin) {
  const saved = savedByRun.get(`${origin.run_id} ${commitsAround(dirname(file))}`);
  const lines = [...(saved?.owners.values() ?? [])].filter((line) => !isOthers(line));
  if (!lines.length) return undefined;
  let wasCutOff = false;
  return async (): Promise<LostRefs | undefined> => {
    const isCutOff = isFolder(dirname(file)) && (isFolder(file) || !(await isThere(file)));
    const isNew = isCutOff && !wasCutOff;
    wasCutOff = isCutOff;
    if (!isNew) return undefined;
    const holder = (await allPoints()).find(({ id, covered, folder, run_id }) => {
      const rel = covered && run_id === origin.run_id && pathBelow(folder, file);
      return rel && lookAt(savedCopy(id, rel))?.isFile();
    });
    if (holder) await noteChanged([holder.id]);
    const lost = { repository: file, point: holder?.id ?? '', lines };
    await noteLost(lost, origin);
    return lost;
  };
}

async function noteLost(lost: LostRefs, { conversation_id }: ActionOrigin) {
  const { owner_id = '' } = loadConfig();
  const folder = dirname(lost.repository);
  await noteChanges({ folder, owner_id, conversation_id, lost_refs: lost, files: [] });
}

/** Takes a restore point of the repository, unless an earlier one has all these branches, tags and stashes. */
async function ensureSaved(
  repository: string,
  lines: string[],
  origin: ActionOrigin,
  kind: string,
): Promise<SavedRefs> {
  const key = `${origin.run_id} ${repository}`;
  const known = savedByRun.get(key);
  const points = await allPoints();
  const isKept = !known?.point || points.some(({ id }) => id === known.point);
  if (known && isKept && lines.every((line) => known.lines.has(line))) return known;
  const own = known?.own ?? new Set<string>();
  const owners = known?.owners ?? new Map<string, string>();
  const refs: SavedRefs = { point: '', lines: new Set([...lines, ...own]), own, owners };
  remember(savedByRun, key, refs);
  const holders = points.filter(
    ({ covered, folder, run_id, only }) =>
      covered &&
      (only ? join(folder, only) === repository : run_id === origin.run_id && pathBelow(folder, repository)),
  );
  for (const { id, folder } of holders.slice(0, MOST_POINTS)) {
    const copy = savedCopy(id, pathBelow(folder, repository));
    const has = savedByCopy.get(copy) ?? (await linesIn(copy));
    remember(savedByCopy, copy, has);
    if (lines.every((line) => has.has(line) || own.has(line))) return Object.assign(refs, { point: id });
  }
  if (!enabled('checkpoints') || !(await isOwnersWork(repository))) return refs;
  const only = basename(repository);
  const point = await saveFolder(dirname(repository), origin, kind, { isOther: true, only }).catch(
    (failure: Error) => void console.error(`no restore point was taken: ${failure.message}`),
  );
  if (!point?.covered) return refs;
  remember(savedByCopy, savedCopy(point.id, only), new Set(lines));
  await noteUnchanged(point.id);
  return Object.assign(refs, { point: point.id });
}

/** The lines of `namedCommits` for a repository's copy in a restore point; none if the point lacks the repository. */
async function linesIn(copy: string): Promise<ReadonlySet<string>> {
  if (!(await isThere(join(copy, 'HEAD')))) return new Set();
  await makeWhole(copy);
  return new Set((await namedCommits(copy).catch((): NamedCommits => new Map())).values());
}

function remember<Value>(all: Map<string, Value>, key: string, value: Value) {
  all.delete(key);
  all.set(key, value);
  for (const oldest of all.keys()) if (all.size > MOST_REMEMBERED) all.delete(oldest);
}

/** The repository's `namedCommits`. Git is asked only if they may have changed since the last look. */
async function lookAtRefs(repository: string): Promise<NamedCommits> {
  const began = Date.now();
  const { times, newest } = await timesOf(repository);
  const known = looks.get(repository);
  if (known?.times === times) return known.refs;
  const refs = await namedCommits(repository).catch((): NamedCommits => new Map());
  // remembers this only if nothing has just changed: another change within the same step of the clock would leave the
  // same time
  if (newest < began - CLOCK_STEP_MS) remember(looks, repository, { refs, times });
  return refs;
}

/**
 * When the files and folders with a repository's branches, tags, stashes, settings and hooks were last changed. Uses
 * the system's change times, which a restore can't set back.
 */
async function timesOf(repository: string) {
  const folders = await refFolders(repository);
  const times: [place: string, ctimeMs: number][] = [];
  const others = ['packed-refs', 'reftable', join('logs', 'refs', 'stash'), 'HEAD', 'config', 'hooks'];
  for (const place of [...folders, ...others])
    times.push([place, lookAt(join(repository, place))?.ctimeMs ?? 0]);
  return { times: JSON.stringify(times), newest: Math.max(...times.map(([, time]) => time)) };
}

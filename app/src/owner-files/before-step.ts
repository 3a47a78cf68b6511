import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { access, constants, entriesOf, stat } from '../foundation/exact-names.ts';
import { isInside, pathBelow, realPath } from '../foundation/real-path.ts';
import { foldersChangedIn, mayFollowSettings } from '../permissions/changed-folders.ts';
import { commandsIn } from '../permissions/command-line.ts';
import { workFolderFor } from '../permissions/confinement.ts';
import { PROGRAM_KINDS } from '../permissions/kind-groups.ts';
import { writesNothing } from '../permissions/named-files.ts';
import { loadPolicy } from '../permissions/policy-file.ts';
import { holdsProtectedPlace, protectionOf } from '../permissions/protected-places.ts';
import { commitsAround } from '../permissions/repositories-around.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { DAY_MS } from '../shared/durations.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { MOST_NAMED, type Uncovered } from '../shared/records/restore.ts';
import { madeByTools } from './made-by-tools.ts';
import { includesOthersWork } from './agents-changes.ts';
import { realFolder } from './deleted-folder.ts';
import { saveNamed } from './named-by-command.ts';
import { needsOneName } from './open-files.ts';
import { allPoints, noteChanged } from './point-store.ts';
import { saveFolder, uncoveredBy } from './restore-points.ts';
import { foldersInSettings } from './settings-paths.ts';
import { watchStep } from './step-watch.ts';
import { callsSynchronizer } from './synchronized.ts';
import { copiedFolder, pickedPaths } from './work-places.ts';

const MOST_OTHERS = 20;
/** For so long a command may wait for copies of other folders than its work folder. */
const LONGEST_WAIT_MS = 120_000;
/** By then a server has started, and has changed its database if a new version needs that. */
const STARTED_MS = 30_000;
const SYSTEMS = /^\/(dev|sys|boot|lib\w*)(\/|$)/;
/** Hidden folders that never hold the owner's work: caches, which programs fill again, and recycle bins. */
const NO_WORK =
  /(^|[\\/])(\.?cache|caches|_cacache)([\\/]|$)|^(\.Trash|\.local[\\/]share[\\/]Trash)([\\/]|$)/i;
const IN_REPOSITORY = /[\\/]\.git([\\/].*)?$/;

/**
 * Takes restore points before an agent's action: of the work folder that holds `changedFolder`, of the folder of which
 * that is a private copy, of other folders in which the action's program plainly works or writes, and of those to which
 * only settings lead. If the action runs a program, these folders are watched until the returned function is called.
 */
export async function beforeStep(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  const { folder, original, others } = await foldersToSave(changedFolder, origin, request);
  const ends = await Promise.all([
    folder ? saveAndWatch(folder, origin, request) : undefined,
    original ? saveAndWatchElsewhere(original, origin, request) : undefined,
  ]);
  const saved: string[] = [];
  const until = performance.now() + LONGEST_WAIT_MS;
  // the restore point that was just taken may show that the work folder has too many files
  const isLarge = folder && (await isTooLarge(folder));
  const further = isLarge ? (await foldersToSave(changedFolder, origin, request)).others : others;
  for (const { path, isNamed } of further) {
    // a folder inside a saved one is saved with it. If the outer one was too large to be saved, it isn't in `saved`, so
    // at least those folders in it are saved that the command names
    if (saved.length >= MOST_OTHERS || saved.some((outer) => isWithin(path, outer))) continue;
    const watch = isNamed ? saveAndWatchElsewhere : saveAndWatch;
    const end = await watch(path, origin, request, { isOther: true, until });
    if (end) saved.push(path);
    ends.push(end);
  }
  const watched = ends.filter((end) => end !== undefined);
  return watched.length ? () => Promise.all(watched.map((end) => end())) : undefined;
}

/**
 * Takes restore points of all work folders before an agent gets the owner's keyboard and mouse: it may change anything
 * there in the owner's programs. The folders are watched until the returned function is called.
 */
export async function beforeControl(origin: ActionOrigin) {
  const open = loadPolicy().folders.map(({ path }) => path);
  const found = await Promise.all([...pickedPaths(origin), copiedFolder(origin), ...open].map(realFolder));
  const folders = [...new Set(found.filter(Boolean))];
  const outermost = folders.filter((one) => !folders.some((other) => pathBelow(other, one)));
  const request = { kind: 'control_session', agent_id: origin.agent_id };
  const ends = await Promise.all(outermost.map((folder) => saveAndWatch(folder, origin, request)));
  return () => Promise.all(ends.map((end) => end?.()));
}

/** The files, if any, that restore points of `beforeStep` will lack. The owner sees them before allowing the action. */
export async function uncoveredBefore(
  changedFolder: string,
  origin: ActionOrigin,
  request: PolicyRequest,
): Promise<Uncovered | undefined> {
  const { folder, large, original, others } = await foldersToSave(changedFolder, origin, request);
  const found = [
    large ? { names: [], count: 0, more: true as const } : folder && (await uncoveredBy(folder, origin)),
  ];
  const paths = others.map(({ path }) => path);
  const outermost = paths.filter(
    (other, index) => !paths.slice(0, index).some((one) => isWithin(other, one)),
  );
  for (const other of [original, ...outermost.slice(0, MOST_OTHERS)].filter(Boolean)) {
    const lacking = await uncoveredBy(other, origin, { isOther: other !== original });
    found.push(lacking && { ...lacking, names: lacking.names.map((name) => join(other, name)) });
  }
  const lacks = found.filter((each) => typeof each === 'object');
  if (lacks.length < 2) return lacks[0];
  const count = lacks.reduce((sum, each) => sum + each.count, 0);
  const names = lacks.flatMap((each) => each.names).slice(0, MOST_NAMED);
  return { names, count, ...(lacks.some(({ more }) => more) && { more: true }) };
}

/**
 * The real paths of the folders of which restore points are taken before an action, as far as they have room for them.
 * `folder` and `original` are empty if there are none. `large` is a work folder with too many files to be compared: only
 * the folders below it in which the action's program works are saved then.
 */
export async function foldersToSave(changedFolder: string, origin: ActionOrigin, request: PolicyRequest) {
  const found = await realFolder(workFolderFor(changedFolder, request.place));
  const [folder, large] = found && (await isTooLarge(found)) ? ['', found] : [found, ''];
  const original = await originalFolder(origin, request);
  const others = await otherFolders(changedFolder, [folder, original], request, large);
  return { folder, large, original, others };
}

/** Whether a work folder had too many files when its latest restore point was taken. After a day, another one is taken. */
async function isTooLarge(folder: string): Promise<boolean> {
  const latest = (await allPoints()).find(
    (point) => point.folder === folder && !point.only && !point.is_other,
  );
  return latest?.excluded_complete === false && Date.now() - latest.at_ms < DAY_MS;
}

async function saveAndWatch(
  folder: string,
  origin: ActionOrigin,
  request: PolicyRequest,
  { isOther = false, worksElsewhere = false, until = Infinity } = {},
) {
  const { kind, goes_on, command, cwd = folder } = request;
  const beganAt = Date.now();
  async function save(again = false) {
    const point = await saveFolder(folder, origin, kind, { again, isOther, until }).catch(
      (failure: Error) => void console.error(`no restore point was taken: ${failure.message}`),
    );
    if (point && mayWrite(request))
      await saveNamed(point.id, request).catch((failure: Error) =>
        console.error(`what a command names was not saved: ${failure.message}`),
      );
    return point;
  }
  const point = await save();
  if (point && !PROGRAM_KINDS.has(kind)) await noteChanged([point.id]);
  if (!PROGRAM_KINDS.has(kind) || point?.uncovered?.more || (isOther && !point)) return undefined;
  const { owner_id = '' } = loadConfig();
  const who = {
    owner_id,
    conversation_id: origin.conversation_id,
    run_id: origin.run_id,
    goesOn: goes_on,
    worksElsewhere,
    worksInCopy: worksElsewhere && !isOther,
    needsOneName: needsOneName(command, cwd),
    bringsOthersWork: kind === 'control_session' || callsSynchronizer(command, cwd),
  };
  const isNew = point && point.at_ms >= beganAt;
  return watchStep(folder, who, point && { ...point, isNew }, async ({ files, hasMore }) => {
    // if the restore point is from an earlier action and the owner has worked in the folder since, takes another one,
    // except of a folder with too many files to be saved
    const isOlder = point && point.at_ms < beganAt && (point.covered || !point.uncovered?.more);
    // not of a folder of which the program works in a copy: the owner works there all the time, and `watchStep` keeps
    // copies of the changed files in any case
    const isWorked =
      isOlder && !who.worksInCopy && (hasMore || (await includesOthersWork(folder, files, point.at_ms)));
    return isWorked ? save(true) : undefined;
  });
}

/** Whether the action runs a program that may write somewhere. */
export const mayWrite = ({ kind, command, access: rights }: PolicyRequest) =>
  PROGRAM_KINDS.has(kind) &&
  rights !== 'read' &&
  (command === undefined || !commandsIn(command).every(writesNothing));

/**
 * If the action's program may write, and its conversation works in a private copy, the real path of the owner's folder
 * of which that is a copy; else empty. The copy has the folder's settings, and these may name a database or uploads by
 * their full paths: the program then changes the owner's own.
 */
const originalFolder = async (origin: ActionOrigin, request: PolicyRequest) =>
  mayWrite(request) ? realFolder(copiedFolder(origin)) : '';

/**
 * Like `saveAndWatch`, for a folder that the program may only change because settings lead there. A server may run for
 * days, while the owner works in this folder. So a program in the background is only watched while it starts, or longer
 * if it then uses the folder.
 */
async function saveAndWatchElsewhere(
  folder: string,
  origin: ActionOrigin,
  request: PolicyRequest,
  { isOther = false, until = Infinity } = {},
) {
  const { goes_on, ...inForeground } = request;
  const end = await saveAndWatch(folder, origin, inForeground, { isOther, until, worksElsewhere: true });
  if (!goes_on || !end) return end;
  setTimeout(() => void end().catch(console.error), STARTED_MS).unref();
  return undefined;
}

/**
 * Further folders of the owner that a program may change, by their real paths: first those in which it plainly works or
 * writes, then those that are only named in settings (`isNamed`), in both the outer ones first. `saved` are the folders
 * that are saved in any case.
 */
async function otherFolders(changedFolder: string, saved: string[], request: PolicyRequest, large: string) {
  const { kind, command, cwd = changedFolder, access: rights, place } = request;
  if (!PROGRAM_KINDS.has(kind) || rights === 'read') return [];
  // a command line may only read there
  const startedIn = command === undefined || (large && mayWrite(request)) ? [changedFolder] : [];
  const worksIn = [...startedIn, ...foldersChangedIn({ ...request, cwd })];
  const found = new Map<string, { path: string; isNamed: boolean }>();
  async function add(paths: string[], isNamed: boolean) {
    for (const path of paths) {
      const around = await realFolder(workFolderFor(path, place));
      const inWorkFolder = around && !(await isTooLarge(around)) ? around : '';
      const folder = inWorkFolder || (await realFolder(path.replace(IN_REPOSITORY, '')));
      if (!folder || found.has(folder) || saved.some((outer) => outer && isWithin(folder, outer))) continue;
      if (await isTooLarge(folder)) continue;
      // a repository isn't saved file by file: a restore would lose commits on which the owner's later ones build, see
      // `lost-refs.ts`
      const commits = !inWorkFolder && commitsAround(folder);
      if (commits && isWithin(folder, commits)) continue;
      if (inWorkFolder || (await isOwnersWork(folder))) found.set(folder, { path: folder, isNamed });
    }
  }
  await add(worksIn, false);
  const owners = [...saved.filter(Boolean), ...found.keys()];
  const followsSettings = command === undefined || mayFollowSettings(command);
  for (const path of followsSettings ? new Set([changedFolder, ...worksIn]) : []) {
    const folder = await realFolder(path);
    const outer = folder && owners.find((each) => isWithin(folder, each));
    if (outer) await add(await foldersInSettings(folder, outer), true);
  }
  return [...found.values()].sort(
    (a, b) => Number(a.isNamed) - Number(b.isNamed) || a.path.length - b.path.length,
  );
}

const isWithin = (folder: string, other: string) => folder === other || Boolean(pathBelow(other, folder));

/**
 * Whether a folder may hold the owner's work. False for the whole home folder, the system's folders, and hidden folders
 * with keys or passwords. Other hidden folders count, since mail and photo programs keep their data there.
 */
export async function isOwnersWork(folder: string): Promise<boolean> {
  const below = pathBelow(realPath(homedir()), folder);
  const isHidden = /^\.|[\\/]\./.test(below);
  if (isHidden && (NO_WORK.test(below) || holdsProtectedPlace(folder))) return false;
  if (folder === dirname(folder) || SYSTEMS.test(folder) || protectionOf(folder)) return false;
  if ([homedir(), tmpdir()].some((place) => isInside(place, folder))) return false;
  try {
    // a folder that belongs to the owner's account counts even if write-protected: a command can lift the protection
    if ((await stat(folder)).uid !== process.getuid?.()) await access(folder, constants.W_OK);
    const beside = await entriesOf(dirname(folder));
    const files = beside.filter(({ isFolder }) => !isFolder).map(({ name }) => name);
    return madeByTools(basename(folder), files) !== 'yes';
  } catch {
    return false;
  }
}

/**
 * Nobody tells what a command or a program changes, so its folder is looked at before and after it.
 *
 * Before a command runs, a restore point holds what no tool can make again (`coverage.ts`, `made-by-tools.ts`); the
 * card names what there was no room for. The look before is on the disk, so that the next start can compare it after a
 * kill. What a command leaves running is watched until it ends. A restore and an undo leave alone what somebody else
 * has changed since, or ask about it by name (`restore-plan.ts`). Files that only make sense together, such as those of
 * a database server, are saved and put back all or none (`wholes.ts`).
 */
import { dirname, join } from 'node:path';
import { copyWithTime } from '../foundation/atomic-write.ts';
import { mkdir } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isFolder } from '../foundation/file-errors.ts';
import { leftovers, type Note } from '../foundation/leftovers.ts';
import { writtenByOthers } from '../foundation/other-accounts.ts';
import { processGroups } from '../foundation/process-tree.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { makeTurns } from '../foundation/turns.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { isDatabase } from './databases.ts';
import { withFoldersOpen } from './folder-looks.ts';
import { foldersAbove, isSince, survey, type SurveyedFile, type SurveyedLink } from './folder-survey.ts';
import { laterCopy, savedCopy } from './point-store.ts';
import {
  hasLeftRunning,
  othersAreIn,
  writtenSoFar,
  type WrittenSoFar,
} from '../foundation/programs-there.ts';
import {
  isSameState,
  noteChanges,
  stateNow,
  statesOf,
  type FileChange,
  type FileState,
  type StepChanges,
} from './step-changes.ts';

/** Nobody saves a file of their own while a command runs that briefly. */
const MOMENT_MS = 2000;
/** After a longer pause between two steps the next one begins afresh. */
const REMEMBERED_MS = 15 * 60_000;
/** A large folder takes a moment to note. */
const NOTED_MS = 1000;
/** Between two looks whether somebody else is in the folder. Few come and go sooner. */
const VISIT_MS = 5000;
/** Between two looks whether what a command has left running has ended. */
const LEFT_RUNNING_MS = 5000;
const MOST_KEPT_BYTES = 200 * 1024 * 1024;
/** Of files that are compared at once; the other file threads are for the windows. */
const MOST_COMPARED = 3;

interface Step {
  owner_id: string;
  conversation_id: string;
  /** The restore point before it; empty without one. */
  point: string;
  beganAt: number;
  /** When it began. No note keeps it: after a kill nobody can tell who was there. */
  before: WrittenSoFar;
  /** Somebody else was in the folder at some time, and may have gone again. */
  sawOthers?: true;
  /** It has ended, and what it left running may change files for hours. */
  hasEnded?: true;
}

/** A folder in which programs work, or did a moment ago. */
interface Watched {
  folder: string;
  /** As they were at the last look. */
  files: Map<string, FileState>;
  /** When that began, in milliseconds since 1970. */
  seenAt: number;
  /** Folders that no look enters. */
  remade: string[];
  repositories: string[];
  /** By their paths: where they lead. */
  links: Map<string, string>;
  running: Set<Step>;
  /** Versions that are younger than the restore point. The next step may destroy them. */
  kept: Map<string, { state: FileState; path: string }>;
  keptBytes: number;
  /** Nobody saw when the programs ended. */
  wasKilled?: true;
  forgetting?: NodeJS.Timeout;
  /** On the disk while programs run there. */
  note?: Note<NotedLook>;
  noting?: NodeJS.Timeout | undefined;
}

interface NotedLook extends Pick<Watched, 'folder' | 'remade'> {
  repositories?: string[];
  links?: [string, string][];
  seenAt?: number;
  files: [string, FileState][];
  running: Step[];
  kept: [string, { state: FileState; path: string }][];
}

/** By the folder's real path. */
const watched = new Map<string, Watched>();
const turns = makeTurns();

const looks = leftovers<NotedLook>('step-look', compareAfterKill);

/** The last looks at folders in which programs worked when the app was killed, or when the folder went away. */
export const stepLooks = {
  async clear() {
    await turns.take([''], looks.clear);
    const unseen = [...watched.values()].filter(({ wasKilled }) => wasKilled);
    await Promise.all(unseen.map((it) => turns.take([it.folder], async () => void (await lookAgain(it)))));
  },
};

/** A program is about to work in the folder, which is a real path. Call the answer when it has ended. */
export async function watchStep(
  folder: string,
  who: Pick<Step, 'owner_id' | 'conversation_id'>,
  point?: { id: string; at_ms: number },
): Promise<() => Promise<void>> {
  await stepLooks.clear();
  const step = { ...who, point: point?.id ?? '', beganAt: Date.now(), before: await writtenSoFar() };
  await turns.take([folder], () => begin(folder, step, point?.at_ms));
  const visits = setInterval(() => void lookForOthers(folder, step), VISIT_MS).unref();
  return () => {
    clearInterval(visits);
    return turns.take([folder], () => end(folder, step));
  };
}

async function lookForOthers(folder: string, step: Step) {
  const { beganAt: since, before } = step;
  if (!step.sawOthers && (await othersAreIn(folder, [], { since, before }))) step.sawOthers = true;
}

/** Notes what programs that still run have changed so far: those of one conversation, or all. */
export async function catchUp(conversation?: string) {
  await stepLooks.clear();
  const isWanted = ({ conversation_id }: Step) => !conversation || conversation_id === conversation;
  await Promise.all(
    [...watched.values()].map((it) =>
      turns.take([it.folder], async () => void ([...it.running].some(isWanted) && (await lookAgain(it)))),
    ),
  );
}

/** The app itself wrote there, for an agent or the owner. No running program gets that for its own. */
export async function sawWrite(place: string) {
  for (const it of watched.values()) {
    const rel = it.running.size ? pathBelow(it.folder, place) : '';
    if (!rel) continue;
    setState(it.files, rel, await stateNow(place));
    noteLookSoon(it);
  }
}

async function begin(folder: string, step: Step, pointAt = Infinity) {
  const known = watched.get(folder);
  clearTimeout(known?.forgetting);
  const it = known ?? (await firstLook(folder));
  watched.set(folder, it);
  const younger = known
    ? await lookAgain(known)
    : [...it.files].flatMap(([rel, now]) => (now && now.mtimeMs > pointAt ? { rel, now } : []));
  if (step.point) await keepVersions(it, step.point, younger);
  it.running.add(step);
  noteLook(it);
}

function noteLook(it: Watched) {
  clearTimeout(it.noting);
  it.noting = undefined;
  const { folder, remade, repositories, seenAt } = it;
  const look = {
    folder,
    remade,
    repositories,
    seenAt,
    links: [...it.links],
    files: [...it.files],
    running: [...it.running],
    kept: [...it.kept],
  };
  if (it.note) it.note.write(look);
  else it.note = looks.note(look);
}

function noteLookSoon(it: Watched) {
  it.noting ??= setTimeout(noteLook, NOTED_MS, it).unref();
}

function dropLook(it: Watched) {
  clearTimeout(it.noting);
  it.noting = undefined;
  it.note?.drop();
  delete it.note;
}

/** Until now the programs may have gone on. Whatever differs may as well be the owner's. */
async function compareAfterKill({ files, links, running, kept, ...look }: NotedLook) {
  await processGroups.clear();
  if (!isFolder(look.folder)) return;
  const last = {
    repositories: [],
    seenAt: Infinity,
    ...look,
    files: new Map(files),
    links: new Map(links),
    running: new Set(running),
    kept: new Map(kept),
  };
  await lookAgain({ ...last, keptBytes: 0, wasKilled: true });
}

async function end(folder: string, step: Step) {
  const it = watched.get(folder);
  if (!it) return;
  if (!isFolder(folder)) return void (it.wasKilled = true); // renamed, or on a disk that was taken out
  if (!step.hasEnded) await lookAgain(it);
  if (await hasLeftRunning(folder, step.before)) {
    step.hasEnded = true;
    const again = () => turns.take([folder], () => end(folder, step)).catch(console.error);
    setTimeout(() => void again(), LEFT_RUNNING_MS).unref();
    return;
  }
  if (step.hasEnded) await lookAgain(it);
  it.running.delete(step);
  if (it.running.size) return noteLook(it);
  dropLook(it);
  it.forgetting = setTimeout(() => watched.delete(folder), REMEMBERED_MS);
  it.forgetting.unref();
}

async function firstLook(folder: string): Promise<Watched> {
  const seenAt = Date.now();
  const { files, links, remade, repositories } = await survey(folder, { entersHistory: false });
  return {
    folder,
    files: await statesOf(folder, files),
    seenAt,
    remade,
    repositories,
    links: targetsOf(links),
    running: new Set(),
    kept: new Map(),
    keptBytes: 0,
  };
}

/** Answers what has changed since the last look, and notes it for the programs that ran meanwhile. */
function lookAgain(it: Watched): Promise<FileChange[]> {
  const known = ['', ...foldersAbove(it.files.keys())];
  return withFoldersOpen(it.folder, known, () => lookIntoAll(it));
}

async function lookIntoAll(it: Watched): Promise<FileChange[]> {
  if (!isFolder(it.folder)) return [];
  const earlier = { files: it.files.keys(), remade: it.remade, repositories: it.repositories };
  const seenAt = Date.now();
  const found = await survey(it.folder, { earlier, entersHistory: false });
  const files = await statesOf(it.folder, found.files);
  const changes: FileChange[] = [];
  for (const [rel, now] of files) {
    const was = it.files.get(rel) ?? null;
    if (!isSameState(was, now)) changes.push({ rel, was, now });
  }
  changes.push(...(await rewrittenAmong(found.files, it)));
  // of a folder with too many files only a part was seen
  for (const [rel, was] of found.complete ? it.files : [])
    if (!files.has(rel)) changes.push({ rel, was, now: null });
  const made = found.repositories.filter((rel) => !it.repositories.includes(rel));
  const links = targetsOf(found.links);
  const madeLinks = [...links].filter(([rel, target]) => it.links.get(rel) !== target);
  Object.assign(it, { files, links, seenAt, remade: found.remade, repositories: found.repositories });
  if (changes.length || made.length || madeLinks.length || !found.complete)
    for (const step of it.running)
      await noteFor(step, it, changes, {
        ...(made.length && { repositories: made }),
        ...(madeLinks.length && { links: madeLinks }),
        ...(!found.complete && { unseen: true }),
      });
  if (it.wasKilled) {
    it.running.clear();
    delete it.wasKilled;
    dropLook(it);
  } else if (changes.length && it.note) noteLookSoon(it);
  return changes;
}

const targetsOf = (links: SurveyedLink[]) => new Map(links.map(({ rel, target }) => [rel, target]));

/** Programs that tidy up photos change them and keep their size and time. Only the bytes tell, where an earlier version is kept. */
async function rewrittenAmong(files: SurveyedFile[], it: Watched): Promise<FileChange[]> {
  const rewritten: FileChange[] = [];
  const points = [...new Set([...it.running].map(({ point }) => point))];
  await fewAtOnce(MOST_COMPARED, points.length ? files : [], async ({ rel, ctimeMs, ...facts }) => {
    const was = it.files.get(rel);
    if (!was || !isSince({ at_ms: it.seenAt }, ctimeMs) || !isSameState(was, facts)) return;
    for (const point of points) {
      const earlier = await keptVersion(it, point, { rel, was });
      if (!earlier) continue;
      const now = await sha256File(join(it.folder, rel)); // empty where nobody may read it
      if (now && now !== (await sha256File(earlier))) rewritten.push({ rel, was, now: was });
      return;
    }
  });
  return rewritten;
}

async function noteFor(
  { owner_id, conversation_id, point, beganAt, before, sawOthers, hasEnded }: Step,
  it: Watched,
  changes: FileChange[],
  more: Pick<StepChanges, 'repositories' | 'links' | 'unseen'>,
) {
  const files = [];
  for (const change of changes) {
    const earlier = await keptVersion(it, point, change);
    files.push({ ...change, ...(earlier && { earlier }) });
  }
  const isOthers = (step: Step) => step.conversation_id !== conversation_id;
  const places = changes.map(({ rel }) => join(it.folder, rel));
  const beside =
    it.wasKilled ||
    hasEnded ||
    sawOthers ||
    [...it.running].some(isOthers) ||
    (Date.now() - beganAt > MOMENT_MS && (await othersAreIn(it.folder, places, { since: beganAt, before })));
  const written = files.flatMap(({ rel, was, now }) =>
    now ? { path: join(it.folder, rel), isNew: !was } : [],
  );
  const others = beside ? new Set<string>() : await writtenByOthers(written, before);
  const isTheirs = ({ rel }: FileChange) => others.has(join(it.folder, rel));
  const who = { folder: it.folder, owner_id, conversation_id };
  if (others.size) await noteChanges({ ...who, beside: true, files: files.filter(isTheirs) });
  const own = files.filter((file) => !isTheirs(file));
  await noteChanges({ ...who, ...(beside && { beside }), ...more, files: own });
}

async function keptVersion(
  { kept }: Watched,
  point: string,
  { rel, was }: Pick<FileChange, 'rel' | 'was'>,
): Promise<string> {
  if (!was) return '';
  const younger = kept.get(rel);
  if (younger && isSameState(younger.state, was)) return younger.path;
  const saved = point && savedCopy(point, rel);
  return saved && isSameState(await stateNow(saved), was) ? saved : '';
}

/** Where one can't be copied, the step runs all the same: the list then says that there is no earlier version. */
async function keepVersions(it: Watched, point: string, files: Pick<FileChange, 'rel' | 'now'>[]) {
  for (const { rel, now } of files) {
    if (!now || it.keptBytes + now.size > MOST_KEPT_BYTES) continue;
    const path = laterCopy(point);
    if (await isDatabase(join(it.folder, rel))) continue; // a plain copy of one in use is worth nothing
    try {
      await mkdir(dirname(path), { recursive: true });
      await copyWithTime(join(it.folder, rel), path);
      it.kept.set(rel, { state: now, path });
      it.keptBytes += now.size;
    } catch (failure) {
      console.error(`a version of ${rel} was not kept: ${(failure as Error).message}`);
    }
  }
}

function setState(files: Watched['files'], rel: string, state: FileState) {
  if (state) files.set(rel, state);
  else files.delete(rel);
}

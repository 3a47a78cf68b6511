/** Tells the owner's changes from those of agents. Changes by this app count as an agent's. */
import type { Stats } from 'node:fs';
import { join } from 'node:path';
import { lstat } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { isFolder, isThere } from '../foundation/file-errors.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { ActivityRow } from '../shared/records/activity.ts';
import { BROUGHT, newestRows } from './activity-log.ts';
import { isByOwner } from './agents-changes.ts';
import { holdsNothing, isDatabase, NEW_ROWS } from './databases.ts';
import { type Version, versionAmong, isUnknown } from './file-versions.ts';
import { repositoryAmong } from './folder-survey.ts';
import { placesOfHeld } from './files-in-use.ts';
import { gitFolderOf } from './git-history.ts';
import { heldFacts } from './held-files.ts';
import { markAt, modeIn, modeOfNewFiles, savedMark } from './marks.ts';
import { showsNoMore } from './other-owners.ts';
import { isOfUndo, type Saved } from './point-store.ts';
import { hooksAndInfo } from './repositories.ts';
import { lastMoveOfRefs } from './repository-marks.ts';
import {
  changesSince,
  isSameState,
  stateNow,
  stateOfFile,
  type FileChange,
  type HeldFile,
  type StepChanges,
} from './step-changes.ts';
import { catchUp } from './step-watch.ts';

const MODE = 0o7777;

const PERMISSIONS = 0o777;

/** One recorded change of a file from one version to the next. */
interface Change {
  at: number;
  was: Version;
  now: Version;
  /** Somebody else than the agent may have made this change. */
  beside: boolean;
  /** The owner restored the file or undid a change to it. */
  isBack: boolean;
  /** The owner chose this version by a restore. */
  isChosen?: boolean;
  /** Set if the owner undid a change to this file by itself. */
  undone?: FileChange['undone'] | undefined;
  /** The file was deleted or replaced while a program had it open; see `FileChange`. */
  wasOpen?: true | undefined;
  /** See `FileChange`. */
  rest?: string | undefined;
  held?: Pick<HeldFile, 'path' | 'wasClosed'> | undefined;
  /** See `FileChange`. */
  replacedAt?: number;
  /** The version that the change replaced was written by the app itself; see `FileChange`. */
  wasWritten?: true | undefined;
  /** See `FileChange`. */
  mode?: number | undefined;
}

export interface OwnersWork extends Pick<
  Version,
  'yours' | 'isUndone' | 'deleted' | 'isUnsure' | 'owners' | 'isMixed'
> {
  /**
   * Copies of all work that the owner did under this name after the restore point and that agents then changed, deleted
   * or only moved away.
   */
  moved?: string[];
  /**
   * Copies of the files that agents deleted before the owner made another one under the same name: a scanner, for
   * example, numbers its files anew.
   */
  displaced?: string[];
  /**
   * Copies with what a program wrote to the file after agents had deleted or replaced it. They may lack the rest, or the
   * owner may have worked in the new file since.
   */
  rests?: string[];
  /**
   * A copy of an earlier version that the owner may want too, beside the file that has the name now. An agent had
   * changed that version before the owner went on with it, or it isn't certain that an agent deleted it.
   */
  earlier?: string;
  /**
   * The owner's program had the file open when an agent's program began, and closed it before the agent's program
   * ended.
   */
  wasClosed?: boolean;
}

type JudgedByMark = Pick<OwnersWork, 'yours' | 'owners'>;

export interface OwnersChanges {
  /**
   * Whether a file contains work that the owner did after `since`, even if an agent has changed the file afterwards. If
   * an agent has deleted that work, `deleted` is the place of a copy. `saved` is the file's copy from the time `since`;
   * empty for a new file. Set `isMarked` for links, folders and whatever else is compared by its marks (`marks.ts`),
   * and `isGone` if the path now leads through a link, to another file.
   */
  of(place: string, saved: string, how?: { isMarked?: boolean; isGone?: boolean }): Promise<OwnersWork>;
  /**
   * Whether the owner has worked in a repository that an agent has begun or moved since the restore point: has committed
   * or staged something or changed its branches (`hasCommits`), or only its settings or hooks.
   */
  inRepository(place: string): Promise<Pick<OwnersWork, 'yours'> & { hasCommits?: true }>;
  /**
   * The mode that the owner has given a file since its copy `saved` was made, so that others can't read it, or so that
   * it can be run. Undefined if an agent has set the present mode, or if nothing is known.
   */
  ownMode(place: string, saved: string): Promise<number | undefined>;
  /** Whether a file had the content of one of these copies before agents or the owner's undo changed it. */
  hadContentOf(copies: string[], place: string): Promise<boolean>;
  /** The version of a file that an agent has left. Undefined if an undo or a restore has changed the file since. */
  leftByAgents(place: string): Version | undefined;
  /**
   * Maps the old paths of files that agents' programs moved away and that somebody else has deleted or moved since to the
   * ids of the files themselves (`idOfFile`).
   */
  goneAfterMove: ReadonlyMap<string, string>;
  /** All files of which changes are recorded. */
  changed: string[];
  /** The files whose last recorded change was a deletion. */
  gone: string[];
  /** Files that agents' programs have replaced with hard links to equal files: see `joined-files.ts`. */
  joined: string[];
  /**
   * The files that an agent's program or a restore has `Retouched`, with the time of the last such change. `beside`: it may
   * be somebody else's.
   */
  retouched: ReadonlyMap<string, { ctimeMs: number; beside: boolean }>;
}

/**
 * Finds the owner's changes since a restore point. If some program's changes weren't recorded, any file may contain the
 * owner's work; if the whole folder is gone, none does.
 */
export async function ownersChanges({ point, folder }: Saved): Promise<OwnersChanges> {
  const since = point.at_ms;
  await catchUp();
  const isBelow = (path: string) => Boolean(pathBelow(folder, path));
  /** What agents have done for another account counts like other people's work, which nothing here records. */
  const isOfOwner = ({ owner_id }: { owner_id?: string }) =>
    !owner_id || !point.owner_id || owner_id === point.owner_id;
  const steps = await changesSince(
    since,
    (step) =>
      isOfOwner(step) &&
      (step.folder === folder || isBelow(step.folder) || Boolean(pathBelow(step.folder, folder))),
  );
  const isGone = !isFolder(folder);
  if (isGone || steps.some(({ unseen }) => unseen))
    return {
      of: async () => (isGone ? {} : { yours: 'maybe' }),
      inRepository: async () => (isGone ? {} : { yours: 'maybe' }),
      ownMode: async () => undefined,
      hadContentOf: async () => false,
      leftByAgents: () => undefined,
      goneAfterMove: new Map(),
      changed: [],
      gone: [],
      joined: [],
      retouched: new Map(),
    };

  /** Whether the owner chose what is there now by another restore than the one that `point` undoes. */
  const isChosen = ({ restored = 0 }: StepChanges) => restored > (isOfUndo(point) ? since : 0);
  const changes = new Map<string, Change[]>();
  const note = (place: string, change: Change) => changes.set(place, [...(changes.get(place) ?? []), change]);
  for (const step of steps) {
    const { folder: place, at, beside = false, files } = step;
    /** The changes at the old places of files that the program may have moved, by the ids of the files themselves. */
    const left = new Map(files.map((file) => [file.was?.id, file]));
    for (const { rel, was, now, earlier, ...how } of files) {
      const from = now?.ctimeMs && !was ? left.get(now.id) : undefined;
      const copy = from && isSameState(from.was, now) ? from.earlier : undefined;
      const versions = { was: { state: was, copy: earlier }, now: { state: now, copy } };
      const back = { isBack: isByOwner(step), isChosen: isChosen(step) };
      note(join(place, rel), { at, ...versions, beside, ...back, ...how });
    }
  }
  // a write in the same millisecond came before the restore point, since agents wait until that is taken
  const isWrite = (row: ActivityRow) =>
    isOfOwner(row) && Date.parse(row.at) > since && isBelow(row.resolved_path ?? '');
  for (const row of await newestRows(Infinity, isWrite)) {
    const { resolved_path = '', sha256_before, sha256_after = '', backup_path } = row;
    const { created_new, removed, answer, is_redo } = row;
    const at = Date.parse(row.at);
    // a new file that was brought from a private copy is recorded in `steps` too, with its old time
    const isNoted = changes
      .get(resolved_path)
      ?.some(({ was, now, ...step }) => !was.state && now.state && step.at <= at);
    if (created_new && answer === BROUGHT && isNoted) continue;
    // so is what came back when the owner took an undo back, but without its digest
    const back = changes
      .get(resolved_path)
      ?.findLast((step) => is_redo && step.isBack && step.now.state && step.at <= at);
    if (back) {
      back.now = { ...back.now, digest: sha256_after };
      continue;
    }
    const was = created_new ? { state: null } : { digest: sha256_before, copy: backup_path };
    const isUndo = answer === 'undo';
    const mode = created_new && !isUndo ? await modeOfNewFiles() : undefined;
    const isUndone = isUndo && !is_redo;
    const how = { beside: false, isBack: isUndo, ...(isUndone && { undone: true as const }), mode };
    note(resolved_path, { at, was, now: removed ? { state: null } : { digest: sha256_after }, ...how });
  }

  const marks = new Map<string, { mark: string; was: string; copy: string; step: StepChanges }[]>();
  for (const step of steps) {
    for (const [rel, mark, was = '', copy = ''] of step.marks ?? []) {
      const place = join(step.folder, rel);
      marks.set(place, [...(marks.get(place) ?? []), { mark, was, copy, step }]);
    }
  }

  const repositoryOf = repositoryAmong(point.repositories);
  /**
   * Whether the owner has changed a link, folder, permission or repository file, judged by its marks (`marks.ts`). If
   * an agent has changed a repository's file after the owner, `owners` is the path of a copy of the owner's version.
   */
  async function byMark(
    place: string,
    isInRepository = Boolean(repositoryOf(pathBelow(folder, place))),
  ): Promise<JudgedByMark> {
    const rel = pathBelow(folder, place);
    const digest = isInRepository && (await sha256File(place));
    if (digest && changes.get(place)?.some(({ now }) => now.digest === digest)) return {};
    const known = new Map<string, JudgedByMark>([[await savedMark(point, rel, isInRepository), {}]]);
    for (const { mark, was, copy, step } of marks.get(place) ?? []) {
      if (was && !known.has(was)) known.set(was, { yours: 'yes' });
      const { yours, owners = copy } = known.get(was) ?? {};
      if (isByOwner(step)) known.set(mark, known.get(mark) ?? (isChosen(step) ? { yours: 'yes' } : {}));
      else if (yours) known.set(mark, { yours, ...(yours === 'yes' && { owners }) });
      else known.set(mark, step.beside ? { yours: 'maybe' } : {});
    }
    return known.get(await markAt(folder, rel, isInRepository)) ?? { yours: 'yes' };
  }

  async function inRepository(path: string): ReturnType<OwnersChanges['inRepository']> {
    const place = await gitFolderOf(path);
    const checkout = await byMark(join(place, 'HEAD'), true);
    if (checkout.yours) return { yours: checkout.yours, hasCommits: true };
    // a branch, tag or stash may be new, or somebody may have sent commits from elsewhere
    const last = await lastMoveOfRefs(place);
    const isAgents = steps.some(({ began = Infinity, at }) => began <= last && last <= at);
    if (last > since && !isAgents) return { yours: 'maybe', hasCommits: true };
    for (const name of ['config', ...(await hooksAndInfo(place))]) {
      const { yours } = await byMark(join(place, name), true);
      if (yours) return { yours };
    }
    return {};
  }

  const facts = new Map<string, Stats | undefined>();
  /** Looks at a file anew. Undefined also if its folder can no longer be read. */
  async function lookAt(path: string) {
    const found = await lstat(path).catch(() => undefined);
    facts.set(path, found);
    return found;
  }
  /**
   * The facts about a path from its latest look. They suffice for copies, and for files of which only the mode is
   * needed.
   */
  const knownOf = async (path: string) => (facts.has(path) ? facts.get(path) : lookAt(path));

  const inOrder = (place: string) => (changes.get(place) ?? []).sort((a, b) => a.at - b.at);
  async function of(
    place: string,
    saved: string,
    { isMarked = false, isGone = false } = {},
  ): Promise<OwnersWork> {
    const there = isGone ? undefined : await lookAt(place);
    const found = there?.isFile() ? there : undefined;
    if (isMarked || (there && !found)) {
      const work = await byMark(place);
      const { yours } = work;
      // in repositories, the marks also tell what a file contains, so nothing else is compared
      if (repositoryOf(pathBelow(folder, place))) return work;
      // if an agent has put a file where a link was, the file's mark doesn't tell whether the owner has written into it
      if (!yours && found && !(await isThere(saved))) return { yours: (await of(place, '')).yours };
      // if an agent has put a link where a file was, the link's mark doesn't tell whether the owner had deleted the
      // file before
      if (yours || found || !there) return { yours };
    }
    const copy = saved ? await knownOf(saved) : undefined;
    const state = copy?.isFile() ? await stateOfFile(saved, copy) : null;
    const known: Version[] = [saved ? { state, copy: saved } : { state }];
    const replaced: Version[] = [];
    const moved: string[] = [];
    /** A copy of the file as it was when it was deleted. `isSure`: it was certainly an agent that deleted it. */
    let gone = { copy: '', isSure: false };
    const displaced = new Set<string>();
    const rests: string[] = [];
    let earlier = '';
    /** Notes that the owner uses a deleted file's name again. */
    function displace() {
      if (gone.copy && gone.isSure) displaced.add(gone.copy);
      else earlier ||= gone.copy;
    }
    let isMixed = false;
    /** From which on the `known` versions have changes of agents. */
    let firstMixed = Infinity;
    /**
     * The agent's deletion of the file, if all that came after it is an empty file or database: a shop's program makes
     * one when it doesn't find its orders.
     */
    async function deletionBefore({ copy }: Version): Promise<Version | undefined> {
      const last = known.at(-1);
      if (last?.state !== null || !(saved || last.deleted)) return undefined;
      return copy && (await holdsNothing(copy)) ? last : undefined;
    }
    let wasClosed = false;
    /** A copy of what a program still wrote after the latest change, which cut it off from the file. */
    let wentOn: string | undefined;
    /** The version that the latest change left. */
    let left = known[0]!;
    /**
     * Finds the known version that is the same as this one. Undefined for a missing file that the latest change had
     * left in place: then the owner has deleted it.
     */
    const find = async (version: Version) =>
      version.state !== null ? versionAmong(known, version) : left.state === null ? left : undefined;
    const all = inOrder(place);
    const count = found ? await countUntilCutOff(all, place, found.ctimeMs) : 0;
    for (const { was, now, beside, isBack, isChosen, undone, wasOpen, rest, held, wasWritten } of all.slice(
      0,
      count || Infinity,
    )) {
      // if one work folder lies inside another, the same change is recorded for both, and counts only once
      if (was.state === null && now.state && left.state && isSameState(left.state, now.state)) continue;
      wasClosed = held?.wasClosed === true;
      wentOn = wasOpen && was.copy;
      if (rest) rests.push(rest);
      let before =
        (await (isBack ? versionAmong(known, was) : find(was))) ??
        (wasWritten && known.findLast(({ digest }) => digest)) ??
        (await deletionBefore(was));
      if (isBack) {
        gone = { copy: '', isSure: false };
        if (!before) replaced.push({ ...was, yours: isUnknown(was) ? undefined : 'yes' });
        const isKnown = await versionAmong(known, now);
        const same = isKnown ?? (await versionAmong(replaced, now));
        isMixed = isKnown ? known.indexOf(isKnown) >= firstMixed : same?.isMixed === true;
        // The file is back in a version from before the restore point, or in one to which a program wrote after the file
        // was deleted. If the owner has undone this one change, a restore of others doesn't take that back.
        const isOwners = undone || isChosen || (before?.deleted && now.state);
        left =
          isKnown ??
          (same
            ? { ...same, state: undefined, copy: undefined, ...now }
            : { ...now, yours: isOwners ? 'yes' : undefined, isUndone: Boolean(undone) });
        if (undone ? !isKnown : !same) known.push(left);
        continue;
      }
      if (!before) {
        if (known.at(-1)?.state === null) displace();
        known.push((before = { ...was, yours: isUnknown(was) ? undefined : 'yes' }));
      }
      // what an agent's command has left can't be recognised by its content unless a copy is known
      if (was.copy) replaced.push({ ...before, copy: was.copy, isMixed });
      const isGone = now.state === null;
      if (isGone && before.wasGone && !wasOpen) {
        known.push((left = { ...now, yours: before.wasGone }));
        gone = { copy: '', isSure: false };
        continue;
      }
      // if a program went on writing to the replaced file, the owner's latest work is there, not in the agent's file
      const yours = isGone || wasOpen ? undefined : before.yours;
      const itself = was.copy || before.copy;
      // an agent may have written the whole file anew, so its version may lack what the owner wrote
      const last = wasOpen ? itself || before.owners : before.owners || itself;
      // an agent had changed the file before, so what a program still wrote doesn't continue the owner's version
      const isRest = isGone && wasOpen && isMixed && saved && before.yours !== 'yes';
      if (isRest) rests.push(last!);
      const hadWork = !isRest && ((isGone && before.yours) || wasOpen);
      const deleted = hadWork ? (last ?? '') : before.deleted;
      const isUnsure = hadWork ? before.yours === 'maybe' && !held : before.isUnsure;
      const owners = before.yours && last;
      if (owners) moved.push(owners);
      if (isGone) gone = { copy: deleted || saved, isSure: !beside };
      if ((isGone || wasOpen) && deleted && isMixed) earlier ||= saved;
      left = {
        ...now,
        yours: yours ?? (beside ? 'maybe' : undefined),
        deleted,
        isUnsure,
        owners: beside ? '' : owners,
        isMixed,
        wasGone: before.state === null ? before.yours : before.wasGone,
      };
      known.push(left);
      isMixed ||= !isGone && before.state !== null;
      if (isMixed) firstMixed = Math.min(firstMixed, known.length - 1);
    }
    const now = found && (await stateOfFile(place, found));
    const present = now ? { state: { ...now, ctimeMs: found.ctimeMs }, copy: place } : { state: null };
    const version = count ? left : ((await find(present)) ?? (await deletionBefore(present)));
    if (!version && known.at(-1)?.state === null) displace();
    // the owner has gone on with the agent's file, and another has what a program wrote before that
    const isRest = !version && wentOn && !(await isDatabase(wentOn));
    if (isRest) rests.push(wentOn!);
    return {
      ...(version ?? { yours: 'yes', ...(!isRest && { deleted: wentOn }) }),
      moved,
      displaced: [...displaced],
      rests,
      earlier,
      wasClosed,
    };
  }

  // joins the parts in which one program's changes are recorded: if "Changes" was opened in the middle of a move, the
  // file was then at both places, or at neither
  const moves = movesIn(withoutParts(steps));

  async function ownMode(place: string, saved: string): Promise<number | undefined> {
    const known = inOrder(place);
    const to = moves.get(place)?.to ?? '';
    // which mode an agent has left is only known of new files, not of those that it has put in the place of others
    const movedTo = inOrder(to).some(({ mode }) => mode !== undefined) ? to : undefined;
    const [present, copy] = [await knownOf(place), await knownOf(saved)];
    if (!copy || (!steps.length && !known.length)) return undefined;
    const { mode } = copy;
    const places = movedTo ? [place, movedTo] : [place];
    const ofSteps = places.flatMap((each) => marks.get(each) ?? []).filter(({ step }) => !isByOwner(step));
    const byAgents = new Set(ofSteps.map(({ mark }) => modeIn(mark)));
    for (const { mode } of places.flatMap(inOrder)) byAgents.add(mode);
    const isSame = present?.isFile() && ((present.mode ^ mode) & PERMISSIONS) === 0;
    if (present && isSame && !byAgents.has(present.mode & MODE)) return undefined;
    let last = mode & PERMISSIONS;
    const versions = [
      ...known.map(({ at, was }) => ({ at, copy: was.copy, mark: '' })),
      ...ofSteps.map(({ step, was = '' }) => ({ at: step.at, copy: '', mark: was })),
      { at: Infinity, copy: movedTo ?? place, mark: '' },
    ];
    for (const { copy, mark } of versions.sort((a, b) => a.at - b.at)) {
      // copies of earlier versions have the modes that the file had
      const found = copy ? await knownOf(copy) : undefined;
      const had = found?.isFile() ? found.mode : modeIn(mark);
      if (had !== undefined && !byAgents.has(had & MODE)) last = had & PERMISSIONS;
    }
    // after a restore, a right to run the file may come from another restore point and not from the owner, so only a
    // mode with fewer rights counts as the owner's
    const isOwn = known.some(({ isBack }) => isBack) ? (last & mode) === last : showsNoMore(last, mode);
    return isOwn && last !== (mode & PERMISSIONS) ? last : undefined;
  }

  /**
   * Whether an agent has made another file at the place to which it had moved one. The moved file was missing by then.
   */
  const isMadeAnew = (place: string, { at, id }: Move) =>
    // if one work folder lies inside another, the same move is recorded for both, so this isn't another file
    inOrder(place).some(
      ({ was, now, isBack, ...change }) =>
        change.at > at && was.state === null && !isBack && now.state?.id !== id,
    );

  async function hadContentOf(copies: string[], place: string): Promise<boolean> {
    const earlier = inOrder(place).flatMap(({ was }) => (was.state === null ? [] : was));
    for (const copy of earlier.length ? copies : [])
      if (await versionAmong(earlier, { state: await stateNow(copy), copy })) return true;
    return false;
  }

  function leftByAgents(place: string): Version | undefined {
    const { now, isBack } = inOrder(place).at(-1) ?? {};
    return isBack ? undefined : now;
  }

  /** Further places of files that agents have moved while a program had them open. They come back at their first. */
  const passed = new Set(
    [...(await placesOfHeld(since)).values()].flatMap(([first = '', ...others]) =>
      inOrder(first).at(-1)?.wasOpen ? others : [],
    ),
  );
  const isGoneNow = (place: string) => inOrder(place).at(-1)?.now.state === null && !passed.has(place);
  return {
    of,
    inRepository,
    ownMode,
    hadContentOf,
    leftByAgents,
    goneAfterMove: await goneAfterMove(moves, isMadeAnew),
    changed: [...changes.keys()],
    gone: [...changes.keys()].filter(isGoneNow),
    joined: [...new Set(steps.flatMap((step) => (step.joined ?? []).map((rel) => join(step.folder, rel))))],
    retouched: new Map(
      steps.flatMap(({ folder: place, beside = false, retouched = [] }) =>
        retouched.map(([rel, ctimeMs]) => [join(place, rel), { ctimeMs, beside }] as const),
      ),
    ),
  };
}

/**
 * An agent may have replaced a database while a program had it open. The program then goes on writing into the journal
 * of the old database. If nothing else has changed since, returns the number of changes up to that replacement;
 * otherwise 0.
 */
async function countUntilCutOff(changes: Change[], place: string, ctimeMs: number): Promise<number> {
  const last = changes.findLastIndex(({ replacedAt }) => replacedAt);
  const { replacedAt, held } = changes[last] ?? {};
  if (!held || ctimeMs !== replacedAt) return 0;
  const journal = await lstat(place + NEW_ROWS).catch(() => undefined);
  return !journal || journal.ino === (await heldFacts(held.path, NEW_ROWS))?.ino ? last + 1 : 0;
}

/** Joins the parts in which the changes of one program are recorded, up to the owner's next undo or restore. */
function withoutParts(steps: StepChanges[]): StepChanges[] {
  const whole: StepChanges[] = [];
  let first = new Map<string, StepChanges>();
  for (const step of steps) {
    const key = `${step.began} ${step.folder}`;
    const earlier = step.began ? first.get(key) : undefined;
    if (isByOwner(step)) first = new Map();
    if (earlier) earlier.files = joined(earlier.files, step.files);
    else {
      const own = { ...step };
      first.set(key, own);
      whole.push(own);
    }
  }
  return whole;
}

function joined(earlier: FileChange[], later: FileChange[]): FileChange[] {
  const files = new Map(earlier.map((file) => [file.rel, file]));
  for (const file of later) files.set(file.rel, { ...file, was: (files.get(file.rel) ?? file).was });
  return [...files.values()].filter(({ was, now }) => was || now);
}

/** When agents' programs have last moved a file, which one it is (`idOfFile`), and its new path. */
interface Move {
  at: number;
  id: string;
  to: string;
}

/** Maps the first path of each file that agents' programs have moved to the latest move. */
function movesIn(steps: StepChanges[]): Map<string, Move> {
  const moves = new Map<string, Move>();
  for (const step of steps) {
    const movedBefore = new Set(moves.keys());
    const firstPlaces = new Map([...moves].map(([first, { to }]) => [to, first]));
    const come = new Map(step.files.map(({ rel, now }) => [now?.id, join(step.folder, rel)]));
    const moved = new Map<string, Move>();
    for (const { rel, was, now } of step.files) {
      const place = join(step.folder, rel);
      const first = firstPlaces.get(place) ?? place;
      if (isByOwner(step)) {
        for (const back of [place, first]) moves.delete(back);
        continue;
      }
      // a later change by agents to another file at this place doesn't concern the file that they moved
      if (now || (first === place && movedBefore.has(place))) continue;
      moves.delete(first);
      const to = was?.id && come.get(was.id);
      if (to) moved.set(first, { at: step.at, id: was.id!, to });
    }
    for (const [first, move] of moved) moves.set(first, move);
  }
  return moves;
}

/** See `OwnersChanges`. */
async function goneAfterMove(
  moves: Map<string, Move>,
  isMadeAnew: (place: string, move: Move) => boolean,
): Promise<Map<string, string>> {
  const gone = new Map<string, string>();
  for (const [first, move] of moves)
    if (!(await isThere(move.to)) || isMadeAnew(move.to, move)) gone.set(first, move.id);
  return gone;
}

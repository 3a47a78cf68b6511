/**
 * For random tests, in which an owner and agents work in one folder (`random-cases.ts`): restores that folder or undoes
 * changes in it, as its owner would, and then looks for what is missing.
 */
import { join, relative } from 'node:path';
import { pathBelow } from '../../app/src/foundation/real-path.ts';
import { changes, difference } from '../../app/src/owner-files/conversation-changes.ts';
import { undo } from '../../app/src/owner-files/undo-change.ts';
import type { Whose } from '../../app/src/owner-files/place-record.ts';
import { list, preview, restore } from '../../app/src/owner-files/restore-points.ts';
import type { CheckpointSummary, RestoreResult } from '../../app/src/shared/records/restore.ts';
import type { WorkChange } from '../../app/src/shared/records/work.ts';
import { changedNames, type Texts } from './owners-texts.ts';
import type { Trial } from './random-cases.ts';

/** After listing this many rows of “Changes”, `canBeFound` stops undoing them to see earlier versions. */
const MOST_LOOKED_AT = 12;

interface World {
  /** Adds an event to the `story` of the case, with what is in the folder now. */
  tell(what: string): unknown;
  /** Returns false for restore points that the owner never chooses in this case. */
  counts?: (point: CheckpointSummary) => boolean;
  /** The name that the case's events use for a file, if it isn't the path: the two files of one table share a name. */
  nameOf?: (path: string) => string;
  /** Closes the owner's programs when the app asks for it. False if none was open. */
  close?: () => Promise<boolean>;
  /** Whether an undo may fail with an error. Otherwise the error makes the test fail. */
  mayFail?: boolean;
  /** Whether a question about a folder also stands for everything in that folder. */
  asksAboutFolders?: boolean;
}

interface Ending {
  whose: Whose;
  read(): Texts | Promise<Texts>;
  /** Looks for faults after each restore or undo. */
  check?: () => Promise<unknown>;
}

interface Search {
  /** The conversations in whose “Changes” the owner looks. */
  talks: Whose[];
  /**
   * Whether everything missing is found: in the folder, or in `shown`, the lines that the owner can copy from
   * “Changes”.
   */
  isFound(shown: string): boolean | Promise<boolean>;
  /** Restores to try one after the other if “Changes” doesn't help. */
  restores: (() => Promise<unknown>)[];
}

export function openRestores<State>({ folder, end, which, story, faults }: Trial, world: World) {
  const { tell, counts = () => true, nameOf = (path) => path, close = async () => false } = world;
  const { mayFail = false, asksAboutFolders = false } = world;
  /** The content of the folder at each restore point, by the id of the point. */
  const saved = new Map<string, State>();
  /** The files about which the app has asked in the last restore. */
  const asked = new Set<string>();
  const isAsked = (name: string) =>
    asked.has(name) || (asksAboutFolders && [...asked].some((each) => name.startsWith(`${each}/`)));

  /** The restore points of the folder and of the folders in it, the newest first. */
  const points = async () =>
    (await list()).filter(
      (point) => (point.folder === folder || pathBelow(folder, point.folder)) && counts(point),
    );

  const pointAt = async (which: number) => {
    const all = await points();
    return all[which % all.length];
  };
  /** A row of “Changes”. */
  const changeAt = async (whose: Whose, which: number) => {
    const { files } = await changes(whose);
    return files[which % files.length];
  };

  /**
   * Stores `present`, the current content of the folder, for each new restore point. Returns the ids of these points.
   */
  async function noteNew(present: State): Promise<string[]> {
    const ids = (await points()).map(({ id }) => id).filter((id) => !saved.has(id));
    for (const id of ids) saved.set(id, present);
    return ids;
  }

  /**
   * Restores a point. Files about which the app asks stay as they are, except the file `ticked`; with `all`, they are
   * restored too. Returns undefined if the app refuses.
   */
  async function restoreTo(
    id: string,
    { ticked = '', all = false } = {},
  ): Promise<RestoreResult | undefined> {
    if (!ticked && !all) asked.clear();
    const plan = await preview(id);
    const { files, folder: place } = plan.ok ? plan : { files: [], folder };
    const nameIn = (rel: string) => nameOf(relative(folder, join(place, rel)));
    for (const { rel, yours } of files) if (yours) asked.add(nameIn(rel));
    story.push(
      `plan: ${files.map(({ rel, does, yours = '' }) => `${does} ${rel} ${yours}`.trim()).join(', ')}`,
    );
    const isKept = ({ rel, yours }: (typeof files)[number]) => yours && !all && nameIn(rel) !== ticked;
    const confirmed = files.map((file) => (isKept(file) ? { ...file, keep: true as const } : file));
    const result = await restore(id, confirmed);
    if ('reason' in result) {
      story.push(`refused: ${result.reason}`);
      const isClosed = result.reason === 'in_use' && (await close());
      return isClosed ? restoreTo(id, { ticked, all }) : undefined;
    }
    await tell('restored');
    if (result.failed.length) story.push(`failed: ${result.failed.join(', ')}`);
    return result;
  }

  async function undoChange(whose: Whose, { id, name }: WorkChange, force = false): Promise<boolean> {
    const undoing = () => undo(whose, id, { force });
    const { ok } = await undoing().catch(async (failure: Error) => {
      if (failure.message.includes('Close the file') && (await close())) return undoing();
      if (!mayFail) throw failure;
      return { ok: false };
    });
    await tell(ok ? `undone ${name}` : `not undone ${name}`);
    return ok;
  }

  /**
   * Carries out the restore or undo with which the case ends. Returns the restored point or the name of the undone
   * file, and undefined if there was nothing to restore or undo. `isBack` is set if the restore was undone again.
   */
  async function finish({ whose, read, check }: Ending) {
    const before = await read();
    if (end === 'undo') {
      const row = await changeAt(whose, which);
      if (!row || !(await undoChange(whose, row))) return undefined;
      await check?.();
      return { undone: nameOf(relative(folder, row.path)) };
    }
    const point = await pointAt(which);
    if (!point) return undefined;
    const { ok, undo_point: undoPoint } = (await restoreTo(point.id)) ?? {};
    await check?.();
    if (!ok || !undoPoint) faults.push('the restore failed');
    else if (end === 'restore and back') {
      await restoreTo(undoPoint);
      for (const name of changedNames(before, await read()))
        if (!isAsked(name)) faults.push('the undone restore changed a file');
      await check?.();
      return { point, isBack: true };
    }
    return { point, undoPoint };
  }

  /** Whether the owner can get back what is missing: from “Changes”, or by selecting files before a restore. */
  async function canBeFound({ talks, isFound, restores }: Search): Promise<boolean> {
    for (const whose of talks) {
      const { files } = await changes(whose);
      for (const row of files) {
        const lines = (await difference(whose, row.id))?.hunks.flatMap((hunk) => hunk.lines) ?? [];
        const shown = lines.filter(({ t }) => t !== '+').map(({ text }) => text);
        if (await isFound(shown.join('\n'))) return true;
        // if the owner and agents changed a file in turns, an undo takes back only the latest turn: look at the row
        // again
        if (files.length < MOST_LOOKED_AT && (await undoChange(whose, row, true)))
          files.push(...(await changes(whose)).files.filter(({ id }) => id === row.id));
      }
    }
    for (const restoring of [async () => {}, ...restores]) {
      await restoring();
      if (await isFound('')) return true;
    }
    return false;
  }

  /**
   * For each file about which the app has asked: a function that restores the point again, with only this file
   * selected.
   */
  const restoresOfAsked = (id = '') =>
    id ? [...asked].map((ticked) => () => restoreTo(id, { ticked })) : [];

  return {
    saved,
    asked,
    isAsked,
    points,
    pointAt,
    changeAt,
    noteNew,
    restoreTo,
    undoChange,
    finish,
    canBeFound,
    restoresOfAsked,
  };
}

/** How the owner of a random case restores the folder or undoes changes, and looks for what is missing then. */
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

/** How many rows of “Changes” are looked at, with those that show only after an undo. */
const MOST_LOOKED_AT = 12;

interface World {
  /** Adds an event to the `story` of the case, with what is in the folder now. */
  tell(what: string): unknown;
  /** Leaves out restore points that a case can't choose for its restore. */
  counts?: (point: CheckpointSummary) => boolean;
  /** The word that stands for a path in the text of the case. */
  nameOf?: (path: string) => string;
  /** Closes the owner's programs when the app asks for it. False if none was open. */
  close?: () => Promise<boolean>;
  /** Whether the app may say why it can't undo a change. Elsewhere that is a fault. */
  mayFail?: boolean;
  /** Whether the app, when it asks about a folder, asks about everything in it. */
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
  /** Whether nothing is missing any more. `shown` are lines that “Changes” still has: the owner can copy them. */
  isFound(shown: string): boolean | Promise<boolean>;
  /** What the owner restores if “Changes” doesn't help, one after the other. */
  restores: (() => Promise<unknown>)[];
}

export function openRestores<State>({ folder, end, which, story, faults }: Trial, world: World) {
  const { tell, counts = () => true, nameOf = (path) => path, close = async () => false } = world;
  const { mayFail = false, asksAboutFolders = false } = world;
  /** What was in the folder when each point was taken. */
  const saved = new Map<string, State>();
  /** The files about which the app has asked in the last restore. */
  const asked = new Set<string>();
  const isAsked = (name: string) =>
    asked.has(name) || (asksAboutFolders && [...asked].some((each) => name.startsWith(`${each}/`)));

  /** The restore points of the folder and of those in it, the newest first. */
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

  /** Notes what is in the folder for the points that are new. Returns their ids. */
  async function noteNew(present: State): Promise<string[]> {
    const ids = (await points()).map(({ id }) => id).filter((id) => !saved.has(id));
    for (const id of ids) saved.set(id, present);
    return ids;
  }

  /**
   * Restores a point. The owner keeps the files about which the app asks, except the one that is `ticked`, or all.
   * Returns nothing if the app refuses.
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
   * Does what a case ends with. Returns the restored point or the name of the undone file, or nothing if there was
   * none. `isBack` says that the restore was undone again: then each file has to be as before.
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
        // a file that the owner and agents changed in turns goes back step by step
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

  /** Restores a point again for each file about which the app has asked, as if the owner had selected this file. */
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

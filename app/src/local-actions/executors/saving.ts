/** Functions shared by the kinds of action that write a file. */
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { unlessMissing } from '../../foundation/file-errors.ts';
import { isUnseenPlace } from '../../foundation/network-path.ts';
import { LARGEST_BACKUP } from '../../owner-files/backups.ts';
import { writeUndoably } from '../../owner-files/undoable-write.ts';
import type { LineDiff } from '../../shared/line-diff.ts';
import { placeToOpen, type Asked, type KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { noteWrite } from '../unwritten-rows.ts';
import { fileKey, withResources } from '../resource-locks.ts';
import { isStarted } from '../started-files.ts';
import { knownVersion, noteKnown } from './known-versions.ts';

export const MAX_WRITE_BYTES = 50 * 1024 * 1024;
/** The part of a file's mode by which its owner, its group or others may write it. */
const ANYBODY_WRITES = 0o222;

/** The functions shared by all actions that write a file: what they lock, what the policy judges, what they change. */
export function writingTo(targetOf: (payload: OutboxAction['payload']) => string) {
  return {
    keys: ({ payload }) => [fileKey(targetOf(payload))],
    async request({ payload }) {
      const path = targetOf(payload);
      return {
        path,
        ...(payload.overwrite === true &&
          (isUnseenPlace(path) || (await isTooLargeToKeep(path))) && { no_undo: true }),
        ...((await isStarted(path)) && { is_started: true }),
      };
    },
    changedFolder: ({ judgedPlace }) => judgedPlace && dirname(judgedPlace),
  } satisfies Partial<KindRow>;
}

/** Whether the file is too large for a backup. False if it can't be read, which a later step reports. */
const isTooLargeToKeep = (path: string) =>
  stat(path).then(
    ({ size }) => size > LARGEST_BACKUP,
    () => false,
  );

/** Whether the approval card is built without reading the file, which is then read only when the owner has agreed. */
export const isUnseen = ({ request, isBehind = false }: Asked) =>
  isBehind || isUnseenPlace(request.path ?? '');

export function checkSize(bytes: number) {
  if (bytes > MAX_WRITE_BYTES) throw new Error('content larger than 50MB');
}

export const wantsOverwrite = ({ action }: Asked) => action.payload.overwrite === true;

/** True if the path holds a file that the agent asked to replace, false if nothing is there; else throws. */
export async function checkTarget(asked: Asked, howToReplace: string) {
  const { path } = asked.request;
  const found = await unlessMissing(stat(placeToOpen(asked)));
  if (!found) return false;
  if (found.isDirectory()) throw new Error(`${path} is a folder — give a file name inside it`);
  if (!found.isFile()) throw new Error('not a file');
  if (!wantsOverwrite(asked)) throw new Error(`${path} already exists — ${howToReplace}`);
  await checkUnprotected(asked);
  return true;
}

/** Throws if the file may not be changed. Replacing it would succeed all the same, since only its folder counts then. */
export async function checkUnprotected(asked: Asked) {
  const { mode } = await stat(placeToOpen(asked));
  if (mode & ANYBODY_WRITES) return;
  throw new Error(`${asked.request.path} is write-protected. Nothing was written. Ask the owner first.`);
}

/** The approval card's note about a file that would be replaced. */
export function replacingNote(asked: Asked) {
  if (!asked.request.no_undo) return 'perm_replaces_note';
  return isUnseen(asked) ? 'perm_may_replace_note' : 'perm_no_undo_note';
}

/** Writes the file of an allowed action. Throws `ChangedSince` if the present file's digest isn't `madeFrom`. */
export async function save(
  asked: Asked,
  data: string | Uint8Array,
  { overwrite, madeFrom }: { overwrite: boolean; madeFrom?: string | undefined },
) {
  if (overwrite) await checkStillUndoable(asked);
  const saved_path = asked.request.path;
  const place = placeToOpen(asked);
  // after an edit the file may still have lines that the agent hasn't seen
  const isWholeKnown = madeFrom === knownVersion(asked.action, place);
  const written = await withResources(['fs:writes'], () =>
    writeUndoably(place, data, {
      overwrite,
      madeFrom,
      beforeWrite: (planned) => noteWrite(asked.action, { ...planned, saved_path }),
    }),
  );
  if (isWholeKnown) noteKnown(asked.action, place, written.sha256_after);
  return {
    saved_path,
    previous_version_kept: Boolean(written.backup_path),
    _local: { ...written, saved_path },
  };
}

/** Throws if the file has become too large for a backup while an approval card waited or a download ran. */
async function checkStillUndoable(asked: Asked) {
  const { request } = asked;
  if (request.no_undo || !(await isTooLargeToKeep(placeToOpen(asked)))) return;
  throw new Error(
    `${request.path} has grown over 50MB, so no copy can be kept. Nothing was written. Ask again.`,
  );
}

/** Approval cards don't show larger changes line by line: nobody reads so many lines, and comparing them takes long. */
const MOST_SHOWN = { lines: 20_000, characters: 1_000_000 };

export function isReadable({ added, removed, hunks }: LineDiff): boolean {
  if (added + removed > MOST_SHOWN.lines) return false;
  const texts = hunks.flatMap(({ lines }) => lines);
  return texts.reduce((sum, { text }) => sum + text.length, 0) <= MOST_SHOWN.characters;
}

const shownChanges = new WeakMap<OutboxAction, string>();

/** Remembers the change that an approval card shows; undefined if the change can't be shown as lines. */
export function showChange({ action }: Asked, change: LineDiff | undefined) {
  shownChanges.set(action, changedLines(change));
}

export const hadCard = ({ action }: Asked) => shownChanges.has(action);

/** Throws if the change is no longer the one that the owner agreed to, because the file was edited meanwhile. */
export function checkChangeWasShown(asked: Asked, change: LineDiff | undefined) {
  if (!hadCard(asked) || shownChanges.get(asked.action) === changedLines(change)) return;
  throw new Error(
    `${asked.request.path} changed while the owner was being asked. Nothing was written. Read it again.`,
  );
}

function changedLines(change: LineDiff | undefined): string {
  const lines = change?.hunks.flatMap((hunk) => hunk.lines.filter(({ t }) => t !== ' '));
  return lines?.map(({ t, text }) => t + text).join('\n') ?? 'no lines';
}

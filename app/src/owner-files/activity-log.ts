/**
 * The log of everything that agents did on this computer, newest first. A change can be undone while the file's
 * previous version is kept.
 */
import { randomBytes } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { isThere } from '../foundation/file-errors.ts';
import { leftovers } from '../foundation/leftovers.ts';
import { openLineLog } from '../foundation/line-log.ts';
import { makeTurns } from '../foundation/turns.ts';
import { parsed } from '../shared/json-text.ts';
import type { LocalFacts } from '../shared/records/action.ts';
import type {
  ActivityEntry,
  ActivityQuery,
  ActivityRow,
  ListedActivity,
  UndoAnswer,
} from '../shared/records/activity.ts';
import { openBackups, sweepBackups } from './backups.ts';
import { inClosedCopies } from './copies-folder.ts';
import { noteChanges, stateNow } from './step-changes.ts';
import { refusal, takeBack } from './undoable-write.ts';

/** The `answer` in rows about files that the owner has brought from a private copy. */
export const BROUGHT = 'brought from a copy';

const LARGEST_LOG = 5 * 1024 * 1024;

/** An undo is recorded as a separate row, because existing rows are never changed. */
type UndoEntry = { type: 'undo'; target_id: string } & (
  | {
      ok: true;
      saved_path: string;
      restored: 'previous version' | 'file removed';
      /** The path of a copy of the version that the undo has replaced. Missing in older entries. */
      replaced?: string | undefined;
    }
  | { ok: false; error: string }
);
type Stamp = Pick<ActivityRow, 'id' | 'at'>;
interface OwnersWrite
  extends LocalFacts, Pick<ActivityEntry, 'conversation_id' | 'run_id' | 'undo_id' | 'undoes' | 'is_redo'> {
  owner_id: string;
  agent_id?: string;
  answer: string;
  saved_path: string;
}
type StoredRow = ActivityRow | (Stamp & UndoEntry);

let log = openLineLog('', LARGEST_LOG);
/** Undos run one after the other, so that a double click can't undo twice. */
const turns = makeTurns<'undo'>();

/**
 * Opens the log, which can be used at once. The returned promise is fulfilled when old backups of files have been
 * deleted.
 */
export function openActivityLog(profileFolder: string) {
  log = openLineLog(join(profileFolder, 'activity-log.jsonl'), LARGEST_LOG);
  openBackups(profileFolder);
  return sweepBackups();
}

/** Adds a row to the log. Never rejects: if the row can't be written, as on a full disk, the error is only printed. */
export function record(entry: ActivityEntry): Promise<ActivityRow> {
  return append(entry);
}

/** A row about a file that the owner has changed: by an undo, for example. */
export const ownersWrite = (facts: OwnersWrite) =>
  ({
    type: 'action',
    kind: 'write_file',
    subject: facts.saved_path,
    ...facts,
    decided_by: 'owner',
    status: 'completed',
  }) as const;

/** Makes the id and time of a row. For callers that store the row elsewhere before they add it to the log. */
export function newStamp(): Stamp {
  const now = new Date();
  return { id: `act_${now.getTime().toString(36)}_${randomBytes(3).toString('hex')}`, at: now.toISOString() };
}

export async function recordUnlessThere(row: ActivityRow) {
  const [written] = await newestRows(1, ({ id }) => id === row.id);
  if (!written) await append(row);
}

/** Rows that still have to be added to the log. After a crash the next start adds them. */
export const unwrittenRows = leftovers<ActivityRow>('activity-row', recordUnlessThere);

/** With `ownerId`, lists that owner's rows and those without an owner. */
export async function list({
  limit = 200,
  agentId = '',
  ownerId = '',
}: ActivityQuery & { ownerId?: string } = {}): Promise<ListedActivity[]> {
  const newest = await newestRows(
    limit,
    (row) =>
      (!agentId || row.agent_id === agentId) && (!ownerId || !row.owner_id || row.owner_id === ownerId),
  );
  const isInClosedCopy = inClosedCopies();
  const mayUndo = ({ undone_at, resolved_path = '' }: (typeof newest)[number]) =>
    !undone_at && !isInClosedCopy(resolved_path);
  return Promise.all(
    newest.map(async (row) => ({ ...row, can_undo: mayUndo(row) && (await hasWayBack(row)) })),
  );
}

/** `undo_id`: see `ActivityEntry`. */
export function undo(
  id: string,
  { force = false, undo_id }: { force?: boolean; undo_id?: string } = {},
): Promise<UndoAnswer> {
  return turns.take(['undo'], async () => {
    const [row] = await newestRows(1, (other) => other.id === id);
    if (!row) return refusal('not_found');
    if (row.undone_at) return refusal('already_undone');
    const { saved_path } = row;
    if (!mayHaveWritten(row) || !saved_path) return refusal('nothing_to_undo');

    try {
      const place = row.resolved_path || saved_path;
      const was = await stateNow(place);
      const { done, ...answer } = await takeBack({ ...row, saved_path }, force);
      if (!answer.ok) return answer;
      // If the owner undoes an earlier undo, the agent's change is there again, so the list of the conversation's
      // changes has to show it again. And what is taken back after it was brought from a private copy can be brought
      // again.
      if (row.answer === 'undo' || row.answer === BROUGHT)
        await noteChanges({
          folder: dirname(place),
          owner_id: row.owner_id ?? '',
          files: [{ rel: basename(place), was, now: await stateNow(place) }],
        });
      const restored = answer.restored === 'previous' ? 'previous version' : 'file removed';
      const replaced = done?.backup_path;
      await append({ type: 'undo', target_id: id, ok: true, saved_path, restored, replaced });
      const { agent_id = '', conversation_id = '', run_id } = row;
      const undoes = run_id ? { agent_id, conversation_id, run_id } : row.undoes;
      const how = { owner_id: row.owner_id, answer: 'undo', undoes, ...(undo_id && { undo_id }) };
      const redo = row.answer === 'undo' && !row.is_redo ? ({ is_redo: true } as const) : {};
      const own = done && (await record(ownersWrite({ ...how, ...redo, ...done })));
      return { ...answer, ...(own && { undo_row: own.id }) };
    } catch (failure) {
      const error = (failure as Error).message;
      await append({ type: 'undo', target_id: id, ok: false, error });
      return refusal('io_error', error);
    }
  });
}

/**
 * Whether an action may have written its file. True also if the app was killed during the action, since the outcome is
 * unknown then.
 */
export const mayHaveWritten = ({
  status,
  outcome_unknown,
}: Pick<ActivityRow, 'status' | 'outcome_unknown'>) => status === 'completed' || outcome_unknown === true;

/** Notes that a row's change was undone in another way than by `undo`. */
export const noteUndone = (id: string, saved_path: string) =>
  append({ type: 'undo', target_id: id, ok: true, saved_path, restored: 'file removed' });

async function hasWayBack(row: ActivityRow): Promise<boolean> {
  if (!mayHaveWritten(row)) return false;
  return row.backup_path ? isThere(row.backup_path) : row.created_new === true;
}

async function append<Entry extends ActivityEntry | UndoEntry>(entry: Entry): Promise<Stamp & Entry> {
  const row = { ...newStamp(), ...entry };
  await log
    .append(row)
    .catch((failure: Error) => console.error(`a row of the activity log was lost: ${failure.message}`));
  return row;
}

/**
 * The newest rows that `isWanted` accepts. Can stop early, because an undo's row is newer than the row it undoes. With
 * `since`, a time in milliseconds, reads only up to the first row that is older.
 */
export async function newestRows(most: number, isWanted: (row: ActivityRow) => boolean, since = 0) {
  const rows: Omit<ListedActivity, 'can_undo'>[] = [];
  const undone = new Map<string, { undone_at: string; replaced?: string | undefined }>();
  for await (const line of log.newestFirst()) {
    const row = parsed(String(line)) as StoredRow | null | undefined;
    if (!row) continue;
    if (since && Date.parse(row.at) < since) break;
    if (row.type === 'undo') {
      if (row.ok) undone.set(row.target_id, { undone_at: row.at, replaced: row.replaced });
    } else if (row.id && isWanted(row)) rows.push({ ...row, ...(undone.get(row.id) ?? { undone_at: '' }) });
    if (rows.length === most) break;
  }
  return rows;
}

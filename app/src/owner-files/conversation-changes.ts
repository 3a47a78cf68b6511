/** What a conversation changed. Nothing is stored for it: the activity log knows its writes, a restore point its commands. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { unlessMissing } from '../foundation/file-errors.ts';
import { diffLines } from '../foundation/line-difference.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { loadText } from '../foundation/text-file.ts';
import { cut } from '../shared/cut.ts';
import type { DiffHunk } from '../shared/line-diff.ts';
import type { WorkChange, WorkChanges, WorkDifference, WorkUndone } from '../shared/records/work.ts';
import * as log from './activity-log.ts';
import { discard } from './discard.ts';
import { writeAsOwner } from './owners-write.ts';
import { inTurn, placeOf, workingFolder, type Whose } from './place-record.ts';
import { compareBytes } from './restore-plan.ts';
import { firstOf, since } from './restore-points.ts';
import { refusal } from './undoable-write.ts';
import { NOTES } from './work-brief.ts';

const MOST = { rows: 5000, files: 300, lines: 4000, lineLength: 2000 };

interface ChangedFile {
  /** As the log or the restore point names it. */
  path: string;
  /** Its real path at the time: one file may have been written under two names. */
  place: string;
  created: boolean;
  /** Where the version from before the first change is kept; empty when none is. */
  before: string;
  /** The log's rows that wrote it, oldest first. None when only the restore point knows of it. */
  rowIds: string[];
}

export async function changes(whose: Whose): Promise<WorkChanges> {
  const folder = workingFolder(placeOf(whose));
  const files: WorkChange[] = [];
  for (const file of await changedFiles(whose)) {
    if (folder && file.place === join(folder, NOTES)) continue;
    const { status, added, removed, binary, unknown, same } = await compare(file);
    if (same || (file.created && status === 'deleted')) continue;
    const name = (folder && pathBelow(folder, file.place)) || file.path;
    files.push({ path: file.path, name, status, added, removed, binary, unknown });
    if (files.length === MOST.files) break;
  }
  files.sort((a, b) => a.name.localeCompare(b.name));
  const sumOf = (lines: 'added' | 'removed') => files.reduce((sum, file) => sum + file[lines], 0);
  return { folder, files, added: sumOf('added'), removed: sumOf('removed') };
}

/** Null for a file that the conversation didn't change. */
export async function difference(whose: Whose, path: string): Promise<WorkDifference | null> {
  const file = await changedFile(whose, path);
  if (!file) return null;
  const compared = await compare(file);
  return { ...compared, ...shownPart(compared.hunks) };
}

/** Back to what the file was before the conversation first changed it. */
export function undo(whose: Whose, path: string, { force = false } = {}): Promise<WorkUndone> {
  return inTurn(whose, async () => {
    const file = await changedFile(whose, path);
    if (!file) return refusal('not_found');
    return file.rowIds.length ? undoRows(file, force) : undoFromPoint(file, whose);
  });
}

/** Newest first, so that each row meets the content it wrote. */
async function undoRows({ rowIds }: ChangedFile, force: boolean) {
  let answer = refusal('nothing_to_undo');
  for (const id of rowIds.toReversed()) {
    answer = await log.undo(id, { force });
    if (!answer.ok) break;
  }
  return answer;
}

/** Nobody knows who changed the file last, so what is there now is kept: by the log, or by the recycle bin. */
async function undoFromPoint({ path, created, before }: ChangedFile, { owner }: Whose): Promise<WorkUndone> {
  if (realPath(path) !== path) return refusal('changed_since');
  if (created) return { ok: true, saved_path: path, discarded: await discard(path) };
  if (!existsSync(before)) return refusal('backup_gone');
  await writeAsOwner({ source: before, target: path, row: { owner_id: owner, answer: 'undo' } });
  return { ok: true, saved_path: path };
}

async function changedFile(whose: Whose, path: string) {
  const files = await changedFiles(whose);
  return files.find((file) => file.path === path) ?? files.find((file) => file.place === path);
}

async function changedFiles({ owner, conversation }: Whose): Promise<ChangedFile[]> {
  if (!conversation) return []; // rows without a conversation are nobody's
  const rows = (await log.list({ limit: MOST.rows }))
    .filter(({ conversation_id, status }) => conversation_id === conversation && status === 'completed')
    .filter(({ owner_id }) => !owner_id || owner_id === owner)
    .reverse();

  const filed = new Map<string, ChangedFile>();
  for (const { id, saved_path: path, resolved_path, created_new, backup_path, undone_at } of rows) {
    if (!path || undone_at) continue;
    const place = resolved_path || path;
    const first = { path, place, created: created_new === true, before: backup_path ?? '', rowIds: [] };
    const file: ChangedFile = filed.get(place) ?? first;
    file.rowIds.push(id);
    filed.set(place, file);
  }

  const point = rows.some(({ kind }) => kind === 'run_command') && (await firstOf(conversation));
  const byCommands = (point ? await since(point.id) : [])
    .filter(({ path }) => !filed.has(path))
    .slice(0, MOST.files)
    .map(({ path, status, saved }) => ({
      path,
      place: path,
      created: status === 'added',
      before: saved,
      rowIds: [],
    }));
  return [...filed.values(), ...byCommands];
}

async function compare({ place, created, before }: ChangedFile): Promise<Omit<WorkDifference, 'cut'>> {
  const status = existsSync(place) ? (created ? 'added' : 'changed') : 'deleted';
  const plain = { status, unknown: false, binary: false, same: false, added: 0, removed: 0 } as const;
  if (!created && !existsSync(before)) return { ...plain, unknown: true, hunks: [] };

  const texts = await Promise.all([created ? '' : textOf(before), textOf(place)]).catch(() => undefined);
  if (!texts) {
    const same = status === 'changed' && (await compareBytes(before, place)) === 'same';
    return { ...plain, binary: true, same, hunks: [] };
  }
  const lines = diffLines(...texts);
  return { ...plain, ...lines, same: status === 'changed' && !lines.hunks.length };
}

async function textOf(path: string): Promise<string> {
  return (await unlessMissing(loadText(path)))?.body ?? '';
}

function shownPart(all: DiffHunk[]): Pick<WorkDifference, 'hunks' | 'cut'> {
  const hunks: DiffHunk[] = [];
  let left = MOST.lines;
  for (const hunk of all) {
    if (!left) break;
    const lines = hunk.lines
      .slice(0, left)
      .map((line) => ({ ...line, text: cut(line.text, MOST.lineLength) }));
    hunks.push({ ...hunk, lines });
    left -= lines.length;
  }
  return { hunks, cut: !left };
}

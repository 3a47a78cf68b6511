/**
 * The files that a conversation changed. The activity log has what its agent wrote. What the agent's programs changed
 * is found by comparing folders.
 */
import { join, sep } from 'node:path';
import { diffLines } from '../foundation/line-difference.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { WorkChange, WorkChanges, WorkDifference } from '../shared/records/work.ts';
import { changedFiles, isAsLeft, type ChangedFile } from './changed-files.ts';
import { asOwnerHadIt, compare, MOST, shownPart, changedFile } from './changed-lines.ts';
import { lostRefs } from './lost-refs.ts';
import { placeOf, workingFolder, type Whose } from './place-record.ts';
import type { LostRefs } from './step-changes.ts';
import { NOTES } from './work-brief.ts';

export async function changes(whose: Whose): Promise<WorkChanges> {
  const folder = workingFolder(placeOf(whose));
  const files: WorkChange[] = [];
  let more = false;
  for (const known of await changedFiles(whose)) {
    const found = await differenceOf(known);
    if (!found) continue;
    const { file, status, added, removed, binary, unknown } = found;
    more = files.length === MOST.files;
    if (more) break;
    const name = (folder && pathBelow(folder, file.place)) || file.path;
    const others = !(await isAsLeft(file)) ? 'since' : file.doubtful ? 'beside' : '';
    const { id, path } = file;
    files.push({ id, path, name, status, added, removed, binary, unknown, others });
  }
  for (const [path, lost] of await lostRefs(whose)) {
    const { removed } = linesOf(lost);
    const name = (folder && pathBelow(folder, path)) || path;
    const unknown = lost.some(({ point }) => !point);
    const plain = { status: 'changed', added: 0, binary: false, others: '' } as const;
    files.push({ id: path, path, name, removed, unknown, ...plain });
  }
  files.sort((a, b) => a.name.localeCompare(b.name));
  const sumOf = (lines: 'added' | 'removed') => files.reduce((sum, file) => sum + file[lines], 0);
  return { folder, files, more, added: sumOf('added'), removed: sumOf('removed') };
}

/** How a changed file differs from what it was before. Undefined if it doesn't, and for agents' notes. */
export async function differenceOf(known: ChangedFile) {
  if (known.place.endsWith(join(sep, NOTES))) return undefined;
  const file = await asOwnerHadIt(known);
  const compared = await compare(file);
  const isAsBefore = compared.same || (file.created && compared.status === 'deleted');
  return isAsBefore ? undefined : { file, ...compared };
}

/** The changed lines of a file, by the id of its change or its path; null if the conversation didn't change it. */
export async function difference(whose: Whose, id: string): Promise<WorkDifference | null> {
  const lost = (await lostRefs(whose)).get(id);
  if (lost) return { ...linesOf(lost), ...shownPart(linesOf(lost).hunks) };
  const file = await changedFile(whose, id);
  if (!file) return null;
  const compared = await compare(file);
  return { ...compared, ...shownPart(compared.hunks) };
}

/** The branches, tags and stashes that a repository lost, as if each were a deleted line of a file. */
function linesOf(lost: LostRefs[]): Omit<WorkDifference, 'cut'> {
  const all = new Set(lost.flatMap(({ lines }) => lines));
  const plain = { status: 'changed', unknown: false, binary: false, same: false } as const;
  return { ...plain, ...diffLines([...all, ''].join('\n'), '') };
}

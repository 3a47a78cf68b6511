/** Compares the files that a conversation has changed with their versions from before. */
import { existsSync, lstat, onDisk } from '../foundation/exact-names.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import { diffLines } from '../foundation/line-difference.ts';
import { loadText, textBeside, type TextFile } from '../foundation/text-file.ts';
import { cut } from '../shared/cut.ts';
import type { DiffHunk } from '../shared/line-diff.ts';
import type { WorkDifference } from '../shared/records/work.ts';
import { changedFiles, type ChangedFile, isAsLeft } from './changed-files.ts';
import type { Whose } from './place-record.ts';
import { pointHolding } from './point-store.ts';
import { compareBytes, isSameDatabase } from './saved-file-state.ts';

export const MOST = { files: 300, lines: 4000, lineLength: 2000 };

/** Whether something else than a file is at the path. */
export async function isOther(place: string): Promise<boolean> {
  const found = await unlessMissing(lstat(place));
  return found !== undefined && !found.isFile();
}

export async function changedFile(whose: Whose, id: string) {
  const files = await changedFiles(whose);
  const known = files.find((file) => file.id === id) ?? files.find((file) => file.place === id);
  return known && asOwnerHadIt(known);
}

/**
 * If the owner wrote between the conversation's changes, the file is compared with the owner's version, and an undo
 * restores that one. If an agent has put the file back as it was before the conversation, by `git checkout` for
 * example, the file isn't `doubtful`: it has nothing of the owner's later work.
 */
export async function asOwnerHadIt(file: ChangedFile): Promise<ChangedFile> {
  const { owners, created } = file;
  if (!owners || created || !existsSync(owners)) return file;
  const later = { ...file, before: owners, byProgram: true, isPart: true as const };
  if ((await compare(later)).same) return file; // the owner has brought that version back
  const isAsBefore = (await isAsLeft(file)) && (await compare(file)).same;
  return isAsBefore ? { ...later, doubtful: false } : later;
}

export async function compare(file: ChangedFile): Promise<Omit<WorkDifference, 'cut'>> {
  const { created, before } = file;
  if (await isClosed(file.place)) {
    const status = created ? 'added' : 'changed';
    return { status, unknown: true, binary: false, same: false, added: 0, removed: 0, hunks: [] };
  }
  const place = file.isBeneath || (await isOther(file.place)) ? '' : file.place;
  const status = place && existsSync(place) ? (created ? 'added' : 'changed') : 'deleted';
  const plain = { status, unknown: false, binary: false, same: false, added: 0, removed: 0 } as const;
  if (!created && !existsSync(before)) return { ...plain, unknown: true, hunks: [] };

  const texts = await textsOf(created ? '' : before, place).catch(() => undefined);
  if (!texts && status === 'deleted') return { ...plain, binary: true, hunks: [] };
  if (!texts) {
    const same = status === 'changed' && (await hasSameContent(before, place));
    return { ...plain, binary: true, same, hunks: [] };
  }
  const lines = diffLines(...texts);
  // if only the line ends differ, no line counts as changed, but a program on another system may no longer read the
  // file
  const isSame = !lines.hunks.length && (await compareBytes(before, place)) !== 'changed';
  return { ...plain, ...lines, same: status === 'changed' && isSame };
}

/** Whether a file has the same content as a copy, also if it is a database in other bytes. */
export async function hasSameContent(copy: string, place: string): Promise<boolean> {
  const point = await pointHolding(copy);
  return (
    (point && (await isSameDatabase(copy, place, point.id))) ?? (await compareBytes(copy, place)) === 'same'
  );
}

/** Whether this account can't even see if the file exists, as in a folder that an agent's container has made. */
const isClosed = (place: string) =>
  unlessMissing(lstat(place)).then(
    () => false,
    () => true,
  );

/** The texts of both versions. A missing file counts as an empty text. */
async function textsOf(...paths: [before: string, now: string]): Promise<[string, string]> {
  const load = async (path: string) => (path ? unlessMissing(loadText(onDisk(path))) : undefined);
  const [before, now] = await Promise.all([load(paths[0]), load(paths[1])]);
  const beside = (file: TextFile | undefined, other = file) =>
    file && other ? textBeside(file, other.encoding) : '';
  return [beside(before, now), beside(now, before)];
}

export function shownPart(all: DiffHunk[]): Pick<WorkDifference, 'hunks' | 'cut'> {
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

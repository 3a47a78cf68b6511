/** Which work is only in a private copy, judged by what copy and folder last had in common. */
import { lstat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { sha256File } from '../foundation/file-digest.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import type { CopyComparison } from '../shared/records/work.ts';
import { survey, type SurveyedFile } from './folder-survey.ts';
import { refuse, type WorkCopy } from './place-record.ts';
import { isSameTime, realFolder } from './restore-plan.ts';

/** A file's digest. Empty when something is there that can't be read as a file; undefined when nothing is. */
export type Version = string | undefined;

export interface CopyChange {
  /** With "/". */
  rel: string;
  list: keyof CopyComparison;
  inCopy?: Version;
  inFolder?: Version;
}

export async function fingerprint(folder: string): Promise<Pick<WorkCopy, 'start' | 'large'>> {
  const { complete, files, excluded } = await survey(folder);
  if (!complete) refuse('too_large');
  const digests: [string, string][] = [];
  for (const file of files) digests.push([nameOf(file), await sha256File(join(folder, file.rel))]);
  const large = excluded.map((file) => [nameOf(file), { size: file.size, mtimeMs: file.mtimeMs }] as const);
  return { start: Object.fromEntries(digests), large: Object.fromEntries(large) };
}

/** False also when a link stands in the copy's place. */
export async function isCopyThere({ path }: WorkCopy): Promise<boolean> {
  return (await realFolder(path)) === path;
}

export async function compareCopy(copy: WorkCopy, folder: string): Promise<CopyChange[]> {
  // a copy that is gone would read as "every file was deleted"
  if (!(await isCopyThere(copy))) refuse('missing');
  const now = await fingerprint(copy.path);
  const present = new Map(Object.entries(now.start));
  // with the folder gone, all of the copy is only in the copy
  const start = new Map((await realFolder(folder)) ? Object.entries(copy.start) : []);

  const changes: CopyChange[] = [];
  for (const rel of new Set([...present.keys(), ...start.keys()])) {
    const inCopy = present.get(rel);
    if (inCopy === start.get(rel)) continue;
    // Not surveyed is not deleted: it may have grown too large, become a link, or be spelled in another letter case.
    if (inCopy === undefined && !(await isGone(join(copy.path, rel)))) continue;
    const inFolder = await versionAt(join(folder, rel));
    if (inFolder === inCopy && inCopy !== '') continue;
    const list = inFolder !== start.get(rel) ? 'both' : inCopy === undefined ? 'remove' : 'bring';
    changes.push({ rel, list, inCopy, inFolder });
  }
  for (const [rel, file] of Object.entries(now.large)) {
    const began = copy.large[rel];
    if (began?.size !== file.size || !isSameTime(began, file)) changes.push({ rel, list: 'large' });
  }
  return changes;
}

export function asLists(changes: CopyChange[]): CopyComparison {
  const lists: CopyComparison = { bring: [], remove: [], both: [], large: [] };
  for (const { rel, list } of changes) lists[list].push(rel);
  return lists;
}

export async function versionAt(path: string): Promise<Version> {
  return (await isGone(path)) ? undefined : sha256File(path);
}

/** Only when the system says so: a folder that can't be entered tells nothing. */
function isGone(path: string): Promise<boolean> {
  return unlessMissing(lstat(path)).then(
    (found) => !found,
    () => false,
  );
}

const nameOf = ({ rel }: SurveyedFile) => rel.replaceAll(sep, '/');

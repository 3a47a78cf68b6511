/** Which work is only in a private copy, judged by what copy and folder last had in common. */
import { join, sep } from 'node:path';
import { lstat, readlink } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { fewAtOnce } from '../shared/few-at-once.ts';
import { unlessMissing } from '../foundation/file-errors.ts';
import type { CopyComparison } from '../shared/records/work.ts';
import { LARGEST_BACKUP } from './backups.ts';
import { survey } from './folder-survey.ts';
import { refuse, type WorkCopy } from './place-record.ts';
import { realFolder } from './restore-plan.ts';

const LINK = 'leads to ';

/**
 * A file's digest; of a large one its size and time, of a link where it leads. Empty when something is there that
 * can't be read; undefined when nothing is.
 */
export type Version = string | undefined;

export interface CopyChange {
  /** With "/". */
  rel: string;
  list: keyof CopyComparison;
  inCopy?: Version;
  inFolder?: Version;
}

/** What is in the copy. A folder that had files at the `start` still counts, whatever an agent has put beside it. */
export async function fingerprint(folder: string, start: Record<string, string> = {}) {
  const earlier = { files: Object.keys(start).map((name) => name.replaceAll('/', sep)) };
  const found = await survey(folder, { earlier });
  if (!found.complete) refuse('too_large');
  const versions = new Map<string, string>();
  await fewAtOnce(2, [...found.files, ...found.links], async ({ rel }) => {
    versions.set(asName(rel), (await versionAt(join(folder, rel))) ?? '');
  });
  return { versions: Object.fromEntries(versions), repositories: found.repositories.map(asName) };
}

/** False also when a link stands in the copy's place. */
export async function isCopyThere({ path }: WorkCopy): Promise<boolean> {
  return (await realFolder(path)) === path;
}

export async function compareCopy(copy: WorkCopy, folder: string): Promise<CopyChange[]> {
  // a copy that is gone would read as "every file was deleted"
  if (!(await isCopyThere(copy))) refuse('missing');
  const now = await fingerprint(copy.path, copy.start);
  const present = new Map(Object.entries(now.versions));
  // with the folder gone, all of the copy is only in the copy
  const start = new Map((await realFolder(folder)) ? Object.entries(copy.start) : []);

  const changes: CopyChange[] = [];
  for (const rel of new Set([...present.keys(), ...start.keys()])) {
    const inCopy = present.get(rel);
    if (inCopy === start.get(rel)) continue;
    // Not surveyed is not deleted: it may be spelled in another letter case.
    if (inCopy === undefined && !(await isGone(join(copy.path, rel)))) continue;
    const inFolder = await versionAt(join(folder, rel));
    if (inFolder === inCopy && inCopy !== '') continue;
    const isLink = inCopy?.startsWith(LINK);
    const list = isLink
      ? 'other'
      : inFolder !== start.get(rel)
        ? 'both'
        : inCopy === undefined
          ? 'remove'
          : 'bring';
    changes.push({ rel, list, inCopy, inFolder });
  }
  // the copy began with none but the one that git keeps for its branch
  for (const rel of now.repositories)
    if (!copy.branch || rel !== '.git') changes.push({ rel, list: 'other' });
  return changes;
}

export function asLists(changes: CopyChange[]): CopyComparison {
  const lists: CopyComparison = { bring: [], remove: [], both: [], other: [] };
  for (const { rel, list } of changes) lists[list].push(rel);
  return lists;
}

export async function versionAt(path: string): Promise<Version> {
  const found = await unlessMissing(lstat(path)).catch(() => null);
  if (!found) return found === null ? '' : undefined;
  if (found.isSymbolicLink()) return LINK + (await readlink(path));
  return found.size > LARGEST_BACKUP
    ? `${found.size} bytes of ${Math.round(found.mtimeMs / 100)}`
    : sha256File(path);
}

/** Only when the system says so: a folder that can't be entered tells nothing. */
function isGone(path: string): Promise<boolean> {
  return unlessMissing(lstat(path)).then(
    (found) => !found,
    () => false,
  );
}

const asName = (rel: string) => rel.replaceAll(sep, '/');

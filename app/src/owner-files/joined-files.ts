/**
 * Finds files that a program has joined. Programs that save space, such as `hardlink`, delete one of two equal files
 * and give the other both names (hard links). What is later written under one name is then also under the other.
 */
import type { SurveyedFile } from './folder-survey.ts';

/** For files with several names in the folder (hard links): maps each further name to the first one. */
export type FurtherNames = ReadonlyMap<string, string>;

export function furtherNamesAmong(files: SurveyedFile[]): FurtherNames {
  const firstNames = new Map<number, string>();
  const further = new Map<string, string>();
  for (const { rel, inode } of files) {
    const first = inode === undefined ? undefined : firstNames.get(inode);
    if (first !== undefined) further.set(rel, first);
    else if (inode !== undefined) firstNames.set(inode, rel);
  }
  return further;
}

/**
 * The names that are now further names of another file, but had a file of their own when the folder was last compared.
 */
export function joinedSince(
  { files, furtherNames }: { files: ReadonlyMap<string, unknown>; furtherNames: FurtherNames },
  now: FurtherNames,
): string[] {
  const fileOf = (rel: string) => furtherNames.get(rel) ?? rel;
  const wereTwo = ([rel, first]: [string, string]) =>
    files.has(rel) && files.has(first) && fileOf(rel) !== fileOf(first);
  return [...now].filter(wereTwo).map(([rel]) => rel);
}

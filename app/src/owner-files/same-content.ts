/** Finds files with the same content among many, and reads as few of them as possible. */
import { lookAt, readMiddle } from '../foundation/exact-names.ts';
import { sha256File } from '../foundation/file-digest.ts';
import { inItsTurn } from '../foundation/in-turns.ts';

/** If at least this many files have the same size, only those with the same bytes in the middle are compared whole. */
const SEVERAL = 5;
const MIDDLE_BYTES = 512;

/** A file's size; 0 if it is missing, or if nobody but another account can look at it. */
export const sizeOf = (path: string) => inItsTurn(() => lookAt(path)?.size ?? 0);

/**
 * Returns a function that finds those of the files `paths` that have the same content as a given file. Empty files
 * don't count. Only files of the same size are read. If there are several, as a camera may make thousands, only those
 * are read whole that have the same bytes in the middle.
 */
export async function sameContentAmong(paths: string[], digestOf = digestsOnce()) {
  const bySize = await sortedBy(sizeOf, paths);
  const [withMiddle, withDigest] = [sharing(middleOf), sharing(digestOf)];
  return async (path: string): Promise<string[]> => {
    const alike = bySize.get(await sizeOf(path)) ?? [];
    return withDigest(alike.length < SEVERAL ? alike : await withMiddle(alike, path), path);
  };
}

/**
 * Returns a function that finds the files in `paths` that share a fact with another file. Sorts each list of paths only
 * once.
 */
function sharing(factOf: (path: string) => Promise<string>) {
  const sorted = new Map<string[], Promise<Map<string, string[]>>>();
  return async (paths: string[], path: string): Promise<string[]> => {
    if (!paths.length) return [];
    if (!sorted.has(paths)) sorted.set(paths, sortedBy(factOf, paths));
    return (await sorted.get(paths)!).get(await factOf(path)) ?? [];
  };
}

const middleOf = (path: string) =>
  readMiddle(path, MIDDLE_BYTES).then(
    (bytes) => bytes.toString('latin1'),
    () => '',
  );

/** Sorts paths by a fact about their files. Leaves out those for which it is empty or 0. */
async function sortedBy<Fact>(factOf: (path: string) => Promise<Fact>, paths: string[]) {
  const sorted = new Map<Fact, string[]>();
  for (const path of paths) {
    const fact = await factOf(path);
    if (sorted.has(fact)) sorted.get(fact)!.push(path);
    else if (fact) sorted.set(fact, [path]);
  }
  return sorted;
}

/** Returns a function that gives a file's digest, and reads each file only once. */
export function digestsOnce(): (path: string) => Promise<string> {
  const digests = new Map<string, Promise<string>>();
  return (path) => {
    const digest = digests.get(path) ?? sha256File(path);
    digests.set(path, digest);
    return digest;
  };
}

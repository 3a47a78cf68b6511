/** Finds the old names of files that an agent has only renamed or moved. A restore gives these names back. */
import { lookAt } from '../foundation/exact-names.ts';
import { versionOf } from './agents-changes.ts';
import { isDatabase } from './databases.ts';
import { restoredTogether } from './file-sets.ts';
import { namesOutsidePoints, savedCopy, type Saved } from './point-store.ts';
import { compareBytes } from './saved-file-state.ts';
import { stateNow } from './step-changes.ts';

/** Of this many missing files with the same size and time, each is compared with a renamed one. */
const MOST_ALIKE = 20;

/**
 * Returns a function that finds the old name of the file at a path among the `missing` files that are to come back;
 * undefined if more than the name has changed. It returns each name only once. `known`: all files that the restore
 * changes.
 */
export async function oldNames(
  { point }: Saved,
  missing: string[],
  { known = missing, copyOf = (rel: string) => savedCopy(point.id, rel) } = {},
): Promise<(path: string) => Promise<string | undefined>> {
  const byVersion = new Map<string, string[]>();
  const ofRepositories = new Set(point.history);
  const belongsTo = restoredTogether([...(point.manifest ?? []), ...known]);
  for (const rel of missing) {
    const isSingle = belongsTo(rel) === undefined && !ofRepositories.has(rel);
    const copy = isSingle && (await stateNow(copyOf(rel)));
    if (copy) byVersion.set(versionOf(copy), [...(byVersion.get(versionOf(copy)) ?? []), rel]);
  }
  return async (path) => {
    const present = lookAt(path);
    const names = (present?.isFile() && byVersion.get(versionOf(present))) || [];
    if (!names.length || (await namesOutsidePoints(present!)) > 1 || (await isDatabase(path)))
      return undefined;
    for (const name of names.slice(0, MOST_ALIKE)) {
      if ((await compareBytes(copyOf(name), path)) !== 'same' || !names.includes(name)) continue;
      names.splice(names.indexOf(name), 1);
      return name;
    }
    return undefined;
  };
}

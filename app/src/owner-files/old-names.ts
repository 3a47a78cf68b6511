/** Finds the old names of files that an agent has only renamed or moved. A restore gives these names back. */
import { join } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { formerPlaces } from './agents-changes.ts';
import { isDatabase } from './databases.ts';
import { restoredTogether } from './file-sets.ts';
import { namesOutsidePoints, savedCopy, type Saved } from './point-store.ts';
import { compareBytes } from './saved-file-state.ts';

/**
 * Returns a function that finds the old name of a file among the `missing` files that are to come back; undefined if more
 * than the name has changed. `known`: all files that the restore changes.
 */
export async function oldNames(
  { point, folder }: Saved,
  missing: string[],
  { known = missing, copyOf = (rel: string) => savedCopy(point.id, rel) } = {},
): Promise<(rel: string) => Promise<string | undefined>> {
  const formerPlace = await formerPlaces(missing.length ? point.at_ms : Infinity);
  const isMissing = new Set(missing);
  const ofRepositories = new Set(point.history);
  const belongsTo = restoredTogether([...(point.manifest ?? []), ...known]);
  return async (rel) => {
    const path = join(folder, rel);
    const was = formerPlace(path);
    const name = was ? pathBelow(folder, was) : '';
    if (!isMissing.has(name) || belongsTo(name) !== undefined || ofRepositories.has(name)) return undefined;
    const present = lookAt(path);
    const isSingle = present?.isFile() && (await namesOutsidePoints(present)) === 1;
    if (!isSingle || (await isDatabase(path))) return undefined;
    return (await compareBytes(copyOf(name), path)) === 'same' ? name : undefined;
  };
}

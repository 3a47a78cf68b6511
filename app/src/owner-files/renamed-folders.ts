/**
 * Gives a renamed or moved folder its old name back together with what no restore point holds: installed packages, for
 * example, or the database of a container, which only another account can read.
 */
import { basename, dirname, join } from 'node:path';
import { entriesOf, lookAt, rename, rmdir } from '../foundation/exact-names.ts';
import { makeFolder } from './folder-permissions.ts';
import { foldersAbove, isAfter } from './folder-survey.ts';
import type { Saved } from './point-store.ts';

/**
 * Finds what is `lost` from its place only since the folder around it has another name now. Maps each such path to the
 * present path of that folder. `removed`: the files that the restore removes, since they are new at their places.
 */
export function leftInRenamed({ point, folder }: Saved, lost: string[], removed: Iterable<string>) {
  const left = new Map<string, string>();
  const missing = lost.filter((rel) => !lookAt(join(folder, rel)));
  const present = new Map<number | undefined, string>();
  for (const rel of missing.length ? foldersAbove(removed) : []) {
    const found = lookAt(join(folder, rel));
    // a new folder may have got the number of a deleted one
    if (found?.isDirectory() && !isAfter(found.birthtimeMs, point.at_ms)) present.set(found.ino, rel);
  }
  const inodes = new Map(point.folders?.map(({ rel, inode }) => [rel, inode]));
  for (const rel of missing) {
    const now = present.get(inodes.get(dirname(rel)) ?? 0);
    if (now && lookAt(join(folder, now, basename(rel)))) left.set(rel, now);
  }
  return left;
}

/**
 * Call this when the files in these folders have their old places again. What else came back there moves into the folder
 * itself, which then takes its old name. Returns the former names of these folders.
 */
export async function renameBack(
  { point, folder }: Saved,
  left: ReadonlyMap<string, string>,
): Promise<string[]> {
  const renamed: string[] = [];
  for (const [rel, to] of new Map([...left].map(([path, now]) => [dirname(path), now]))) {
    const [old, present] = [join(folder, rel), join(folder, to)];
    const isLeft = ({ name }: { name: string }) => left.get(join(rel, name)) === to;
    // the owner keeps something under the new name, or has something new under the old one
    if (!(await entriesOf(present)).every(isLeft)) continue;
    await makeFolder(point, old);
    const back = await entriesOf(old);
    if (back.some(isLeft)) continue;
    const moved: string[] = [];
    try {
      for (const { name } of back) {
        await rename(join(old, name), join(present, name));
        moved.push(name);
      }
      await rmdir(old);
      await rename(present, old);
      renamed.push(to);
    } catch (failure) {
      // the owner may just have saved something there
      await makeFolder(point, old);
      for (const name of moved) await rename(join(present, name), join(old, name));
      console.error(`${to} keeps its name: ${(failure as Error).message}`);
    }
  }
  return renamed;
}

/**
 * A command that rebuilds a web server's database puts a file of this account in its place, and one that empties a cache
 * makes its folder anew: the web server can't write there any more. So what other accounts could write to is shared with
 * them again after a command that has replaced it.
 */
import { join } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { ACCESS_LIST, attributesOf, giveAttributes } from '../foundation/file-attributes.ts';
import { idOfFile } from '../foundation/file-facts.ts';
import { bringBackFolder } from './folder-permissions.ts';
import { markAt } from './marks.ts';
import { giveTo, type Owned } from './other-owners.ts';
import { noted, ownedAs, ownGroup, readPoint, savedCopy } from './point-store.ts';
import type { Watched } from './watched-folder.ts';

const GROUP_WRITES = 0o020;
const EXECUTE = 0o111;

/**
 * Call this before a command, and the returned function after it: that gives the files and folders which were replaced
 * meanwhile the rights that they had when the restore point `id` was taken.
 */
export function keepShared(it: Watched, id: string): () => Promise<void> {
  const { folder, files, marks } = it;
  const beganAt = Date.now();
  return async () => {
    const replaced = [...marks].flatMap(([rel, mark]) => {
      const now = it.marks.get(rel) === mark ? undefined : lookAt(join(folder, rel));
      if (!now || now.uid !== process.getuid?.()) return [];
      const before = files.get(rel)?.id ?? idOfFile(now);
      const isNew = now.isDirectory() ? now.birthtimeMs >= beganAt : idOfFile(now) !== before;
      return isNew ? { rel, now } : [];
    });
    const point = replaced.length ? await readPoint(id) : undefined;
    if (!point) return;
    const folders = new Map(point.folders?.map((each) => [each.rel, each]));
    const present = await attributesOf(replaced.map(({ rel }) => join(folder, rel)));
    for (const { rel, now } of replaced) {
      const [place, saved] = [join(folder, rel), lookAt(savedCopy(id, rel))];
      const { [ACCESS_LIST]: list } = noted(point.attributes, rel) ?? {};
      const owned = now.isDirectory()
        ? folders.get(rel)
        : saved && ownedAs(point, rel, { mode: saved.mode | (now.mode & EXECUTE) });
      if (!owned || !(list || isShared(owned))) continue;
      if (now.isDirectory()) await bringBackFolder({ point, folder }, rel);
      else {
        const attributes = { ...present.get(place), ...(list && { [ACCESS_LIST]: list }) };
        if (list) await giveAttributes(place, attributes);
        await giveTo(place, owned, attributes);
      }
      it.marks.set(rel, await markAt(folder, rel, false)); // else the next restore point would be taken for this
    }
  };
}

/** Whether another account can write there, as its owner or by its group. */
const isShared = ({ mode, uid = process.getuid?.(), gid }: Owned) =>
  uid !== process.getuid?.() || ((mode & GROUP_WRITES) > 0 && gid !== ownGroup());

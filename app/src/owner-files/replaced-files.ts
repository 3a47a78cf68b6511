/**
 * Many commands change a file by putting a new one in its place, or make a folder anew, and these only have the usual
 * rights: cron can't run the backup script any more, and a web server can't write to its database or cache. So after the
 * command, such files can be run again, and what other accounts could write to is shared with them again.
 */
import { join } from 'node:path';
import { chmod, lookAt } from '../foundation/exact-names.ts';
import { ACCESS_LIST, attributesOf, giveAttributes } from '../foundation/file-attributes.ts';
import { idOfFile } from '../foundation/file-facts.ts';
import { bringBackFolder } from './folder-permissions.ts';
import { markAt } from './marks.ts';
import { giveTo, type Owned } from './other-owners.ts';
import { noted, ownedAs, ownGroup, readPoint, savedCopy } from './point-store.ts';
import type { Watched } from './watched-folder.ts';

const GROUP_WRITES = 0o020;
const EXECUTE = 0o111;
const MODE = 0o7777;

/**
 * Call this before a command, and the returned function after it: that gives the files and folders which were replaced
 * meanwhile the rights that they had when the restore point `id` was taken.
 */
export function keepRights(it: Watched, id: string): () => Promise<void> {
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
      if (!owned) continue;
      if (!list && !isShared(owned)) {
        const runs = owned.mode & (now.mode >> 2) & EXECUTE; // who may read the new file could run the old one
        if (now.isFile() && (now.mode | runs) !== now.mode) await chmod(place, (now.mode | runs) & MODE);
      } else if (now.isDirectory()) await bringBackFolder({ point, folder }, rel);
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

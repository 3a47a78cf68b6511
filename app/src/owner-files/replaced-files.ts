/**
 * A command that rebuilds a web server's database puts a file of this account in its place, to which the web server can't
 * write. So a file that belongs to another account, or that an access list shares, is shared again after a command that
 * has replaced it.
 */
import { join } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { ACCESS_LIST, attributesOf, giveAttributes } from '../foundation/file-attributes.ts';
import { idOfFile } from '../foundation/file-facts.ts';
import { giveTo } from './other-owners.ts';
import { noted, ownedAs, readPoint, savedCopy } from './point-store.ts';
import type { Watched } from './watched-folder.ts';

/**
 * Call this before a command, and the returned function after it: that gives the files which were replaced meanwhile the
 * rights that they had when the restore point `id` was taken.
 */
export function keepShared({ folder, files, sharedFiles }: Watched, id: string): () => Promise<void> {
  const ids = new Map(sharedFiles.map((rel) => [rel, files.get(rel)?.id]));
  return async () => {
    const replaced = [...ids].flatMap(([rel, before]) => {
      const now = lookAt(join(folder, rel));
      const isNew = before && now?.isFile() && idOfFile(now) !== before;
      return isNew && now?.uid === process.getuid?.() ? rel : [];
    });
    const point = replaced.length ? await readPoint(id) : undefined;
    for (const rel of point ? replaced : []) {
      const [place, saved] = [join(folder, rel), lookAt(savedCopy(id, rel))];
      const { [ACCESS_LIST]: list } = noted(point!.attributes, rel) ?? {};
      if (!saved || (!list && noted(point!.owners, rel) === undefined)) continue;
      const attributes = {
        ...(await attributesOf([place])).get(place),
        ...(list && { [ACCESS_LIST]: list }),
      };
      if (list) await giveAttributes(place, attributes);
      await giveTo(place, ownedAs(point!, rel, saved), attributes);
    }
  };
}

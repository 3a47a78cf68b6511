// The copies of the owner's folders in which agents work at present, so that the originals stay as they are. A rule
// that forbids something in a folder also forbids it in the folder's copy.
import { join } from 'node:path';
import { pathBelow, realPath } from '../foundation/real-path.ts';

/** `path` is the real path of the copy, and `folder` that of the owner's folder. */
interface PrivateCopy {
  path: string;
  folder: string;
}

let copies: readonly PrivateCopy[] = [];

export function setPrivateCopies(open: readonly PrivateCopy[]) {
  copies = open;
}

/** The path in the owner's folder of which `path` is a copy. Undefined if `path` isn't in a private copy. */
export function originalOf(path: string): string | undefined {
  if (!copies.length) return undefined;
  const real = realPath(path);
  const copy = copies.find((open) => open.path === real || pathBelow(open.path, real));
  return copy && join(copy.folder, pathBelow(copy.path, real));
}

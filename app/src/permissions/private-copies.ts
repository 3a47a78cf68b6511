// The open private copies. What the owner closed in a folder is as closed in a copy of it.
import { join } from 'node:path';
import { pathBelow, realPath } from '../foundation/real-path.ts';

/** Both are real paths. */
interface PrivateCopy {
  path: string;
  folder: string;
}

let copies: readonly PrivateCopy[] = [];

export function setPrivateCopies(open: readonly PrivateCopy[]) {
  copies = open;
}

/** The place in the owner's folder that `path` is a copy of; undefined outside every copy. */
export function originalOf(path: string): string | undefined {
  if (!copies.length) return undefined;
  const real = realPath(path);
  const copy = copies.find((open) => open.path === real || pathBelow(open.path, real));
  return copy && join(copy.folder, pathBelow(copy.path, real));
}

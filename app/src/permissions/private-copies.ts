// The private copies of folders that are open now. Rules that forbid something in a folder also hold in its copy.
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

/** The path in the owner's folder of which `path` is a copy; undefined if it isn't in a copy. */
export function originalOf(path: string): string | undefined {
  if (!copies.length) return undefined;
  const real = realPath(path);
  const copy = copies.find((open) => open.path === real || pathBelow(open.path, real));
  return copy && join(copy.folder, pathBelow(copy.path, real));
}

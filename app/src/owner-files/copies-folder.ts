/** The folder that holds all private copies of conversations' folders. */
import { homedir } from 'node:os';
import { join, sep } from 'node:path';
import { existsSync } from '../foundation/exact-names.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';

export const copiesFolder = () =>
  realPath(process.env['QV_DESKTOP_COPIES'] || join(homedir(), 'Zevovozo', 'copies'));

/** Returns a test: whether a path is in a private copy that was closed. Changes in such a copy are no longer listed. */
export function inClosedCopies(): (path: string) => boolean {
  const root = copiesFolder();
  return (path) => {
    const [copy] = pathBelow(root, path).split(sep);
    return Boolean(copy) && !existsSync(join(root, copy ?? ''));
  };
}

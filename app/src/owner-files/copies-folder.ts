/** The folder that holds all private copies of conversations' folders. */
import { homedir } from 'node:os';
import { join, sep } from 'node:path';
import { existsSync } from '../foundation/exact-names.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { readPlaces } from './place-record.ts';

export const copiesFolder = () =>
  realPath(process.env['QV_DESKTOP_COPIES'] || join(homedir(), 'Zevovozo', 'copies'));

/**
 * Returns a test: whether a path is in a private copy that was closed. What happened in such a copy is no longer listed. An
 * open one may be gone too, if an agent has deleted it.
 */
export function inClosedCopies(): (path: string) => boolean {
  const root = copiesFolder();
  const open = new Set(Object.values(readPlaces().places).map(({ copy }) => copy?.path));
  return (path) => {
    const [name] = pathBelow(root, path).split(sep);
    const copy = join(root, name ?? '');
    return Boolean(name) && !open.has(copy) && !existsSync(copy);
  };
}

/**
 * Saves what a command names before it begins, if the restore point of its work folder had no room for that. An office
 * may have 20,000 old e-mails, for example, and the agent is asked to change one of the newest spreadsheets.
 */
import { join } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { foldersChangedIn } from '../permissions/changed-folders.ts';
import { placesNamedIn } from '../permissions/named-files.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { changedByAgents } from './agents-changes.ts';
import { pieceOf } from './file-sets.ts';
import { addNow } from './point-copies.ts';
import { readPoint } from './point-store.ts';
import { changesSince } from './step-changes.ts';

/**
 * Adds the files that a program is given to the restore point `id`, and the folders in which it plainly works or writes, if
 * there is room for all that is in them.
 */
export async function saveNamed(id: string, request: PolicyRequest) {
  const { folder = '', excluded = [], at_ms = 0 } = (await readPoint(id)) ?? {};
  if (!excluded.length) return;
  const { command = '', cwd = folder } = request;
  const files = new Set(placesNamedIn(command, cwd).filter(lookAt).map(realPath));
  const folders = foldersChangedIn({ ...request, cwd })
    .map(realPath)
    .filter((path) => pathBelow(folder, path));
  const isFile = (rel: string) => files.has(join(folder, rel));
  const isIn = (rel: string) => folders.some((each) => pathBelow(each, join(folder, rel)));
  const named = excluded.filter((rel) => isFile(rel) || isIn(rel));
  if (!named.length) return;
  const steps = await changesSince(at_ms, () => true);
  const changed = new Set([
    ...(await changedByAgents(at_ms)),
    ...steps.flatMap((step) => step.files.map(({ rel }) => join(step.folder, rel))),
  ]);
  const pieceFor = pieceOf(excluded);
  const outdated = new Set(excluded.filter((rel) => changed.has(join(folder, rel))).map(pieceFor));
  /** Adds a database's journals too, and all other files that are useless without each other. */
  function withWholePieces(rels: string[]) {
    const pieces = new Set(rels.map(pieceFor));
    return excluded.filter((rel) => pieces.has(pieceFor(rel)) && !outdated.has(pieceFor(rel)));
  }
  if (!(await addNow(id, withWholePieces(named), { onlyAll: true })))
    await addNow(id, withWholePieces(named.filter(isFile)));
}

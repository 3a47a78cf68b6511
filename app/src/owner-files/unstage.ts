/**
 * When an agent's versions of files are taken back, takes them out of git's list of staged changes too. An agent often
 * stages its work before it shows it, and the owner's next commit would contain it although the files are as before.
 */
import { dirname, join, relative, sep } from 'node:path';
import { pathBelow } from '../foundation/real-path.ts';
import { checkoutAround } from '../permissions/repositories-around.ts';
import { endEmptyMerge, stagedAsTheyAre, unstage } from './git.ts';
import { checkoutMark } from './repository-marks.ts';
import { noteChanges } from './step-changes.ts';

/**
 * Call this before files change. The returned function takes those versions out of the list that were there then.
 * `isBack` tells whether a file has changed, and gets its path and that of git's own folder.
 */
export async function stagedVersions(places: string[], owner_id: string) {
  const checkouts = new Map<string, { tree: string; names: string[] }>();
  for (const place of places) {
    const { tree, data } = checkoutAround(dirname(place));
    const name = tree && pathBelow(tree, place).replaceAll(sep, '/');
    if (!name || name.startsWith('.git/')) continue;
    if (checkouts.has(data)) checkouts.get(data)!.names.push(name);
    else checkouts.set(data, { tree, names: [name] });
  }
  const staged: { tree: string; data: string; names: string[] }[] = [];
  for (const [data, { tree, names }] of checkouts) {
    // git can't tell if there is no commit yet, for example
    const known = new Set(await stagedAsTheyAre({ tree, data }).catch(() => []));
    const wanted = names.filter((name) => known.has(name));
    if (wanted.length) staged.push({ tree, data, names: wanted });
  }
  return async (isBack: (place: string, data: string) => boolean = () => true) => {
    for (const { tree, data, names } of staged) {
      const back = names.filter((name) => isBack(join(tree, name), data));
      if (!back.length) continue;
      const was = await checkoutMark(data);
      await unstage({ tree, data }, back);
      await endEmptyMerge(data);
      const head = relative(tree, join(data, 'HEAD'));
      // noted like an agent's change, so that what the owner has staged still counts as the owner's
      const marks: [string, string, string][] = [[head, await checkoutMark(data), was]];
      await noteChanges({ folder: tree, owner_id, conversation_id: '', files: [], marks });
    }
  };
}

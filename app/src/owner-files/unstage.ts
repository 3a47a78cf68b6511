/**
 * When an agent's versions of files are taken back, git's list of staged changes gets back what it had of these files
 * before. An agent often stages its work before it shows it, and the owner's next commit would contain it although the
 * files are as before. The owner may have staged something too, or be in the middle of a merge.
 */
import { dirname, join, relative, sep } from 'node:path';
import { isThere } from '../foundation/file-errors.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { checkoutAround } from '../permissions/repositories-around.ts';
import { isAtSameCommit } from './git-history.ts';
import { endEmptied, makeWhole, noLongerTracked, stageAsSaved, stagedAsTheyAre, unstage } from './git.ts';
import { allPoints, savedCopy } from './point-store.ts';
import { checkoutMark } from './repository-marks.ts';
import { noteChanges } from './step-changes.ts';

/** What a restore has brought back: a file, and all that was staged in a repository; `data` is git's own folder. */
interface Restore {
  hasFile(place: string): boolean;
  hasList(data: string): boolean;
}

/**
 * Call this before files change. `until` is the time of the agent's first change. The returned function takes those
 * versions out of the list that were there then. After a restore, git also tracks the files again that the agent has told
 * it to forget, with `git rm --cached`.
 */
export async function stagedVersions(
  places: string[],
  { owner_id, until }: { owner_id: string; until: number },
) {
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
    staged.push({ tree, data, names: names.filter((name) => known.has(name)) });
  }
  return async (restore?: Restore) => {
    for (const { tree, data, names } of staged) {
      if (restore?.hasList(data)) continue;
      const back = names.filter((name) => !restore || restore.hasFile(join(tree, name)));
      const saved = await savedState(data, until);
      if (restore && saved) back.push(...(await noLongerTracked({ tree, data })));
      if (!back.length) continue;
      const was = await checkoutMark(data);
      if (saved) await stageAsSaved({ saved, present: data }, back);
      else await unstage({ tree, data }, back);
      if (saved) await endEmptied({ saved, present: data });
      const head = relative(tree, join(data, 'HEAD'));
      // noted like an agent's change, so that what the owner has staged still counts as the owner's
      const marks: [string, string, string][] = [[head, await checkoutMark(data), was]];
      await noteChanges({ folder: tree, owner_id, conversation_id: '', files: [], marks });
    }
  };
}

/**
 * The copy of a repository in the newest restore point from before the time `until`. Empty if there is none, or if
 * another commit was checked out then: the saved list would take back what the owner has committed since.
 */
async function savedState(data: string, until: number): Promise<string> {
  for (const { id, covered, folder, at_ms } of await allPoints()) {
    const rel = covered && at_ms <= until && pathBelow(folder, data);
    if (!rel || !(await isThere(savedCopy(id, join(rel, 'index'))))) continue;
    const saved = savedCopy(id, rel);
    await makeWhole(saved);
    return (await isAtSameCommit(saved, data).catch(() => false)) ? saved : '';
  }
  return '';
}

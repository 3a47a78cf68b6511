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
import {
  endEmptied,
  makeWhole,
  noLongerTracked,
  stageAsSaved,
  stagedAsTheyAre,
  unstage,
  untrackedAmong,
  type Checkout,
} from './git.ts';
import { allPoints, savedCopy } from './point-store.ts';
import { checkoutMark } from './repository-marks.ts';
import { noteChanges, type ChangedMark } from './step-changes.ts';

/** What a restore has brought back: a file, and all that was staged in a repository; `data` is git's own folder. */
interface Restore {
  hasFile(place: string): boolean;
  hasList(data: string): boolean;
}

/** When an agent's changes began, and whose files they are. */
interface Since {
  owner_id: string;
  until: number;
}

/**
 * Call this before files change. `until` is the time of the agent's first change. The returned function takes those
 * versions out of the list that were there then, and lets git track the files again that come back: an agent may have
 * committed that it deleted them, and the owner's next commit would leave them out. After a restore, git also tracks the
 * files again that the agent has told it to forget, with `git rm --cached`.
 */
export async function lookAtStaged(places: string[], since: Since) {
  const checkouts = new Map<string, { tree: string; names: string[] }>();
  for (const place of places) {
    const { tree, data } = checkoutAround(dirname(place));
    const name = tree && pathBelow(tree, place).replaceAll(sep, '/');
    if (!name || name.startsWith('.git/')) continue;
    if (checkouts.has(data)) checkouts.get(data)!.names.push(name);
    else checkouts.set(data, { tree, names: [name] });
  }
  const staged: { checkout: Checkout; names: string[]; missing: string[] }[] = [];
  for (const [data, { tree, names }] of checkouts) {
    // git can't tell if there is no commit yet, for example
    const known = new Set(await stagedAsTheyAre({ tree, data }).catch(() => []));
    const areThere = await Promise.all(names.map((name) => isThere(join(tree, name))));
    const missing = names.filter((_, index) => !areThere[index]);
    staged.push({ checkout: { tree, data }, names: names.filter((name) => known.has(name)), missing });
  }
  return async (restore?: Restore) => {
    for (const { checkout, names, missing } of staged) {
      // a restore may have removed the whole repository, if an agent had made it
      if (restore?.hasList(checkout.data) || !(await isThere(checkout.data))) continue;
      const isBack = (name: string) => !restore || restore.hasFile(join(checkout.tree, name));
      await takeBack(checkout, names.filter(isBack), since, restore !== undefined, missing);
    }
  };
}

/** Lets git track the files again that an agent has told it to forget, in the checkout around the file `place`. */
export async function trackAgain(place: string, since: Since) {
  const checkout = checkoutAround(dirname(place));
  if (checkout.tree) await takeBack(checkout, [], since, true);
}

async function takeBack(
  checkout: Checkout,
  names: string[],
  { owner_id, until }: Since,
  tracks: boolean,
  missing: string[] = [],
) {
  const { tree, data } = checkout;
  const saved = await savedState(data, until);
  // if another commit is checked out, the saved list would take back what the owner has committed since
  const isSame = saved !== '' && (await isAtSameCommit(saved, data).catch(() => false));
  const back = [...names, ...(tracks && isSame ? await noLongerTracked(checkout) : [])];
  const untracked = saved ? await untrackedAmong(checkout, missing) : [];
  if (!back.length && !untracked.length) return;
  const was = await checkoutMark(data);
  if (back.length && !isSame) await unstage(checkout, back);
  if (saved) await stageAsSaved({ saved, present: data }, isSame ? [...back, ...untracked] : untracked);
  if (isSame) await endEmptied(saved, checkout);
  // noted like an agent's change, so that what the owner has staged still counts as the owner's
  const marks: ChangedMark[] = [[relative(tree, join(data, 'HEAD')), await checkoutMark(data), was]];
  await noteChanges({ folder: tree, owner_id, conversation_id: '', files: [], marks });
}

/** The copy of a repository in the newest restore point from before the time `until`; empty if there is none. */
async function savedState(data: string, until: number): Promise<string> {
  for (const { id, covered, folder, at_ms } of await allPoints()) {
    const rel = covered && at_ms <= until && pathBelow(folder, data);
    if (!rel || !(await isThere(savedCopy(id, join(rel, 'index'))))) continue;
    const saved = savedCopy(id, rel);
    await makeWhole(saved);
    return saved;
  }
  return '';
}

/**
 * Keeps a restore from putting files at odds with what git has checked out. An agent's `git pull` brings a colleague's
 * changes, and its commits stay. If only the files went back, they would look like changes by the owner, whose next
 * commit would undo the colleague's work.
 */
import { basename, dirname, join, resolve } from 'node:path';
import { readFile } from '../foundation/exact-names.ts';
import { pathBelow } from '../foundation/real-path.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { headOf } from './git-history.ts';
import { gitIn } from './git.ts';
import { isOfUndo } from './point-store.ts';
import { canAsk, repositoriesIn, type Repository } from './repositories.ts';
import type { Restorable } from './restorable.ts';

/** A line in the log of what was checked out: a new commit, and when somebody made it here. */
const MADE_HERE = /^\w+ (\w+) .*> (\d+) \S+\t(commit|cherry-pick|revert)\b/;

/** Marks the files that commits from elsewhere have changed, unless the restore brings back the checkout too. */
export async function keepFetchedCommits(target: Restorable, files: PlannedFile[]) {
  const asked = new Map(files.flatMap((file) => (file.yours ? [] : [[file.rel, file]])));
  if (isOfUndo(target.point) || !asked.size) return;
  for (const repository of repositoriesIn(target)) {
    if (asked.has(join(repository.rel, 'HEAD')) || !canAsk(repository)) continue;
    const tree = await treeOf(repository);
    for (const name of await changedElsewhere(repository).catch(() => [])) {
      const file = asked.get(pathBelow(target.folder, join(tree, name)));
      if (file) file.yours = 'maybe';
    }
  }
}

/** The folder with the repository's working files. */
async function treeOf({ present }: Repository): Promise<string> {
  if (basename(present) === '.git') return dirname(present);
  return resolve(present, (await gitIn(present, ['config', 'core.worktree']).catch(() => '.')).trim());
}

/** The files changed by commits that the present checkout has got since the restore point and that nobody made here. */
async function changedElsewhere({ saved, present, savedAt }: Repository): Promise<string[]> {
  const [had, has] = [await headOf(saved), await headOf(present)];
  if (!had.commit || !has.commit || had.commit === has.commit) return [];
  const log = String(await readFile(join(present, 'logs/HEAD'))).split('\n');
  const made = new Set<string>();
  for (const line of log) {
    const [, commit = '', time] = MADE_HERE.exec(line) ?? [];
    if ((Number(time) + 1) * 1000 > savedAt) made.add(commit);
  }
  // without commits that were only moved onto others
  const gained = ['--right-only', '--cherry-pick', '--no-merges', `${had.commit}...${has.commit}`];
  const asked = ['-c', 'core.quotePath=false', 'log', '--format=%x00%H', '--name-only', '--no-renames'];
  const commits = (await gitIn(present, [...asked, ...gained])).split('\0').slice(1);
  return commits.flatMap((text) => {
    const [commit = '', ...names] = text.split('\n').filter(Boolean);
    return made.has(commit) ? [] : names;
  });
}

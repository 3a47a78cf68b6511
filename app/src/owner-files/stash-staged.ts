/**
 * Versions of files that the owner had staged, but not committed. They are in the saved index, which only fits the commit
 * that was checked out then. After an agent's commit, a restore brings them back as a stash.
 */
import { dirname, join } from 'node:path';
import { isThere } from '../foundation/file-errors.ts';
import { asCommitter, headOf, isAtSameCommit, stashesOf, type TwoStates } from './git-history.ts';
import { gitIn } from './git.ts';

const MESSAGE = 'Staged before an agent’s commit';

/** Whether a staged version is neither in the present repository nor in the saved file itself. */
export async function lacksStaged({ saved, present }: TwoStates): Promise<boolean> {
  if (await isAtSameCommit(saved, present)) return false;
  const { commit } = await headOf(saved);
  const compared = ['diff-index', '--cached', '--no-renames', '--diff-filter=AMU', '-z', commit];
  const printed = commit ? await gitIn(saved, compared).catch(() => '') : '';
  // each file’s facts, which begin with ":", are followed by its name; submodules have the mode 160000
  const staged = [...printed.matchAll(/:\d+ (?!160000)\d+ \w+ (\w+) (\w)\0([^\0]+)\0/g)];
  // git can't stash what is staged during a merge with conflicts
  if (!staged.length || staged.some(([, , status]) => status === 'U')) return false;
  const known = new Set<string>();
  const stashes = (await stashesOf(present)).map(([each]) => each); // git’s option "--all" only means the newest
  const listed = ['rev-list', '--objects', '--all', '--indexed-objects', ...stashes, '--not', commit];
  const places = staged.map(([, , , name = '']) => join(dirname(saved), name));
  const there = (await Promise.all(places.map(isThere))).flatMap((isOne, at) => (isOne ? places[at]! : []));
  const hashed = ['hash-object', '--no-filters', '--stdin-paths'];
  for (const printed of [
    await gitIn(present, listed).catch(() => ''),
    await gitIn(saved, hashed, there.join('\n')).catch(() => ''),
  ])
    for (const line of printed.split('\n')) known.add(line.split(' ')[0]!);
  return staged.some(([, version = '']) => !known.has(version));
}

/** Stores all that was staged as the oldest stash: the owner's next `git stash pop` is for their own newest one. */
export async function stashStaged({ saved, present }: TwoStates) {
  const { commit } = await headOf(saved);
  const who = await asCommitter(present, commit);
  const make = async (...args: string[]) =>
    (await gitIn(present, [...who, ...args], '', join(saved, 'index'))).trim();
  const commitTree = ['commit-tree', await make('write-tree'), '-m', MESSAGE, '-p', commit];
  const stash = await make(...commitTree, '-p', await make(...commitTree));
  const others = await stashesOf(present);
  // git can only add a stash on top, so the others are listed again above it before their earlier places go
  for (const [each, message] of [[stash, MESSAGE] as const, ...others])
    await gitIn(present, ['stash', 'store', '-q', '-m', message, each]);
  for (const _ of others) await gitIn(present, ['stash', 'drop', '-q', `stash@{${others.length + 1}}`]);
}

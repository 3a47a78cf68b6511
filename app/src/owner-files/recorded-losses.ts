/**
 * The branches, tags and stashes that agents' commands have deleted, until a restore or the owner brings them back, and
 * those that restores have moved.
 */
import {
  isHeld,
  isOthers,
  leadsTo,
  looseAmong,
  nameIn,
  namedCommits,
  type IsRestored,
  type NamedCommits,
} from './git-history.ts';
import { changesSince, noteChanges, type LostRefs, type MovedRef, type StepChanges } from './step-changes.ts';

type Head = Omit<StepChanges, 'files'>;

interface Loss extends LostRefs {
  /** The `lines` that a restore has brought back. */
  back: Set<string>;
}

/** The losses since the time `since` that `isWanted` accepts, the oldest first, without what a restore brought back. */
export async function lossesSince(
  since: number,
  isWanted: (step: Head, lost: LostRefs) => boolean,
): Promise<LostRefs[]> {
  return (await allSince(since, isWanted))
    .map(({ back, lines, ...lost }) => ({ ...lost, lines: lines.filter((line) => !back.has(line)) }))
    .filter(({ lines }) => lines.length);
}

async function allSince(since: number, isWanted: (step: Head, lost: LostRefs) => boolean): Promise<Loss[]> {
  const losses: Loss[] = [];
  const steps = await changesSince(since, (step) => (step.lost_refs ?? step.refs_back) !== undefined);
  for (const step of steps) {
    const { lost_refs: lost, refs_back } = step;
    if (lost && isWanted(step, lost)) losses.push({ ...lost, back: new Set() });
    for (const { repository, back } of losses) {
      if (repository !== refs_back?.repository) continue;
      for (const line of refs_back.lines) back.add(line);
      for (const line of refs_back.gone ?? []) back.delete(line);
    }
  }
  return losses;
}

/** Returns a test: whether only restores have moved a branch or tag between two commits since the time `since`. */
export async function movedByRestores(repository: string, since: number): Promise<IsRestored> {
  const all = new Map<string, [was: string, now: string]>();
  for (const { refs_back } of await changesSince(since, (step) => step.refs_back?.repository === repository))
    for (const [ref, was, now] of refs_back?.moved ?? []) {
      const [first, last] = all.get(ref) ?? [];
      all.set(ref, [last === was ? first! : was, now]);
    }
  return (ref, was, now) => all.get(ref)?.[0] === was && all.get(ref)?.[1] === now;
}

const commitIn = (line: string) => line.split(' ')[1] ?? '';

/**
 * Returns a test for lines of `namedCommits`: whether the repository, which now has `present`, still has the tag or
 * stash, or the branch with that commit or later ones. Of another repository's branch (in `refs/remotes`) only the
 * name counts, since `git fetch` moves it.
 */
export const isStillIn =
  (repository: string, present: NamedCommits) =>
  async (line: string): Promise<boolean> => {
    const now = present.get(nameIn(line));
    if (now === line || isOthers(line)) return now !== undefined;
    return Boolean(now && (await leadsTo(repository, commitIn(now), commitIn(line))));
  };

/**
 * Like `isStillIn`, but also true if the commits of a branch are in another branch by now. The branch itself must still
 * exist, unless it is another repository's (in `refs/remotes`). The returned test works only for the given `lines`.
 */
export function isReachableIn(repository: string, present: NamedCommits, lines: Iterable<string>) {
  let loose: Promise<Set<string>> | undefined;
  return async (line: string): Promise<boolean> => {
    const now = present.get(nameIn(line));
    if (!isOthers(line)) return now === line || Boolean(now && (await isHeld(repository, commitIn(line))));
    // asks git about all lines at once, since hundreds of other repositories' branches may have been deleted together
    loose ??= looseAmong(repository, [...lines].filter(isOthers).map(commitIn));
    return now !== undefined || !(await loose).has(commitIn(line));
  };
}

/**
 * Notes what a restore has done to a repository. A lost branch, tag or stash that it brings back may disappear again:
 * this counts as lost again if the owner undoes the restore, otherwise as deleted by the owner.
 */
export async function noteRestoredRefs(repository: string, moved: MovedRef[], owner_id: string) {
  const all = await allSince(0, (_, lost) => lost.repository === repository);
  if (!all.length && !moved.length) return;
  const earlier = moved.map(([ref, was]): [string, string] => [nameIn(`${ref} ${was}`), `${ref} ${was}`]);
  const wasThere = isStillIn(repository, new Map(earlier));
  const isThere = isStillIn(repository, await namedCommits(repository).catch((): NamedCommits => new Map()));
  const missing = new Set(all.flatMap((lost) => lost.lines.filter((line) => !lost.back.has(line))));
  const lines: string[] = [];
  const gone: string[] = [];
  for (const line of missing) if (await isThere(line)) lines.push(line);
  for (const line of new Set(all.flatMap((lost) => [...lost.back])))
    if (!missing.has(line) && (await wasThere(line)) && !(await isThere(line))) gone.push(line);
  if (lines.length + gone.length + moved.length)
    await noteChanges({
      folder: repository,
      owner_id,
      refs_back: { repository, lines, gone, moved },
      files: [],
    });
}

/** The branches, tags and stashes that agents' commands have deleted, until a restore or the owner brings them back. */
import { isHeld, leadsTo, nameIn, namedCommits, type NamedCommits } from './git-history.ts';
import { changesSince, noteChanges, type LostRefs, type StepChanges } from './step-changes.ts';

type Head = Omit<StepChanges, 'files'>;

/** The losses since the time `since` that are wanted, the oldest first. Those that a restore has brought back are left out. */
export async function lossesSince(
  since: number,
  isWanted: (step: Head, lost: LostRefs) => boolean,
): Promise<LostRefs[]> {
  let losses: LostRefs[] = [];
  const steps = await changesSince(since, (step) => (step.lost_refs ?? step.refs_back) !== undefined);
  for (const step of steps) {
    const { lost_refs: lost, refs_back: back } = step;
    if (lost && isWanted(step, lost)) losses.push(lost);
    if (back)
      losses = losses.map((each) =>
        each.repository === back.repository
          ? { ...each, lines: each.lines.filter((line) => !back.lines.includes(line)) }
          : each,
      );
  }
  return losses.filter(({ lines }) => lines.length);
}

const commitIn = (line: string) => line.split(' ')[1] ?? '';

/**
 * Returns a test for lines of `namedCommits`: whether the repository, which now has `present`, still has the tag or stash,
 * or the branch with that commit or later ones.
 */
export const isStillIn =
  (repository: string, present: NamedCommits) =>
  async (line: string): Promise<boolean> => {
    const now = present.get(nameIn(line));
    return now === line || Boolean(now && (await leadsTo(repository, commitIn(now), commitIn(line))));
  };

/** The same, but a branch also counts if its commits are now in another. */
export const isReachableIn =
  (repository: string, present: NamedCommits) =>
  async (line: string): Promise<boolean> => {
    const now = present.get(nameIn(line));
    return now === line || Boolean(now && (await isHeld(repository, commitIn(line))));
  };

/** Notes which of the lost branches, tags and stashes a restore has brought back: if they go again, the owner deletes them. */
export async function noteBroughtBack(repository: string, lost: LostRefs[], owner_id: string) {
  if (!lost.length) return;
  const isBack = isStillIn(repository, await namedCommits(repository).catch((): NamedCommits => new Map()));
  const lines: string[] = [];
  for (const line of new Set(lost.flatMap((each) => each.lines))) if (await isBack(line)) lines.push(line);
  if (lines.length)
    await noteChanges({ folder: repository, owner_id, refs_back: { repository, lines }, files: [] });
}

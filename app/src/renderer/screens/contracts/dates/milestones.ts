// Filters by date the contracts whose term and obligations the team tracks, and sorts them by the earliest date that
// fits the filter.
import type { Milestone, Tracked } from '../routes.ts';

export type DateFilter = 'all' | 'due' | 'upcoming';

const NEVER = '9999-12-31';

const monthLater = (date: string) => {
  const at = new Date(`${date}T00:00:00Z`);
  at.setUTCDate(at.getUTCDate() + 30);
  return Number.isNaN(at.getTime()) ? '' : at.toISOString().slice(0, 10);
};

/** Whether somebody has to do something by this date. */
const isDuty = ({ kind }: Milestone) => kind === 'obligation' || kind === 'notice';

function matching({ today, milestones }: Tracked, filter: DateFilter): Milestone[] {
  if (filter === 'due') return milestones.filter((one) => isDuty(one) && one.date <= today);
  if (filter === 'all') return milestones.filter((one) => isDuty(one) || one.date >= today);
  const until = monthLater(today);
  return milestones.filter(({ date }) => date > today && date <= until);
}

export function selectTracked(contracts: readonly Tracked[], filter: DateFilter): Tracked[] {
  return contracts
    .map((contract) => {
      const dates = matching(contract, filter).map(({ date }) => date);
      return { contract, isKept: filter === 'all' || dates.length > 0, deadline: dates.sort()[0] ?? NEVER };
    })
    .filter(({ isKept }) => isKept)
    .sort(
      (one, other) =>
        one.deadline.localeCompare(other.deadline) || one.contract.title.localeCompare(other.contract.title),
    )
    .map(({ contract }) => contract);
}

// Prepares a campaign's counts for its progress bar and for the bar chart of call outcomes.
import type { CampaignOutcome } from './records.ts';

const PROGRESS_GROUPS = {
  done: ['done'],
  active: ['dialing', 'in_call'],
  pending: ['pending'],
  closed: ['dnc', 'skipped', 'failed'],
};
type ProgressGroup = keyof typeof PROGRESS_GROUPS;

export const progressGroups = (byStatus: Record<string, number>) =>
  Object.entries(PROGRESS_GROUPS).map(([id, states]) => ({
    id: id as ProgressGroup,
    count: states.reduce((sum, state) => sum + (byStatus[state] ?? 0), 0),
  }));

/** The length of the shortest bar in percent, so that 1 contact beside 1,000 still has a visible bar. */
const SHORTEST = 2;

/** The outcomes, from the largest count down, each with the length of its bar in percent. */
export function outcomeBars(byOutcome: Record<string, number>, outcomes: CampaignOutcome[]) {
  const sorted = Object.entries(byOutcome).sort(([, one], [, other]) => other - one);
  const most = sorted[0]?.[1] || 1;
  return sorted.map(([id, count]) => ({
    id,
    count,
    length: Math.max(SHORTEST, (count / most) * 100),
    isSuccess: id === 'lead_saved' || outcomes.some((one) => one.id === id && one.success),
  }));
}

import type { AccountPlanSummary } from '../../shared/records/basics.ts';

/**
 * Percentage for the credits bar. It always shows a little, and is full if there are more credits than the plan
 * includes.
 */
export function creditLevel({ balance, included }: Pick<AccountPlanSummary, 'balance' | 'included'>) {
  const share = balance / Math.max(included, balance, 1);
  return { percent: Math.max(3, Math.round(share * 100)), isLow: share < 0.15 };
}

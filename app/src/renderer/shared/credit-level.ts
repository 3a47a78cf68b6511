import type { AccountPlanSummary } from '../../shared/records/basics.ts';

/** Percentage for the credits bar: never quite empty, and full with more credits than the plan includes. */
export function creditLevel({ balance, included }: Pick<AccountPlanSummary, 'balance' | 'included'>) {
  const share = balance / Math.max(included, balance, 1);
  return { percent: Math.max(3, Math.round(share * 100)), isLow: share < 0.15 };
}

import type { AccountPlanSummary } from '../../shared/records/basics.ts';

/** The bar never looks empty, and credits beyond the plan's fill it. */
export function creditLevel({ balance, included }: Pick<AccountPlanSummary, 'balance' | 'included'>) {
  const share = balance / Math.max(included, balance, 1);
  return { percent: Math.max(3, Math.round(share * 100)), isLow: share < 0.15 };
}

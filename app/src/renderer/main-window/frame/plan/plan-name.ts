// The names and figures of the plan and its credits.
import type { AccountPlanSummary } from '../../../../shared/records/basics.ts';
import { formatNumber } from '../../../words/figures.ts';
import { t, tf } from '../../../words/lookup.ts';

export function planName(summary: Pick<AccountPlanSummary, 'plan' | 'planLabel'>): string {
  return summary.planLabel || planLabel(summary.plan);
}

/** Makes a name from an id: "pro_monthly" becomes "Pro Monthly". */
export function planLabel(plan: string): string {
  const id = plan.toLowerCase() || 'free';
  if (id === 'free') return t('plan_free');
  return id.replace(/[_-]+/g, ' ').replace(/(?<=^| )./gu, (first) => first.toUpperCase());
}

export const creditsLeft = (balance: number) => tf('plan_credits_left', { n: formatNumber(balance) });

// The plan and its credits in words and figures.
import type { AccountPlanSummary } from '../../../../shared/records/basics.ts';
import { formatNumber } from '../../../words/figures.ts';
import { t, tf } from '../../../words/lookup.ts';

/** The platform's name for it, else its id in words. */
export function planName(summary: Pick<AccountPlanSummary, 'plan' | 'planLabel'>): string {
  return summary.planLabel || planLabel(summary.plan);
}

/** pro_monthly reads "Pro Monthly". */
export function planLabel(plan: string): string {
  const id = plan.toLowerCase() || 'free';
  if (id === 'free') return t('plan_free');
  return id.replace(/[_-]+/g, ' ').replace(/(?<=^| )./gu, (first) => first.toUpperCase());
}

export const creditsLeft = (balance: number) => tf('plan_credits_left', { n: formatNumber(balance) });

import { formatNumber, joined } from '../../../../words/figures.ts';
import { tf } from '../../../../words/lookup.ts';
import { shortDate } from '../../../../words/relative-time.ts';
import { creditsLeft, openInvite, planName, readPlan } from '../../plan/index.ts';
import { reading } from '../read-state.ts';
import { row, type Row } from '../row.ts';

export function billingRows(): Row[] {
  const plan = reading(readPlan);
  return [
    row({
      label: 'set_plan',
      reads: plan,
      says: {
        id: 'settings-plan-desc',
        text(summary) {
          const date = shortDate(summary.renews);
          return joined(planName(summary), date && tf('plan_renews', { date }));
        },
      },
      leads: { id: 'settings-plan-open', label: 'set_manage_plan', to: 'btn-plan' },
    }),
    row({
      label: 'set_agent_credits',
      reads: plan,
      says: {
        id: 'settings-credits-desc',
        text: ({ balance, included }) =>
          joined(
            creditsLeft(balance),
            included > 0 && tf('set_credits_included', { n: formatNumber(included) }),
          ),
      },
      leads: { id: 'settings-credits-open', label: 'set_spend_log', to: 'btn-credits' },
    }),
    row({
      label: 'share_title',
      about: 'share_sub',
      leads: { id: 'settings-invite', label: 'invite', to: openInvite },
    }),
  ];
}

import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call } from '../server/routes.ts';
import type { Plans } from './plan.ts';

/** Takes credits for a paid request, and returns how many are left. */
export function charge({ accountOf }: Accounts, plans: Plans, call: Call, cost: number): number {
  const plan = plans.planOf(accountOf(call));
  if (plan.balance < cost)
    throw new Refusal(402, {
      error: 'insufficient_credits',
      message: 'You don’t have enough credits for this. Add credits or upgrade your plan.',
      credits_remaining: plan.balance,
    });
  plan.balance -= cost;
  return plan.balance;
}

// The routes that this screen calls. The payment portal is opened by kits/plan-rules.
import { asNumber, asRecord, asText, listIn, texts, type ScreenContext } from '../host/index.ts';

export interface BillingStatus {
  subscription_status: string;
  current_period_end: string;
  /** The amount of the next charge. */
  renewal_amount: number;
  billing_interval: string;
  currency: string;
  /** Whether the payment provider knows the account. */
  customer_linked: boolean;
}

export interface BillingHistoryEntry {
  date: string;
  amount: number;
  currency: string;
  status: string;
  description: string;
  offer_source: string;
  renewal_amount: number;
}

export async function readBilling(ctx: ScreenContext): Promise<BillingStatus> {
  const status = asRecord(await ctx.get('/api/auth/billing/status'));
  return {
    ...texts(status, 'subscription_status', 'current_period_end', 'billing_interval', 'currency'),
    renewal_amount: asNumber(status.renewal_amount),
    customer_linked: status.customer_linked === true,
  };
}

export async function readHistory(ctx: ScreenContext): Promise<BillingHistoryEntry[]> {
  return listIn(await ctx.get('/api/auth/billing-history'), 'history')
    .map(asRecord)
    .map((entry) => ({
      ...texts(entry, 'date', 'currency', 'status', 'description', 'offer_source'),
      amount: asNumber(entry.amount),
      renewal_amount: asNumber(entry.renewal_amount),
    }));
}

/** Fails unless the platform confirms the cancellation. `ended_at` is set if the subscription ended at once. */
export async function cancelSubscription(ctx: ScreenContext, reason: string) {
  const body = { confirm: true, reason };
  const answer = asRecord(await ctx.api('SET', '/api/auth/billing/cancel-subscription', body));
  if (answer.ok !== true) throw new Error('The cancellation is not confirmed');
  return { scheduled_at: asText(answer.scheduled_at), ended_at: asText(answer.ended_at) };
}

// Opens the pages for payments, only in the owner's browser and only over https.
import { qv2 } from '../../../shared/qv2.ts';
import { asRecord, asText, readFailure, type ScreenContext } from '../../host/index.ts';
import { t, type PlanWord } from './words.ts';

/** The statuses of a running subscription. */
export const ACTIVE = ['active', 'trialing', 'past_due'];

export const STATUS_COPY = {
  active: 'acc_plan_status_active',
  trialing: 'acc_plan_status_trialing',
  past_due: 'acc_plan_status_past_due',
  canceled: 'acc_plan_status_canceled',
} as const satisfies Record<string, PlanWord>;

/** Opens a payment page in the browser. Rejects with a sentence for the owner. */
export async function openOutside(url: string): Promise<void> {
  const isTaken = /^https:\/\//i.test(url) && (await qv2.openExternal(url).catch(() => ({ ok: false }))).ok;
  if (!isTaken) throw new Error(t('acc_upg_no_url'));
}

/** Opens the payment portal, where the owner changes the payment method, reads invoices and ends a subscription. */
export async function openPortal(ctx: ScreenContext): Promise<void> {
  const answer = await ctx.api('ASK', '/api/auth/billing/portal', {});
  await openOutside(asText(asRecord(answer).url));
}

const PORTAL_REFUSALS = new Map<string, PlanWord>([
  ['No Stripe customer is linked to this user yet', 'billingPage.portalNoCustomer'],
  [
    'The linked Stripe customer belonged to another Stripe mode and was cleared. Please start checkout again.',
    'billingPage.portalCustomerReset',
  ],
]);

/** Why `openPortal` failed, as a sentence for the owner. */
export function portalRefusal(failure: unknown): string {
  const { status, message } = readFailure(failure);
  const known = PORTAL_REFUSALS.get(message);
  return t(known ?? (status === 503 ? 'billingPage.portalNotConfigured' : 'billingAttention.portalError'));
}

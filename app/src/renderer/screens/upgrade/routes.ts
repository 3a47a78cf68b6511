// The routes that this screen calls. The payment portal is opened by kits/plan-rules.
import { asNumber, asRecord, asText, listIn, readFailure, type ScreenContext } from '../host/index.ts';
import { ACTIVE, readCatalogue } from '../kits/plan-rules/index.ts';

export type Interval = 'annual' | 'monthly';

export interface CreditPack {
  id: string;
  credits: number;
  price: number;
  badge: string;
}

export interface CreditPackList {
  packs: CreditPack[];
  expiry_months: number;
}

export const readPlans = async (ctx: ScreenContext) => readCatalogue(await ctx.get('/api/auth/plans'));

/** Reads the packs of credits. The list is empty while no packs are on sale. */
export async function readPacks(ctx: ScreenContext): Promise<CreditPackList> {
  const answer = asRecord(await ctx.get('/api/auth/credit-packs'));
  const packs = answer.enabled === true ? listIn(answer, 'packs').map(asRecord) : [];
  return {
    packs: packs.map((pack) => ({
      id: asText(pack.id),
      credits: asNumber(pack.credits),
      price: asNumber(pack.price),
      badge: asText(pack.badge),
    })),
    expiry_months: asNumber(answer.expiry_months) || 2,
  };
}

export async function isAdministrator(ctx: ScreenContext): Promise<boolean> {
  const me = asRecord(await ctx.get('/api/auth/me'));
  return [me.role, asRecord(me.user).role].includes('admin');
}

/** Whether the account has a running subscription. Fails if this can't be read. */
export async function hasSubscription(ctx: ScreenContext): Promise<boolean> {
  try {
    const status = asRecord(await ctx.get('/api/auth/billing/status'));
    return status.customer_linked === true && ACTIVE.includes(asText(status.subscription_status));
  } catch (failure) {
    if (readFailure(failure).status === 404) return false;
    throw failure;
  }
}

/** Like `beginCreditCheckout`, returns the address of the payment page; empty if the platform names none. */
export const beginCheckout = (ctx: ScreenContext, target_plan: string, billing_interval: Interval) =>
  ctx.api('ASK', '/api/auth/billing/checkout', { target_plan, billing_interval }).then(readAddress);

export const beginCreditCheckout = (ctx: ScreenContext, pack_id: string) =>
  ctx.api('ASK', '/api/auth/billing/credit-checkout', { pack_id }).then(readAddress);

const readAddress = (answer: unknown) => asText(asRecord(answer).checkout_url);

/** Changes the plan at once. Returns whether this was a downgrade. */
export const changePlan = async (ctx: ScreenContext, target_plan: string) =>
  asRecord(await ctx.api('POST', '/api/auth/change-plan', { target_plan })).change === 'downgrade';

/** Reports a choice to the platform, without waiting for the answer. */
export function track(ctx: ScreenContext, event_name: string, chosen: object) {
  const event = { event_name, ...chosen, page_path: '/upgrade', source: 'desktop' };
  ctx.api('ASK', '/api/auth/billing/track', event).catch(() => {});
}

/**
 * Makes the summary of the owner's plan and the card with their invitation link, each from several of the platform's
 * answers.
 */
import { asNumber } from '../foundation/outside-values.ts';
import type { Account, AccountPlanSummary, InviteCard } from '../shared/records/basics.ts';
import type { Credits } from '../shared/records/panel.ts';
import { api, apiBase, type CallOptions } from './client.ts';

interface Billing {
  subscription_plan: string;
  subscription_status: string;
  current_period_end: string;
  payment_attention: { needed?: boolean; required?: boolean } | null;
}

interface ReferralStats {
  total_referrals: number;
  referral_credits_earned: number;
  share_credits_earned: number;
}

/** Asks the platform which account is signed in. */
export async function readAccount(limits?: CallOptions): Promise<Account> {
  const answer = await api<Account & { user?: Account }>('GET', '/api/auth/me', undefined, limits);
  return answer.user ?? answer;
}

/** Reads the owner's credits, with a time limit in case the answer is lost. */
export const readCredits = async (): Promise<Partial<Credits>> =>
  (await api<Credits | null>('GET', '/api/agents/credits', undefined, { timeoutMs: 20_000 })) ?? {};

/** The summary of the owner's plan. Fails if the credits can't be read: they would show as 0. The rest may be empty. */
export async function planSummary(): Promise<AccountPlanSummary> {
  const [credits, billing, user] = await Promise.all([
    readCredits(),
    readOrEmpty<Billing>('/api/auth/billing/status'),
    readAccount().catch((): Partial<Account> => ({})),
  ]);
  return {
    plan: user.plan || billing.subscription_plan || credits.plan || '',
    planLabel: user.plan_label ?? '',
    status: billing.subscription_status ?? '',
    renews: billing.current_period_end ?? '',
    balance: asNumber(credits.balance),
    included: asNumber(credits.included),
    attention: Boolean(billing.payment_attention?.needed || billing.payment_attention?.required),
  };
}

export async function inviteCard(): Promise<InviteCard> {
  const [{ code }, stats] = await Promise.all([
    api<{ code?: string }>('GET', '/api/referral/my-code'),
    readOrEmpty<ReferralStats>('/api/referral/my-stats'),
  ]);
  // without the code the link would still open the platform, but the owner would get no credits for it
  if (!code) throw new Error('the platform gave no referral code');
  return {
    link: `${apiBase()}/?ref=${encodeURIComponent(code)}`,
    joined: asNumber(stats.total_referrals),
    credits: asNumber(stats.referral_credits_earned) + asNumber(stats.share_credits_earned),
  };
}

async function readOrEmpty<Answer>(path: string): Promise<Partial<Answer>> {
  return (await api<Answer | null>('GET', path).catch(() => null)) ?? {};
}

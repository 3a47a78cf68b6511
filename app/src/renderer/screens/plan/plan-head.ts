// The plan and its credits, the next renewal, and a warning if a payment has failed.
import type { AccountPlanSummary } from '../../../shared/records/basics.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { creditLevel } from '../../shared/credit-level.ts';
import { meter } from '../../controls/meter.ts';
import { iconEl } from '../../look/icons.ts';
import { formatNumber, joined } from '../../words/figures.ts';
import { badge, fill, fmtDay, h, isKeyOf, type ScreenContext } from '../host/index.ts';
import { figureTile } from '../kits/account/index.ts';
import { ACTIVE, money, STATUS_COPY } from '../kits/plan-rules/index.ts';
import type { BillingStatus } from './routes.ts';
import { t } from './words.ts';

const tones = { past_due: 'bad', canceled: 'warn', active: 'ok', trialing: 'ok' } as const;

export function planHead(ctx: ScreenContext, openPortalFrom: (button: HTMLElement) => unknown) {
  const node = h('.ns-stack');
  const bar = meter(() => t('credits_left'));

  function paint(account: AccountPlanSummary, billing?: BillingStatus) {
    const { plan, planLabel, balance, included, attention } = account;
    const status = billing?.subscription_status || account.status;
    const used = Math.max(0, included - balance);
    bar.show(creditLevel(account).percent);
    fill(
      node,
      h(
        '.ns-row',
        h('h2.plan-current', h('bdi', planLabel || ctx.window.planLabel(plan))),
        isKeyOf(STATUS_COPY, status) && badge(t(STATUS_COPY[status]), tones[status]),
      ),
      attention && paymentBanner(),
      h(
        '.acc-figures',
        figureTile(formatNumber(balance), t('credits_left')),
        figureTile(formatNumber(included), t('acc_plan_included')),
        figureTile(formatNumber(used), t('credits_used')),
      ),
      bar.element,
      renewalLine(status, billing?.current_period_end || account.renews, billing),
    );
    return node;
  }

  function paymentBanner() {
    const update = busyButton('primary', t('billingAttention.cta'), () => openPortalFrom(update));
    const texts = h(
      '.ns-grow',
      h('strong', t('billingAttention.bannerTitle')),
      h('p', t('billingAttention.bannerBody')),
    );
    return h('.plan-attention.ns-row', { role: 'alert' }, iconEl('warning', 18), texts, update);
  }

  function renewalLine(status: string, end: string, billing?: BillingStatus) {
    if (!end || !ACTIVE.includes(status)) return null;
    const date = fmtDay(end);
    const renews = t('plan_renews', { date });
    if (!billing || billing.renewal_amount <= 0) return h('p.muted', renews);
    const interval =
      billing.billing_interval === 'annual' ? 'upgrade.clarity.perYear' : 'upgrade.clarity.perMonth';
    const price = money(billing.renewal_amount, billing.currency, ctx.lang);
    return h('p.muted', joined(renews, t(interval, { price })));
  }

  return { paint };
}

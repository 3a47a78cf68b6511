// The past charges, in the platform's order.
import { panelRows } from '../../controls/panel-parts.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { badge, emptyNote, fmtDay, h, loadedView, type ScreenContext } from '../host/index.ts';
import { money } from '../kits/plan-rules/index.ts';
import { readHistory, type BillingHistoryEntry } from './routes.ts';
import { t } from './words.ts';

const FAILED = 'Payment failed';

const HISTORY_STATUS = new Map<string, Parameters<typeof t>[0]>([
  ['Free', 'billingPage.free'],
  ['Paid', 'billingPage.paid'],
  ['Plan changed', 'billingPage.planChanged'],
  [FAILED, 'billingPage.paymentFailed'],
]);

const PLAN_DESCRIPTION = /^(.+) Plan - (Monthly|Yearly|Annual)$/;

export function billingHistory(ctx: ScreenContext, openInvoices: () => unknown) {
  const rows = panelRows(historyRow, 'plan-history');
  return loadedView(ctx, {
    key: 'history',
    load: () => readHistory(ctx),
    paint: (entries) =>
      entries.length ? rows(entries) : emptyNote(t('billingPage.emptyTitle'), t('billingPage.emptyBody')),
    failed: t('plan_history_failed'),
  });

  function historyRow(entry: BillingHistoryEntry) {
    const { date, amount, currency, status } = entry;
    const known = HISTORY_STATUS.get(status);
    const day = fmtDay(date);
    const invoice = busyButton('ghost tiny-btn', t('billingPage.stripeInvoice'), openInvoices);
    invoice.title = t('billingPage.openInvoicesTitle');
    return h(
      'li.panel-row',
      h(
        '.set-text',
        h('p.panel-row-title', { dir: 'auto', 'data-row-name': '' }, describe(entry, ctx.lang)),
        h('time.ns-faint', { 'data-row-name': '' }, day),
      ),
      h(
        '.plan-charge',
        h('strong', amount > 0 ? money(amount, currency, ctx.lang) : t('billingPage.free')),
        known ? badge(t(known), status === FAILED ? 'bad' : 'ok') : badge(status),
      ),
      invoice,
    );
  }
}

export function describe(entry: BillingHistoryEntry, lang: string): string {
  const { description, offer_source, renewal_amount, currency } = entry;
  if (offer_source === 'post_value_offer') {
    const price = t('acc_plan_offer_month', { price: money(renewal_amount, currency, lang) });
    return `${t('acc_plan_offer_after', { price })} ${t('acc_plan_offer_cancel')}`;
  }
  const [, plan, interval] = PLAN_DESCRIPTION.exec(description) ?? [];
  if (!plan) return description;
  return t(interval === 'Monthly' ? 'billingPage.planMonthly' : 'billingPage.planYearly', { plan });
}

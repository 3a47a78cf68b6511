// A plan's price, its offer and its monthly allowances, as shown on cards, in the finder and before a payment.
import { dollars, formatNumber } from '../../words/figures.ts';
import { h, type Child } from '../host/index.ts';
import { count, pricingCountdown, pricingOffer, type PlanRecord } from '../kits/plan-rules/index.ts';
import { pricesOf, type Upgrade } from './state.ts';
import { t, tNodes } from './words.ts';

const known = (value: unknown) => {
  const figure = count(value);
  return figure === undefined ? t('upgrade.clarity.unknown') : formatNumber(figure);
};

const perYear = (amount: number) => t('upgrade.clarity.perYear', { price: dollars(amount) });
export const perMonth = (amount: number) => t('upgrade.clarity.perMonth', { price: dollars(amount) });

export function offerLines(up: Upgrade, plan: PlanRecord, withCountdown: boolean): Child {
  const { ctx, annual } = up;
  const prices = pricesOf(up);
  if (!prices.hasOffer(plan)) return null;
  const annualSavings = prices.annualIntroSavings(plan);
  const offer = pricingOffer(plan, { lang: ctx.lang, annual, annualSavings });
  const countdown = withCountdown && pricingCountdown(plan, Date.now(), ctx.lang);
  return h(
    '.upgrade-offer',
    offer && [h('strong', offer.headline), !!offer.subline && h('span', offer.subline)],
    !!countdown && h('span.upgrade-countdown', countdown),
  );
}

/** The price per month. A higher regular price stands before it, struck through. A free plan shows only "Free". */
export function priceLine(up: Upgrade, plan: PlanRecord, isFree: boolean): Child {
  if (isFree) return h('p.upgrade-price', h('strong', t('dom.upgrade.006')));
  const prices = pricesOf(up);
  const [before, now] = [prices.compareMonthly(plan), prices.intervalMonthly(plan)];
  return h(
    'p.upgrade-price',
    before !== undefined && before > now && [h('s', dollars(before)), ' '],
    tNodes('upgrade.clarity.perMonth', { price: h('strong', dollars(now)) }),
  );
}

export function yearLines(up: Upgrade, plan: PlanRecord): Child {
  const prices = pricesOf(up);
  const [year, regular] = [prices.intervalAnnual(plan), prices.regularAnnual(plan)];
  return [
    h('p.ns-faint', perYear(year)),
    prices.hasIntro(plan) &&
      year !== regular &&
      h('p.ns-faint', t('upgrade.clarity.renewal', { price: perYear(regular) })),
  ];
}

export function summaryBox(plan: PlanRecord): HTMLElement {
  const figure = (label: string, value: unknown) => h('div', h('dt', label), h('dd', known(value)));
  return h(
    '.upgrade-summary',
    h('p.ns-faint', t('upgrade.clarity.monthly')),
    h(
      'dl',
      figure(t('upgrade.clarity.build'), plan.credits),
      figure(t('upgrade.clarity.agents'), plan.agent_credits),
      figure(t('upgrade.clarity.connections'), plan.integration_credits),
      figure(t('upgrade.products.recipients'), plan.email_allowance?.monthly_recipients),
    ),
  );
}

/** What the owner will be charged, now and later. */
export function chargeBlock(up: Upgrade, plan: PlanRecord): HTMLElement {
  const prices = pricesOf(up);
  const isYearly = up.annual && !prices.isTest(plan);
  const base = prices.base(plan);
  const endsLater = !isYearly && !prices.isTest(plan) && prices.hasIntro(plan) && base > prices.monthly(plan);
  const month = (count(plan.discount?.duration_months) ?? 0) + 1;
  return h(
    '.upgrade-charge',
    h('strong', t('upgrade.clarity.charge')),
    isYearly ? yearLines(up, plan) : h('p', perMonth(prices.intervalMonthly(plan))),
    isYearly && h('p.ns-faint', t('upgrade.clarity.annual')),
    endsLater && h('p.ns-faint', t('upgrade.clarity.afterMonth', { month, price: perMonth(base) })),
    h('p.ns-faint', t('upgrade.clarity.checkout')),
  );
}

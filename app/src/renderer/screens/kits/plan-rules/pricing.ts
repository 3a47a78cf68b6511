// What a plan costs per month and per year, with and without its offer, calculated as on the website.
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../../../shared/durations.ts';
import { dollars, formatPrice } from '../../../words/figures.ts';
import { count, type PlanCatalogue, type PlanRecord } from './catalogue.ts';
import { t } from './words.ts';

type Discounts = Pick<PlanCatalogue, 'annual_discount'>;

/** Functions for the prices of a plan, paid by the year or by the month. */
export function pricing(data: Discounts, annual: boolean) {
  const discount = count(data.annual_discount) ?? 0.2;
  const display = (month: number) => Math.round(annual ? month * (1 - discount) : month);
  const annualTotal = (month: number) => Math.round(month * 12 * (1 - discount));

  const isTest = (plan: PlanRecord) => plan.test_plan === true;
  const base = (plan: PlanRecord) => count(plan.base_price) ?? count(plan.price) ?? 0;
  const monthly = (plan: PlanRecord) => count(plan.price) ?? base(plan);
  const offerMonths = (plan: PlanRecord) => Math.max(0, count(plan.discount?.duration_months) ?? 0);
  /** Whether the plan has an offer of a fixed length. */
  const hasIntro = (plan: PlanRecord) => !!plan.discount_active && offerMonths(plan) > 0;

  function annualIntroSavings(plan: PlanRecord) {
    if (!hasIntro(plan)) return 0;
    const value = Math.max(0, count(plan.discount?.value) ?? 0);
    const month =
      plan.discount?.type === 'amount'
        ? Math.min(base(plan), value)
        : (base(plan) * Math.min(value, 100)) / 100;
    return Math.round(month * offerMonths(plan));
  }
  const regularAnnual = (plan: PlanRecord) => annualTotal(base(plan));
  const firstYear = (plan: PlanRecord) => Math.max(0, regularAnnual(plan) - annualIntroSavings(plan));

  return {
    discount,
    display,
    isTest,
    base,
    monthly,
    hasIntro,
    annualIntroSavings,
    regularAnnual,
    hasOffer: (plan: PlanRecord) => !!plan.discount_active && base(plan) > (count(plan.price) ?? 0),
    /**
     * The price per month without the plan's offer, for showing it struck through. With monthly payments, undefined if
     * no offer lowers the price.
     */
    compareMonthly(plan: PlanRecord): number | undefined {
      if (annual) return display(base(plan));
      return base(plan) > monthly(plan) ? Math.round(base(plan)) : undefined;
    },
    intervalMonthly(plan: PlanRecord): number {
      if (isTest(plan)) return Math.round(count(plan.price) ?? 1);
      if (annual && hasIntro(plan)) return Math.round(firstYear(plan) / 12);
      return display(monthly(plan));
    },
    intervalAnnual(plan: PlanRecord): number {
      if (isTest(plan)) return Math.round((count(plan.price) ?? 0) * 12);
      return annual && hasIntro(plan) ? firstYear(plan) : annualTotal(monthly(plan));
    },
  };
}

interface OfferFor {
  lang: string;
  annual: boolean;
  /** How many dollars the plan's offer saves in the first year. */
  annualSavings: number;
}

/** The texts that describe a plan's offer; undefined if it has none. */
export function pricingOffer(plan: PlanRecord, { lang, annual, annualSavings }: OfferFor) {
  const { type, value: given, duration_months, message, messages } = plan.discount ?? {};
  const worth = count(given);
  if (!plan.discount_active || !worth) return undefined;
  const value = type === 'amount' ? dollars(worth) : percentage(worth, lang);
  const months = count(duration_months) ?? 0;
  if (months > 0) {
    const duration = unit(months, 'month', lang);
    const headline =
      annual && annualSavings > 0
        ? t('upgrade.pricing.annualSavings', { value: dollars(Math.round(annualSavings)) })
        : t('upgrade.pricing.offerForDuration', { value, duration });
    const subline = annual
      ? t('upgrade.pricing.annualOfferDetails', { value, duration })
      : t('dom.upgrade.047');
    return { headline, subline };
  }
  return {
    headline: t(type === 'amount' ? 'upgrade.pricing.monthlySavings' : 'upgrade.pricing.percentOff', {
      value,
    }),
    subline: messages?.[lang] || (lang === 'en' && message) || t('dom.upgrade.042'),
  };
}

/** How much time is left of an offer. Empty for an offer that shows no countdown. */
export function pricingCountdown(plan: PlanRecord, now: number, lang: string): string {
  const { show_countdown, ends_at } = plan.discount ?? {};
  if (!plan.discount_active || !show_countdown || !ends_at) return '';
  const end = new Date(ends_at).getTime(); // without a time zone this is the owner's local time, as on the website
  if (!end) return '';
  const left = end - now;
  if (left <= 0) return t('upgrade.pricing.endsSoon');
  const days = Math.floor(left / DAY_MS);
  const hours = Math.floor((left % DAY_MS) / HOUR_MS);
  const minutes = Math.floor((left % HOUR_MS) / MINUTE_MS);
  const units = days
    ? [unit(days, 'day', lang), unit(hours, 'hour', lang)]
    : hours
      ? [unit(hours, 'hour', lang), unit(minutes, 'minute', lang)]
      : [unit(minutes, 'minute', lang)];
  const duration = new Intl.ListFormat(lang, { type: 'unit', style: 'short' }).format(units);
  return t('upgrade.pricing.timeLeft', { duration });
}

export const money = (value: unknown, currency: string | undefined, lang: string) =>
  formatPrice(count(value) ?? 0, currency || 'USD', lang);

const percentage = (value: number, lang: string) =>
  new Intl.NumberFormat(lang, {
    style: 'percent',
    maximumFractionDigits: Number.isInteger(value) ? 0 : 1,
  }).format(value / 100);

const unit = (value: number, unit: string, lang: string) =>
  new Intl.NumberFormat(lang, { style: 'unit', unit, unitDisplay: 'long' }).format(value);

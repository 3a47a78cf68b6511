// The work rules with every number as the text in its field.
import { readNumber } from '../../kit/index.ts';
import type { RuleSetRules, Tier } from '../records.ts';

export type TierTexts = [hours: string, percent: string];

type Optional = 'night_daily_hours' | 'weekly_hours' | 'max_daily_hours' | 'max_weekly_overtime_hours';

export interface RulesForm extends Record<Optional | 'weekly_rate' | 'rest_day_rate', string> {
  week_start: number;
  rest_days: number[];
  daily_tiers: TierTexts[];
  rest_day_tiers: TierTexts[];
  seventh_day: boolean;
}

/** A rate as percent: 1.3333 is "133.33". */
const percentText = (rate: number) => String(Math.round(rate * 10_000) / 100);
const rateOf = (percent: string) => {
  const value = readNumber(percent);
  return value === undefined ? undefined : Math.round(value * 100) / 10_000;
};
const tierTexts = (tiers: Tier[]) =>
  tiers.map(([hours, rate]): TierTexts => [String(hours), percentText(rate)]);

export function rulesToForm(rules: RuleSetRules): RulesForm {
  const text = (key: Optional) => String(rules[key] ?? '');
  return {
    week_start: rules.week_start,
    rest_days: rules.rest_days,
    daily_tiers: tierTexts(rules.daily_tiers),
    night_daily_hours: text('night_daily_hours'),
    weekly_hours: text('weekly_hours'),
    weekly_rate: percentText(rules.weekly_rate),
    rest_day_rate: percentText(rules.rest_day_rate),
    rest_day_tiers: tierTexts(rules.rest_day_tiers),
    max_daily_hours: text('max_daily_hours'),
    max_weekly_overtime_hours: text('max_weekly_overtime_hours'),
    seventh_day: rules.seventh_day,
  };
}

/** The rules in the form; undefined if a number can't be read. An empty optional number switches its rule off. */
export function formToRules(form: RulesForm): RuleSetRules | undefined {
  const optional = (key: Optional) => (form[key].trim() ? readNumber(form[key]) : null);
  const tiers = (texts: TierTexts[]) => texts.map(([hours, percent]) => [readNumber(hours), rateOf(percent)]);
  const rules = {
    week_start: form.week_start,
    rest_days: form.rest_days,
    daily_tiers: tiers(form.daily_tiers),
    night_daily_hours: optional('night_daily_hours'),
    weekly_hours: optional('weekly_hours'),
    weekly_rate: rateOf(form.weekly_rate),
    rest_day_rate: rateOf(form.rest_day_rate),
    rest_day_tiers: tiers(form.rest_day_tiers),
    max_daily_hours: optional('max_daily_hours'),
    max_weekly_overtime_hours: optional('max_weekly_overtime_hours'),
    seventh_day: form.seventh_day,
  };
  const isRead = !Object.values(rules).flat(2).includes(undefined);
  return isRead ? (rules as RuleSetRules) : undefined;
}

export const MOST_TIERS = 4;

/** A new tier, two hours and 25 % above the last one. */
export function nextTier(tiers: TierTexts[]): TierTexts {
  const last = tiers.at(-1);
  if (!last) return ['8', '125'];
  const [hours, percent] = [readNumber(last[0]) ?? 0, readNumber(last[1]) ?? 100];
  return [String(Math.min(24, hours + 2)), String(Math.min(500, percent + 25))];
}

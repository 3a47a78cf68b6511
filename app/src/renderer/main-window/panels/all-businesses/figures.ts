// The weekly figures of a business: which are shown, and how they are formatted.
import type { BusinessGoal, BusinessNumber, BusinessStanding } from '../../../../shared/records/business.ts';
import { formatMoney } from '../../../words/figures.ts';

const ORDER = [
  'paid',
  'new_records',
  'waiting_for_answer',
  'people_wrote',
  'visits',
  'calls',
  'work_failed',
  'mail_unread',
  'mail_received',
];
const GOOD_WHEN_LOWER = ['work_failed', 'waiting_for_answer', 'mail_unread'];
/** The least number whose change is shown in percent. For a smaller number, the percentage would exaggerate. */
const COMPARED_FROM = 10;

const rank = ({ key }: BusinessNumber) => (ORDER.includes(key) ? ORDER.indexOf(key) : ORDER.length);

/** The figures worth showing, in order. Leaves out how much waits for the owner: the list at the top shows that. */
export const counted = ({ numbers }: BusinessStanding) =>
  (numbers?.numbers ?? [])
    .filter(({ key, now, before }) => key !== 'waiting_for_owner' && (now || before))
    .sort((one, other) => rank(one) - rank(other));

export function change({ key, now, before }: BusinessNumber) {
  const [from, to] = [Number(before) || 0, Number(now) || 0];
  if (from < COMPARED_FROM || to === from) return undefined;
  const rose = to > from;
  return {
    mark: `${rose ? '▲' : '▼'} ${Math.round((Math.abs(to - from) / from) * 100)}%`,
    isGood: rose !== GOOD_WHEN_LOWER.includes(key),
  };
}

export function amount(value: number | null | undefined, language: string, unit?: string): string {
  const number = Number(value) || 0;
  const plain = number.toLocaleString(language, { maximumFractionDigits: 1 });
  if (!unit) return plain;
  if (!/^[a-z]{3}$/i.test(unit)) return `${plain} ${unit}`;
  return formatMoney(number, language, { currency: unit, maximumFractionDigits: 0 });
}

/**
 * The progress of a goal. `percent` is undefined for a goal that has no number to reach and no progress yet, which is
 * shown without a bar.
 */
export function goalProgress({ target, current, progress }: BusinessGoal) {
  const isCounted = Number.isFinite(target) && Number(target) > 0 && Number.isFinite(current);
  const reached = isCounted ? (Number(current) / Number(target)) * 100 : Number(progress) || 0;
  return { isCounted, percent: isCounted || reached ? Math.min(100, Math.max(0, reached)) : undefined };
}

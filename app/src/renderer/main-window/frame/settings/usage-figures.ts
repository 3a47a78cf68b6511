import type { UsageSummary } from '../../../../shared/records/owner-settings.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { t, tf } from '../../../words/lookup.ts';

type Month = Pick<UsageSummary, 'used' | 'total' | 'daysToReset'>;

export function usedPercent({ used, total }: Pick<Month, 'used' | 'total'>): number {
  return total > 0 ? Math.max(0, Math.min(100, Math.round((used / total) * 100))) : 0;
}

export function usageLine({ used, total, daysToReset: n }: Month): string {
  return joined(
    tf('set_usage_month_desc', { used: formatNumber(used), total: formatNumber(total) }),
    n !== null && (n === 1 ? t('set_usage_resets_one') : tf('set_usage_resets', { n: formatNumber(n) })),
  );
}

/** Heights in percent of the highest day. An empty day keeps a small bar, so that it can be pointed at. */
export function barHeights(values: number[]): number[] {
  const highest = Math.max(1, ...values);
  return values.map((value) => Math.max(3, Math.round((value / highest) * 100)));
}

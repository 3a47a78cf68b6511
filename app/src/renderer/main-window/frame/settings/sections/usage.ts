import type { UsageSummary } from '../../../../../shared/records/owner-settings.ts';
import { meter } from '../../../../controls/meter.ts';
import { el } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { nameControl } from '../../../../words/bound-texts.ts';
import { formatNumber } from '../../../../words/figures.ts';
import { t } from '../../../../words/lookup.ts';
import { shortDate } from '../../../../words/relative-time.ts';
import { ownCalls, reading } from '../read-state.ts';
import { row, type Row } from '../row.ts';
import { barHeights, usageLine, usedPercent } from '../usage-figures.ts';

export function usageRows(): Row[] {
  // leaves out the agents' credits: no row of this section shows them, and the billing section reads them anyway
  const usage = reading(() => ownCalls().settingsUsage({ agentCredits: false }));
  return [
    row({
      label: 'set_usage_month',
      search: ['set_usage_month_desc'],
      reads: usage,
      says: { id: 'settings-usage-desc', text: usageLine },
      fill({ slot }) {
        const { element, show } = meter(() => t('set_usage_month'));
        element.id = 'settings-usage-meter';
        slot.append(element);
        return (summary) => show(usedPercent(summary));
      },
    }),
    row({
      label: 'set_usage_daily',
      about: 'set_usage_daily_desc',
      wide: true,
      reads: usage,
      fill({ slot }) {
        const bars = slot.appendChild(el('div'));
        bars.id = 'settings-usage-bars';
        return ({ daily }) => bars.replaceChildren(...dayBars(daily));
      },
    }),
    row({
      label: 'set_usage_full',
      about: 'set_usage_full_desc',
      action: { id: 'settings-usage-report', label: 'set_open_website', icon: 'external', run: openReport },
    }),
  ];
}

function dayBars(daily: UsageSummary['daily']): HTMLElement[] {
  if (!daily.length) return [el('p', 'empty', () => t('set_usage_none'))];
  const heights = barHeights(daily.map(({ value }) => value));
  return daily.map(({ date, value }, index) => {
    const day = el('span', value ? 'usage-day' : 'usage-day zero');
    day.role = 'img';
    day.style.setProperty('--height', `${heights[index]}%`);
    const words = () => `${shortDate(date)}: ${formatNumber(value)}`;
    return nameControl(day, words);
  });
}

async function openReport() {
  if (!(await qv2.openAuthed('/credit-usage'))) throw new Error(t('link_not_opened'));
}

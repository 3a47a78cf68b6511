import { h } from '../../shared/h.ts';
import { nowRef } from '../live-model/clock.ts';
import { LANG } from './language.ts';
import { t } from './words.ts';

/** Texts for English and Hebrew; for other languages the browser provides the texts. "#" is the number. */
const own: Record<string, Record<string, { one?: string; two?: string; other: string }>> = {
  en: {
    minute: { one: '1 minute ago', other: '# minutes ago' },
    hour: { one: '1 hour ago', other: '# hours ago' },
    day: { one: 'yesterday', other: '# days ago' },
    month: { other: '# months ago' },
  },
  he: {
    minute: { one: 'לפני דקה', two: 'לפני שתי דקות', other: 'לפני # דקות' },
    hour: { one: 'לפני שעה', two: 'לפני שעתיים', other: 'לפני # שעות' },
    day: { one: 'אתמול', two: 'לפני יומיים', other: 'לפני # ימים' },
    month: { two: 'לפני חודשיים', other: 'לפני # חודשים' },
  },
};

const DAY = 86_400;

/** How long ago a time was; empty for 0. */
export function relTime(ms: number): string {
  if (!ms) return '';
  const seconds = Math.max(0, (nowRef() - ms) / 1000);
  if (seconds < 60) return t('justNow');
  if (seconds < 3600) return said('minute', seconds / 60);
  if (seconds < DAY) {
    const hours = Math.round(seconds / 3600);
    return hours === 24 ? said('day', 1) : said('hour', hours);
  }
  return seconds < 45 * DAY ? said('day', seconds / DAY) : said('month', seconds / 30 / DAY);
}

/** A relative time in its own element, so that `tellTimes` can update it without redrawing the text around it. */
export const timeSince = (at: number) => h('time', { dataset: { at } }, relTime(at));

export function tellTimes(list: HTMLElement) {
  for (const time of list.querySelectorAll<HTMLElement>('time[data-at]')) {
    const words = relTime(Number(time.dataset.at));
    if (time.textContent !== words) time.textContent = words;
  }
}

function said(unit: 'minute' | 'hour' | 'day' | 'month', amount: number): string {
  const n = Math.round(amount);
  const forms = own[LANG]?.[unit];
  if (!forms) return new Intl.RelativeTimeFormat(`${LANG}-u-nu-latn`, { numeric: 'auto' }).format(-n, unit);
  const form = n === 1 ? forms.one : n === 2 ? forms.two : undefined;
  return (form ?? forms.other).replace('#', String(n));
}

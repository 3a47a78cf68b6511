import { serverDate, type PlatformTime } from '../../shared/platform-time.ts';
import { LANG } from './language.ts';

/** The clock time, with the date unless it is today. Empty for no time. */
export function clockTime(time: PlatformTime): string {
  const at = serverDate(time);
  if (Number.isNaN(at.getTime())) return '';
  const clock = { hour: '2-digit', minute: '2-digit' } as const;
  const day = { day: 'numeric', month: 'short' } as const;
  const isToday = at.toDateString() === new Date().toDateString();
  return new Intl.DateTimeFormat(`${LANG}-u-nu-latn`, isToday ? clock : { ...day, ...clock }).format(at);
}

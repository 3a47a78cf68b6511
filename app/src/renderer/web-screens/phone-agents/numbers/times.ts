// Short dates and times for phone numbers and payments. Empty if the time can't be read.
import { serverDate } from '../../../shared/platform-time.ts';
import { dateFormatter } from '../../runtime/formatters.ts';

export const formatPlatformDate = (time: string, lang: string) =>
  written(time, lang, { day: 'numeric', month: 'short', year: 'numeric' });

export const formatPlatformDateTime = (time: string, lang: string) =>
  written(time, lang, { dateStyle: 'short', timeStyle: 'short' });

function written(time: string, lang: string, style: Intl.DateTimeFormatOptions) {
  const date = serverDate(time);
  return Number.isNaN(date.getTime()) ? '' : dateFormatter(lang, style).format(date);
}

// Shows the times that the platform sends. Empty without a valid time.
import { instantOf } from '../../shared/platform-time.ts';
import { lookupLanguage } from '../../words/lookup.ts';
import { fmtDate } from '../host/index.ts';

export function day(value: string | null | undefined, clock?: Intl.DateTimeFormatOptions): string {
  const time = instantOf(value);
  if (!time) return '';
  const isThisYear = time.getFullYear() === new Date().getFullYear();
  return fmtDate(time, {
    day: 'numeric',
    month: 'short',
    ...(!isThisYear && { year: 'numeric' }),
    ...clock,
  });
}

export const dayTime = (value: string | null | undefined) =>
  day(value, { hour: '2-digit', minute: '2-digit' });

/** A time as text such as "in 3 days" or "yesterday", in whole units only. */
export function relative(value: string | null | undefined): string {
  const time = instantOf(value);
  if (!time) return '';
  const seconds = Math.round((time.getTime() - Date.now()) / 1000);
  const away = Math.abs(seconds);
  const [unit, length] =
    away < 3600
      ? (['minute', 60] as const)
      : away < 86_400
        ? (['hour', 3600] as const)
        : (['day', 86_400] as const);
  const wording = new Intl.RelativeTimeFormat(lookupLanguage(), { numeric: 'auto' });
  // some languages say the number twice: "two days ago (2)"
  return wording.format(Math.trunc(seconds / length), unit).replace(/\s*\(\d+\)$/, '');
}

/** Writes a date without a time, such as a signer's answer or a deadline. Other texts are returned unchanged. */
export const plainDate = (text: string) =>
  /^\d{4}-\d\d-\d\d$/.test(text) ? fmtDate(text, { day: 'numeric', month: 'long', year: 'numeric' }) : text;

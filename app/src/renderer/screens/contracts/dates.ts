// Reads and shows the times that the platform sends.
import { lookupLanguage } from '../../words/lookup.ts';

const ZONE = /(Z|[+-]\d\d:?\d\d)$/;

/** Reads a time of the platform. A time without a zone is in UTC. A date counts as its midnight in UTC. */
export function moment(value: string | null | undefined): Date | undefined {
  if (!value) return undefined;
  const text = ZONE.test(value) ? value : `${value}${value.includes('T') ? 'Z' : 'T00:00:00Z'}`;
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? undefined : time;
}

/** The time as text, in the window's language, or in the system's if the window's isn't supported. */
function written(time: Date, options: Intl.DateTimeFormatOptions): string {
  try {
    return new Intl.DateTimeFormat(lookupLanguage(), options).format(time);
  } catch {
    return new Intl.DateTimeFormat(undefined, options).format(time);
  }
}

export function day(value: string | null | undefined, clock?: Intl.DateTimeFormatOptions): string {
  const time = moment(value);
  if (!time) return '';
  const isThisYear = time.getFullYear() === new Date().getFullYear();
  return written(time, {
    day: 'numeric',
    month: 'short',
    ...(!isThisYear && { year: 'numeric' }),
    ...clock,
  });
}

export const dayTime = (value: string | null | undefined) =>
  day(value, { hour: '2-digit', minute: '2-digit' });

/** A time as text such as "in 3 days" or "yesterday", in whole units only. Empty without a valid time. */
export function relative(value: string | null | undefined): string {
  const time = moment(value);
  if (!time) return '';
  const seconds = Math.round((time.getTime() - Date.now()) / 1000);
  const away = Math.abs(seconds);
  const [unit, length] =
    away < 3600
      ? (['minute', 60] as const)
      : away < 86_400
        ? (['hour', 3600] as const)
        : (['day', 86_400] as const);
  try {
    const wording = new Intl.RelativeTimeFormat(lookupLanguage(), { numeric: 'auto' });
    // some languages say the number twice: "two days ago (2)"
    return wording.format(Math.trunc(seconds / length), unit).replace(/\s*\(\d+\)$/, '');
  } catch {
    return '';
  }
}

/** Writes a date without a time, such as a signer's answer or a deadline. It is the same day in every time zone. */
export function plainDate(text: string): string {
  if (!/^\d{4}-\d\d-\d\d$/.test(text)) return text;
  const time = new Date(`${text}T00:00:00Z`);
  if (Number.isNaN(time.getTime())) return text;
  return written(time, { day: 'numeric', month: 'long', year: 'numeric', timeZone: 'UTC' });
}

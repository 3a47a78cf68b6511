import { MINUTE_MS } from '../../../../shared/durations.ts';
import { tf } from '../../../words/lookup.ts';

/** The time left in whole minutes: "30m", or "2:05" from an hour on. */
export function timeLeftText(ms: number): string {
  const minutes = Math.round(Math.max(0, ms) / MINUTE_MS);
  if (minutes < 60) return tf('perm_bypass_minutes', { n: minutes });
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
}

/** Milliseconds until the text for `ms` changes. */
export const untilNextMinute = (ms: number) => ((Math.max(0, ms) + MINUTE_MS / 2) % MINUTE_MS) + 1;

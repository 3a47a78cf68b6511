import { DAY_MS } from '../../../../shared/durations.ts';
import { isolate } from '../../../words/isolate.ts';
import { formatCount } from '../../kit/index.ts';
import { dateFormatter } from '../../runtime/formatters.ts';
import type { Speech } from '../../runtime/index.ts';
import { formatUsd } from './labels.ts';
import type { VoiceCampaignConfig } from './records.ts';

const MONDAY = Date.UTC(2024, 0, 1);

/** The name of a day of the week. Day 0 is Monday. */
export const dayName = (day: number, weekday: 'short' | 'long' | 'narrow', lang: string) =>
  dateFormatter(lang, { weekday, timeZone: 'UTC' }).format(MONDAY + day * DAY_MS);

/** What the owner reads before anybody is called. `left` is how many people haven't been called yet. */
export function startSummary(
  config: VoiceCampaignConfig,
  left: number | undefined,
  { say, lang }: Speech,
): string[] {
  const { caller_numbers, windows, timezone, budget_usd } = config;
  const hours = windows.map(
    ({ days, start, end }) =>
      `${days.map((day) => dayName(day, 'short', lang)).join(', ')} ${isolate(`${start}–${end}`)}`,
  );
  return [
    say('People to call: up to {0}', [left === undefined ? '…' : formatCount(left, lang)]),
    say('Caller numbers: {0}', [caller_numbers.map(isolate).join(', ')]),
    say('Calling hours: {0}', [`${hours.join('; ')} (${isolate(timezone.replaceAll('_', ' '))})`]),
    budget_usd ? say('Budget: {0}', [formatUsd(budget_usd)]) : say('Budget: no limit'),
  ];
}

import { isolate } from '../../../words/isolate.ts';
import { formatCount, weekdayName } from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';
import { formatUsd } from './labels.ts';
import type { VoiceCampaignConfig } from './records.ts';

/** What the owner reads before anybody is called. `left` is how many people haven't been called yet. */
export function startSummary(
  config: VoiceCampaignConfig,
  left: number | undefined,
  { say, lang }: Speech,
): string[] {
  const { caller_numbers, windows, timezone, budget_usd } = config;
  const hours = windows.map(
    ({ days, start, end }) =>
      `${days.map((day) => weekdayName(day, lang, 'short')).join(', ')} ${isolate(`${start}–${end}`)}`,
  );
  return [
    say('People to call: up to {0}', [left === undefined ? '…' : formatCount(left, lang)]),
    say('Caller numbers: {0}', [caller_numbers.map(isolate).join(', ')]),
    say('Calling hours: {0}', [`${hours.join('; ')} (${isolate(timezone.replaceAll('_', ' '))})`]),
    budget_usd ? say('Budget: {0}', [formatUsd(budget_usd)]) : say('Budget: no limit'),
  ];
}

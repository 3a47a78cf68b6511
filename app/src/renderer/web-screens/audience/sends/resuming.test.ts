import { expect, test } from 'vitest';
import { readCampaign } from './campaign-records.ts';
import { hasMissedItsTime, whatIsLeft } from './resuming.ts';

const noon = Date.UTC(2026, 6, 1, 12);

// the platform writes its instants in several ways, and never in this computer's zone
test.each([
  ['2026-07-01T11:59:00', true],
  ['2026-07-01 11:59:00', true],
  ['2026-07-01T13:59:00+02:00', true],
  ['2026-07-01T12:00:00', false],
  ['2026-07-01T12:01:00Z', false],
  ['', false],
])('a send planned for %s: would it leave at once at noon?', (time, isMissed) => {
  const send = (send_strategy: string) => readCampaign({ send_strategy, send_window_start_at: time });
  expect(
    ['scheduled', 'sequence', 'window'].map((one) => hasMissedItsTime(send(one), noon + 30_000)),
  ).toEqual(Array<boolean>(3).fill(isMissed));
  expect(hasMissedItsTime(send('immediate'), noon)).toBe(false);
});

test('who got it doesn’t get it again, and a time that has passed is none', () => {
  const campaign = { total_count: 9, delivered_count: 5, failed_count: 1 };
  const at = (next_send_at: string) => whatIsLeft(readCampaign({ ...campaign, next_send_at }), noon);
  expect(['2026-07-01T12:30:00', '2026-07-01T11:30:00', ''].map(at)).toEqual([
    { people: 3, at: '2026-07-01T12:30:00' },
    { people: 3 },
    { people: 3 },
  ]);
});

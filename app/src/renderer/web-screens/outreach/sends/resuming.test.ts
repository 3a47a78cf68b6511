import { expect, test, vi } from 'vitest';
import { readCampaign, readDetails } from './campaign-records.ts';
import { hasMissedItsTime, resumeCampaign, askHowToResume, whatIsLeft } from './resuming.ts';

const noon = Date.UTC(2026, 6, 1, 12);

// the platform writes times in several forms; without a zone they are UTC, not this computer's time
test.each([
  ['2026-07-01T11:59:00', true],
  ['2026-07-01 11:59:00', true],
  ['2026-07-01T13:59:00+02:00', true],
  ['2026-07-01T12:00:00', false],
  ['2026-07-01T12:01:00Z', false],
  ['', false],
])('a send planned for %s: has it missed its time at noon?', (time, isMissed) => {
  const send = (send_strategy: string) => readCampaign({ send_strategy, send_window_start_at: time });
  expect(
    ['scheduled', 'sequence', 'window'].map((one) => hasMissedItsTime(send(one), noon + 30_000)),
  ).toEqual(Array<boolean>(3).fill(isMissed));
  expect(hasMissedItsTime(send('immediate'), noon)).toBe(false);
});

test('only people who haven’t got the campaign are counted, and a past time isn’t given as its next one', () => {
  const campaign = { total_count: 9, delivered_count: 5, failed_count: 1 };
  const at = (next_send_at: string) => whatIsLeft(readCampaign({ ...campaign, next_send_at }), noon);
  expect(['2026-07-01T12:30:00', '2026-07-01T11:30:00', ''].map(at)).toEqual([
    { people: 3, at: '2026-07-01T12:30:00' },
    { people: 3 },
    { people: 3 },
  ]);
});

test.each([
  ['2099-01-01T12:00:00', false, 0, 'as planned'],
  ['2020-01-01T12:00:00', true, 1, 'as planned'],
  ['2020-01-01T12:00:00', false, 1, 'plan anew'],
])(
  'resuming a send planned for %s asks the owner only if that has passed (wanted now: %s)',
  async (time, isWanted, questions, way) => {
    const send = readCampaign({ send_strategy: 'scheduled', send_window_start_at: time, total_count: 9 });
    const ask = vi.fn(async (_people: number) => isWanted);
    expect(await askHowToResume(send, ask)).toBe(way);
    expect(ask.mock.calls).toEqual(Array(questions).fill([9]));
  },
);

test.each([
  { when: 'the owner wants it', asks: 1, leaves: 1 },
  { when: 'the owner doesn’t', says: false, asks: 1, leaves: 0 },
  { when: 'it went on after a lost answer', status: 'sending', asks: 0, leaves: 0 },
  { when: 'somebody has canceled it meanwhile', status: 'cancelled', asks: 0, leaves: 0 },
  { when: 'nobody can say how many are left', isAway: true, asks: 0, leaves: 0 },
])('a paused campaign is resumed $leaves times when $when', async (given) => {
  const { status = 'paused', says = true, isAway = false, asks, leaves } = given;
  const record = { campaign: { id: 'c', status, total_count: 9, delivered_count: 5 } };
  const api = {
    campaign: vi.fn(async () => {
      if (isAway) throw new Error('No answer came');
      return readDetails(record);
    }),
    resume: vi.fn(async () => ({})),
  };
  const isWanted = vi.fn(async (_left: object) => says);
  const outcome = resumeCampaign(api, 'c', isWanted);
  await (isAway ? expect(outcome).rejects.toThrow('No answer came') : outcome);
  expect(isWanted.mock.calls).toEqual(Array(asks).fill([{ people: 4 }]));
  expect(api.resume).toHaveBeenCalledTimes(leaves);
});

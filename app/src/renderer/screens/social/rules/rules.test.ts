import { expect, test } from 'vitest';
import { panSteps } from './calendar-pan.ts';
import { dayList, monthGrid, shiftMonth } from './calendar-days.ts';
import { captionPreview } from './caption-preview.ts';
import { firstName, postErrorText } from './post-text.ts';
import { defaultStartDate, orderedPick, seriesCandidates, seriesDates } from './series-plan.ts';

const berlin = 'Europe/Berlin';
const keys = (days: { key: string }[]) => days.map(({ key }) => key);

test('a week is seven dates, also when the clocks change in it', () => {
  const week = dayList(new Date('2026-03-29T10:00Z'), berlin, 7, 1);
  expect(keys(week)).toEqual([23, 24, 25, 26, 27, 28, 29].map((day) => `2026-03-${day}`));
  expect(week.at(-1)?.start.toISOString()).toBe('2026-03-28T23:00:00.000Z');
  expect(keys(dayList(new Date('2026-03-08T12:00Z'), 'UTC', 7, 1))[0]).toBe('2026-03-02');
  expect(keys(dayList(new Date('2026-03-05T12:00Z'), 'UTC', 14))[0]).toBe('2026-03-05');
});

test.each([
  ['2026-02-10', 0, 28],
  ['2026-02-10', 1, 35],
  ['2026-08-10', 0, 42],
  ['2026-08-10', 1, 42],
] as const)('the month of %s, with weeks from day %i, has %i cells', (day, weekStart, count) => {
  const cells = monthGrid(new Date(`${day}T12:00Z`), 'UTC', weekStart);
  expect(cells).toHaveLength(count);
  expect(cells.slice(0, 7).some(({ d, inMonth }) => d === 1 && inMonth)).toBe(true);
});

test('another month keeps the day, or takes its last one', () => {
  const shifted = (months: number) => shiftMonth(new Date('2026-01-31T08:00Z'), 'UTC', months).toISOString();
  expect([shifted(1), shifted(-2), shifted(12)].map((time) => time.slice(0, 10))).toEqual([
    '2026-02-28',
    '2025-11-30',
    '2027-01-31',
  ]);
});

const line = (length: number, ...blanks: number[]) =>
  Array.from({ length }, (_, at) => (blanks.includes(at) ? ' ' : 'x')).join('');

test.each([
  ['cut back to a late blank', line(120, 70), 'instagram', 70, true],
  ['a line of just the limit too', line(90, 80), 'instagram', 80, true],
  ['but not to an early one', line(120, 40), 'instagram', 90, true],
  ['a later line counts as cut', 'Hello\nthere', 'instagram', 5, true],
  ['blank lines do not', 'Hello\n \n', 'instagram', 5, false],
  ['each network has its limit', line(120), 'tiktok', 80, true],
  ['others have the usual one', line(120), 'linkedin', 90, true],
  ['no emoji is halved', `${line(89)}😀 and more`, 'instagram', 89, true],
  ['nothing is nothing', undefined, 'youtube', 0, false],
])('a caption in a feed: %s', (_, caption, network, length, isCut) => {
  const preview = captionPreview(caption, network);
  expect([preview.short.length, preview.isCut]).toEqual([length, isCut]);
});

test('a series takes what can be planned, in natural order, one every few days', () => {
  const item = (title: string, stage = 'idea') => ({ id: title, title, stage });
  const items = [item('Episode 10'), item('episode 9'), item('Old', 'published'), item('Épisode 2')];
  const candidates = seriesCandidates(items);
  expect(orderedPick(candidates, ['Old', 'Episode 10', 'Épisode 2'])).toEqual(['Épisode 2', 'Episode 10']);
  expect(seriesDates('2026-01-30', 3)).toEqual(['2026-01-30', '2026-01-31', '2026-02-01']);
  expect(seriesDates('2026-01-30', 2, 2.7)).toEqual(['2026-01-30', '2026-02-01']);
  expect([seriesDates('2026-01-30T10:00', 3), seriesDates('2026-01-30', 0)]).toEqual([[], []]);
  const late = Date.parse('2026-12-31T23:30Z');
  expect(['UTC', berlin].map((zone) => defaultStartDate(zone, late))).toEqual(['2027-01-01', '2027-01-02']);
});

test('a post’s error and its people read as words', () => {
  expect(postErrorText('no_account: threads')).toMatch(/^No account is connected/);
  expect(postErrorText('Too long / ארוך מדי')).toBe('Too long');
  expect(['@dana.l', { name: 'Dana Levi' }, { username: 'dana' }, undefined].map(firstName)).toEqual([
    '@dana.l'.slice(1),
    'Dana',
    'dana',
    '',
  ]);
});

test('a drag moves the calendar by whole steps and keeps the rest', () => {
  expect(panSteps(0, -250, 120)).toEqual({ steps: 2, rest: -10 });
  expect(panSteps(0, -250, 120, { rtl: true }).steps).toBe(-2);
  expect(panSteps(0, -250, 120, { rtl: true, vertical: true }).steps).toBe(2);
  expect(panSteps(0, 100, 120)).toEqual({ steps: 0, rest: 100 });
  expect(panSteps(100, 30, 120)).toEqual({ steps: -1, rest: 10 });
});

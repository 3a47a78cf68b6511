import { expect, test } from 'vitest';
import type { BusinessStanding } from '../../../../shared/records/business.ts';
import { amount, change, counted, goalProgress } from './figures.ts';
import { isFresh } from './freshness.ts';
import { splitByActivity, status } from './standing.ts';
import { someOfEachBusiness, lineText } from './waiting-lines.ts';

const now = Date.parse('2026-03-15T12:00:00Z');

test('an item is old from exactly 14 days on, and never without a readable time', () => {
  const times = ['2026-03-01T12:00:01', '2026-03-01T12:00:00', 'soon', undefined];
  expect(times.map((at) => isFresh({ at }, now))).toEqual([true, false, true, true]);
});

test('a busy business hides no other, and the lines keep the order of the list', () => {
  const items = [...'AAAAAAB'].map((business_id, at) => ({ business_id, at }));
  expect(someOfEachBusiness(items, 5).map(({ at }) => at)).toEqual([0, 1, 2, 3, 6]);
});

test.each([
  ['approval', '⚠️ Pay #12 to a_b@mill.example — It is due', 'Pay #12 to a_b@mill.example'],
  ['approval', '🎂', '🎂'],
  ['question', '🎂 **Which**\n[cake](https://cakes.example)?', 'Which cake?'],
])('the line of %s "%s"', (type, text, line) => expect(lineText({ type, text })).toBe(line));

test.each([
  ['paid', 9, 30, undefined],
  ['paid', 10, 15, { mark: '▲ 50%', isGood: true }],
  ['work_failed', 20, 10, { mark: '▼ 50%', isGood: true }],
  ['work_failed', 10, 20, { mark: '▲ 100%', isGood: false }],
])('%s from %i to %i', (key, before, now, shown) => expect(change({ key, before, now })).toEqual(shown));

test('figures are ordered, those that say nothing are left out, and money has no decimals', () => {
  const numbers = [
    { key: 'other', now: 1 },
    { key: 'visits', now: 0, before: 4 },
    { key: 'waiting_for_owner', now: 2 },
    { key: 'calls', now: 0, before: 0 },
    { key: 'paid', now: 5 },
  ];
  expect(counted({ id: '', numbers: { numbers } }).map(({ key }) => key)).toEqual([
    'paid',
    'visits',
    'other',
  ]);
  expect([amount(1200.6, 'en', 'USD'), amount(2.25, 'en'), amount(3, 'en', 'points')]).toEqual([
    '$1,201',
    '2.3',
    '3 points',
  ]);
});

test.each([
  [{ target: 8, current: 2 }, true, 25],
  [{ target: 8, current: 20 }, true, 100],
  [{ target: 0, current: 2, progress: 40 }, false, 40],
  [{ target: 8, current: null }, false, undefined],
])('the bar of %o', (goal, isCounted, percent) => expect(goalProgress(goal)).toEqual({ isCounted, percent }));

test('the status line is the most pressing thing that applies', () => {
  let business: BusinessStanding = { id: '', goals: [{ title: 'Of all', whole_account: true }] };
  const lines = [
    { about: '**Bread**' },
    { goals: [{ title: 'Goal' }] },
    { matters: [{ id: '1', title: 'Matter' }] },
    { review: { said: { text: 'Said' } } },
    { matters: [{ id: '1' }, { id: '2', title: 'Oven', due_at: '2026-03-15T11:00' }] },
    { unread: true },
  ].map((more) => Object.values(status((business = { ...business, ...more }), now)).join(' '));
  expect(lines).toEqual(['Bread', 'Goal', 'Matter', 'Said', 'late Oven', 'unread ']);
});

test('quiet businesses fold only under a busy one', () => {
  const [one, other] = [{ id: 'one', goals: [{ whole_account: true }] }, { id: 'other' }];
  expect(splitByActivity([one, other], () => 0)).toEqual({ listed: [one, other], quiet: [] });
  expect(splitByActivity([one, other], (id) => Number(id === 'other'))).toEqual({
    listed: [other],
    quiet: [one],
  });
});

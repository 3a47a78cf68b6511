import { expect, test } from 'vitest';
import { trendLines } from './trend.ts';

const day = (conversations: number, with_lead = 0) => ({ day: '2026-01-01', conversations, with_lead });

test('both lines share the scale of the busiest day', () => {
  const { runs, leads } = trendLines([day(10, 5), day(0), day(20, 20)]);
  expect(runs).toEqual([
    { x: 0, y: 76 },
    { x: 400, y: 140 },
    { x: 800, y: 12 },
  ]);
  expect(leads.map(({ y }) => y)).toEqual([108, 140, 12]);
});

test('one day stands in the middle, and days without calls lie on the axis', () => {
  expect(trendLines([day(3)]).runs).toEqual([{ x: 400, y: 12 }]);
  expect(trendLines([day(0), day(0)]).runs.map(({ y }) => y)).toEqual([140, 140]);
});

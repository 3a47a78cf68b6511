import { expect, test } from 'vitest';
import { barHeights, usageLine, usedPercent } from './usage-figures.ts';

test.each([
  [5, 0, 0],
  [1840, 5500, 33],
  [900, 500, 100],
])('%i of %i credits fill the meter to %i', (used, total, percent) => {
  expect(usedPercent({ used, total })).toBe(percent);
});

test('the reset is told whenever it is known, also for today', () => {
  const line = (daysToReset: number | null) => usageLine({ used: 1840, total: 5500, daysToReset });
  expect(line(null)).toBe('1,840 of 5,500 credits used');
  expect(line(0)).toContain(' · resets in 0 days');
});

test('the highest day is full, and an empty one keeps a stub', () => {
  expect(barHeights([0, 1, 100, 200])).toEqual([3, 3, 50, 100]);
  expect(barHeights([0, 0])).toEqual([3, 3]);
});

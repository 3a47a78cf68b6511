import { expect, test } from 'vitest';
import { creditLevel } from './credit-level.ts';

test.each([
  [0, 0, 3, true],
  [-20, 100, 3, true],
  [149, 1000, 15, true],
  [150, 1000, 15, false],
  [7000, 5000, 100, false],
])('%i of %i credits draw %i percent', (balance, included, percent, isLow) => {
  expect(creditLevel({ balance, included })).toEqual({ percent, isLow });
});

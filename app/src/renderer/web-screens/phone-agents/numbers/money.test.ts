import { expect, test } from 'vitest';
import {
  formatRateCents,
  formatSignedUsdCents,
  formatUsdBound,
  formatUsdCents,
  parseUsdAmount,
} from './money.ts';

test('amounts are written with their cents, rates as short as they are', () => {
  expect([undefined, 0, 5, -150, 123456].map((cents) => formatUsdCents(cents))).toEqual(
    '$0.00 $0.00 $0.05 -$1.50 $1234.56'.split(' '),
  );
  expect([150, 0, -5].map(formatSignedUsdCents)).toEqual(['+$1.50', '$0.00', '-$0.05']);
  expect([12, 99.6, 250, -3].map(formatRateCents)).toEqual(['12¢', '$1.00', '$2.50', '0¢']);
  expect([5, 2.5].map(formatUsdBound)).toEqual(['$5', '$2.50']);
});

test('only whole cents above nothing can be typed', () => {
  expect([' 25.5 ', '20', '0.01', '999999'].map(parseUsdAmount)).toEqual([25.5, 20, 0.01, 999999]);
  const wrong = ['', '0', '0.00', '1.', '.5', '1.234', '1000000', '-5', '1e3'];
  expect(wrong.filter((text) => parseUsdAmount(text) !== undefined)).toEqual([]);
});

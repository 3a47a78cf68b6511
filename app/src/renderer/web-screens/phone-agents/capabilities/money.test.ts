import { expect, test } from 'vitest';
import { moneyText, parseMoneyMinor } from './money.ts';

test.each<[string, number | undefined]>([
  ['10', 1000],
  ['10.5', 1050],
  ['10.05', 1005],
  ['10,05', 1005],
  ['10.', 1000],
  ['0.01', 1],
  ['1000000', 100_000_000],
  ['1000000.01', undefined],
  ['0.00', undefined],
  ['1,000', 100_000],
  ['1.000', undefined],
  ['-5', undefined],
  ['.5', undefined],
  ['10.505', undefined],
  [' 10', 1000],
  ['', undefined],
])('"%s" is %s hundredths', (text, minor) => expect(parseMoneyMinor(text)).toBe(minor));

test('an amount reads as it is typed', () => {
  expect([1000, 1050, 1007].map(moneyText)).toEqual(['10', '10.5', '10.07']);
});

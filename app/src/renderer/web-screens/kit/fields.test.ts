import { afterEach, expect, test, vi } from 'vitest';
import { setLang } from '../../words/lookup.ts';
import { numberText, readNumber } from './index.ts';

vi.stubGlobal('document', { documentElement: {} });
afterEach(() => setLang('en'));

test.each([
  ['en', ['1,000', '-1,000', '1.125', '12,5']],
  ['de', ['1.000', '-1.000', '1,125', '12.5']],
])('a number is read as it is written in %s', (language, typed) => {
  setLang(language);
  expect(typed.map(readNumber)).toEqual([1000, -1000, 1.125, 12.5]);
  expect(readNumber(numberText(1.125))).toBe(1.125);
  expect(['', '-', 'x', '1e'].filter((text) => readNumber(text) !== undefined)).toEqual([]);
});

import { afterEach, expect, test, vi } from 'vitest';
import { dollars } from './figures.ts';
import { asFilled } from './isolated.ts';
import { setLang } from './lookup.ts';

vi.stubGlobal('document', { documentElement: {} });
afterEach(() => setLang('en'));

test.each([
  ['en', '$79 $9.50 $2.00 $1,800'],
  ['de', '$79 $9,50 $2,00 $1.800'],
  ['pt-br', '$79 $9,50 $2,00 $1.800'],
  ['he', '$79 $9.50 $2.00 $1,800'],
])('amounts have the signs of the language: %s', (language, shown) => {
  setLang(language);
  expect([dollars(79), dollars(9.5), dollars(2, 2), dollars(1800, undefined, true)].join(' ')).toBe(shown);
});

test('after Arabic letters an amount keeps its order, also in Persian digits', () => {
  setLang('fa');
  expect(asFilled(dollars(9.5), 'fa')).toBe('\u2066$۹٫۵۰\u2069');
});

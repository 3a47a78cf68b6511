import { afterEach, expect, test, vi } from 'vitest';
import { dollars, joined } from './figures.ts';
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

test('an abbreviation at the end of a sentence brings its stop along', () => {
  setLang('en');
  const ends = (value: string, next: string) => asFilled(value, 'de', next) + next;
  expect(ends('26. Dez.', '. Das')).toBe('26. Dez. Das');
  expect(ends('\u2068Acme Inc.\u2069', '.')).toBe('\u2068Acme Inc\u2069.');
  expect([ends('26. Dez.', ', 14:29'), ends('v1.2', '.'), ends('so...', '.')]).toEqual([
    '26. Dez., 14:29',
    'v1.2.',
    'so....',
  ]);
});

test('in Hebrew a date stays behind the Latin name before it', () => {
  const facts = () => [joined('Claude', undefined, '26 בדצמבר'), joined('דנה', 'Claude', 'מוכן'), joined('')];
  expect(facts()).toEqual(['Claude · 26 בדצמבר', 'דנה · Claude · מוכן', '']);
  setLang('he');
  expect(facts()).toEqual(['Claude \u200f· 26 בדצמבר', 'דנה · Claude · מוכן', '']);
});

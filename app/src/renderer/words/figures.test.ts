import { afterEach, expect, test, vi } from 'vitest';
import { dollars, inUnit, joined, readAmount } from './figures.ts';
import { asFilled } from './isolate.ts';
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

test.each<[string, string, number | undefined]>([
  ['en', '1,000', 1000],
  ['en', '1.000', undefined],
  ['en', '12,345,678.90', 12_345_678.9],
  ['en', '1.234,50', undefined],
  ['de', '1.000', 1000],
  ['de', '1,000', undefined],
  ['de', '1.234,5', 1234.5],
  ['de', '1.234.50', undefined],
  ['fr', '1\u202f234,50', 1234.5],
  ['fr', '1.000', undefined],
  ['fa', '1,000', undefined],
  ['fa', '۱٬۲۵۰٫۵۰', 1250.5],
  ['ar', '1,000', 1000],
  ['ar', '١٢٥٠', 1250],
])('in %s "%s" is %s', (language, typed, amount) => {
  setLang(language);
  expect(readAmount(typed)).toBe(amount);
});

test.each(['en', 'de', 'fa'])(
  'in %s cents follow a point or a comma, and what is no amount is not read',
  (language) => {
    setLang(language);
    expect(['0', ' 2.50 ', '2,50', '$12.5', '1000 $'].map(readAmount)).toEqual([0, 2.5, 2.5, 12.5, 1000]);
    const wrong = ['', '-5', '1.', '.5', '1e3', '€5', '0,125', '1.0000', '1,00,50', '1 50'];
    expect(wrong.filter((text) => readAmount(text) !== undefined)).toEqual([]);
  },
);

test('after Arabic letters an amount keeps its order, also in Persian digits', () => {
  setLang('fa');
  expect(asFilled(dollars(9.5), 'fa')).toBe('\u2066$۹٫۵۰\u2069');
});

test('a size keeps its order where the line runs to the left', () => {
  setLang('en');
  expect(inUnit(2.5, 'MB')).toBe('2.5 MB');
  setLang('he');
  expect(inUnit(2.5, 'MB')).toBe('\u20662.5 MB\u2069');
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

test('in Hebrew a date stays behind the Latin name before it, whichever way the line runs', () => {
  const facts = () => [joined('Claude', undefined, '26 בדצמבר'), joined('דנה', 'Claude', 'מוכן'), joined('')];
  expect(facts()).toEqual(['Claude · 26 בדצמבר', 'דנה · Claude · מוכן', '']);
  setLang('he');
  expect(facts()).toEqual(['\u2068Claude\u2069 · \u206826 בדצמבר\u2069', 'דנה · Claude · מוכן', '']);
});

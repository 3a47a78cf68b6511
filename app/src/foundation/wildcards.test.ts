import { expect, test } from 'vitest';
import { fitsWildcards } from './wildcards.ts';

test.each([
  ['*.PDF', 'a.pdf', true],
  ['*.pdf', 'a.pdf.bak', false],
  ['?.txt', '😀.txt', true],
  ['?.txt', '.txt', false],
  ['a?b', 'a/b', true],
  ['a*', 'a/b', false],
  ['a**', 'a/b\nc', true],
  ['**a*c', 'a/b/abc', true],
  ['*a*b*', 'ab', true],
  ['(a.+)[b]\\', '(a.+)[b]\\', true],
  ['a.', 'ab', false],
  ['', 'a', false],
])('%j against %j: %s', (pattern, text, fits) => {
  expect(fitsWildcards(pattern, text, { starStopsAt: '/' })).toBe(fits);
});

test('a pattern made to try every way is answered at once', () => {
  expect(fitsWildcards(`${'*a'.repeat(20)}*b`, 'a'.repeat(20_000))).toBe(false);
});

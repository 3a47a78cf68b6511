import { expect, test } from 'vitest';
import { changedLines, mergedLines } from './merged-lines.ts';

const base = 'a\nb\nc\nd\ne';
test.each([
  ['one at each end', 'A\nb\nc\nd\ne', 'a\nb\nc\nd\nE\nf', 'A\nb\nc\nd\nE\nf'],
  ['a line that was taken out, and one that was added', 'a\nc\nd\ne', 'a\nb\nc\nd\nd2\ne', 'a\nc\nd\nd2\ne'],
  ['the same change twice', 'a\nB\nc\nd\ne', 'a\nB\nc\nd\ne', 'a\nB\nc\nd\ne'],
  ['nothing of mine', base, '', ''],
  ['the same line', 'a\nB\nc\nd\ne', 'a\nbb\nc\nd\ne', undefined],
  ['lines that touch', 'a\nB\nc\nd\ne', 'a\nb\nC\nd\ne', undefined],
  ['all of it', 'x', 'a\nb\nc\nd\nE', undefined],
])('%s', (_, mine, theirs, merged) => {
  expect(mergedLines(base, mine, theirs)).toBe(merged);
  expect(mergedLines(base, theirs, mine)).toBe(merged);
});

test('what is shown of a change', () => {
  expect([changedLines(base, 'a\nb\nC\nC2\nd\ne'), changedLines(base, base)]).toEqual(['C\nC2', '']);
});

import { expect, test } from 'vitest';
import { endsOfLines, endsOfText } from './shown-text.ts';

test.each([
  ['12345678', '12345678', 0, ''],
  ['123456789', '1234', 1, '6789'],
  ['123😀x😀789', '123', 5, '789'],
])('of "%s" both ends are shown, and the rest is counted', (text, beginning, leftOut, end) => {
  expect(endsOfText(text, 8)).toEqual({ beginning, leftOut, end });
});

test.each([
  [['abc', 'def'], ['abc', 'def'], 0, []],
  [['a', 'b', 'c', 'd', 'e', 'f'], ['a', 'b'], 4, ['e', 'f']],
  [['0123456789'], ['012'], 3, ['789']],
])('of the lines %j too', (texts, beginning, leftOut, end) => {
  const lines = (some: string[]) => some.map((text) => ({ text }));
  expect(endsOfLines(lines(texts), 8)).toEqual({ beginning: lines(beginning), leftOut, end: lines(end) });
});

import { expect, test } from 'vitest';
import { endsOfText, readable } from './shown-text.ts';

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => `${from + at}\n`).join('');

test.each([
  ['what fits is whole', lines(1, 8), [lines(1, 8), '', '']],
  ['else both ends are there', lines(1, 9), [lines(1, 3), lines(4, 6), lines(7, 9)]],
  ['one line counts by its length', 'a'.repeat(1000), ['a'.repeat(138), 'a'.repeat(724), 'a'.repeat(138)]],
  ['no half character', `${'a'.repeat(137)}😀${'b'.repeat(900)}`, ['a'.repeat(137), /^😀b/, /^b+$/]],
])('of a text that is shown in 8 rows %s', (_name, text, [beginning, rest, end]) => {
  const ends = endsOfText(text as string, 8);
  expect(ends).toEqual({
    beginning,
    rest: rest instanceof RegExp ? expect.stringMatching(rest) : rest,
    end: end instanceof RegExp ? expect.stringMatching(end) : end,
  });
  expect(ends.beginning + ends.rest + ends.end).toBe(text);
});

test('long blanks are folded to their number, whatever they are made of, and nothing can pose as such a mark', () => {
  const folded = (start: string, count: number) => `${start}${count}\ue002`;
  expect(readable(`ls${' \t\u00a0'.repeat(100)}; rm a`)).toBe(`ls${folded('\ue001', 300)}; rm a`);
  expect(readable(`ls\n${' \n\r\n'.repeat(20)}rm a`)).toBe(`ls\n${folded('\ue000', 40)}\nrm a`);
  expect(readable('if (a)\n\n    b();\n')).toBe('if (a)\n\n    b();\n');
  expect(readable('\ue00040\ue002')).toBe('‹E000›40‹E002›');
});

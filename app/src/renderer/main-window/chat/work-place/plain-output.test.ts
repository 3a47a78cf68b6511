import { expect, test } from 'vitest';
import { lastLines, plainOutput } from './plain-output.ts';

test.each([
  ['colours and cursor marks go', '\x1b[1;32mok\x1b[0m \x1b[?25lnow', 'ok now'],
  ['a progress line shows its last state', 'start\n10%\r50%\r\x1b[K90%\nend', 'start\n90%\nend'],
  ['Windows line ends lose nothing', 'one\r\ntwo\r\n', 'one\ntwo\n'],
  ['nor does one whose second half is still to come', 'one\r\ntwo\r', 'one\ntwo'],
  ['half a control sequence is not shown', 'red \x1b[3', 'red '],
])('%s', (_case, output, plain) => {
  expect(plainOutput(output)).toBe(plain);
});

test.each([
  ['a\nb\nc\nd\n', ['b', 'c', 'd']],
  ['a\nb\nc\nd\ne 1%\re 2%', ['c', 'd', 'e 2%']],
  ['a\nb\nc\nd\n\x1b[0m', ['b', 'c', 'd']],
  ['\na', ['', 'a']],
  ['', []],
])('the last three lines of %j', (output, lines) => {
  expect(lastLines(output, 3)).toEqual(lines);
});

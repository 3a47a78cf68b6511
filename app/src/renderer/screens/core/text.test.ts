import { expect, test } from 'vitest';
import { keepLines, plain, readable } from './text.ts';

test.each([
  ['**Bold** `code` > quote', 'Bold code quote'],
  [
    'Write to dana_levi@mail.example, see https://a.example/b_c#d.',
    'Write to dana_levi@mail.example, see https://a.example/b_c#d.',
  ],
  ['Dana <dana_levi@mail.example>', 'Dana dana_levi@mail.example'],
  ['<b>One</b>\n two', 'One two'],
  [undefined, ''],
])('%j as one line', (text, line) => expect(plain(text)).toBe(line));

test('lines stay, and at most one of them is blank', () => {
  expect(keepLines('# A  b\n- c\n\n \n\nd\n\ne')).toBe('A b\n- c\n\nd\n\ne');
});

test('a line that names a tool is not shown', () => {
  expect([readable('Uses web.search now'), readable('Looks around. Then goes on')]).toEqual([
    '',
    'Looks around. Then goes on',
  ]);
});

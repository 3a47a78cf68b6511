import { expect, test } from 'vitest';
import { tokenAtCaret } from './caret-token.ts';

const at = (marked: string) => tokenAtCaret(marked.replace('|', ''), marked.indexOf('|'));

test.each([
  ['@|', { kind: 'mention', query: '', start: 0, end: 1 }],
  ['Ask\n@יו| now', { kind: 'mention', query: 'יו', start: 4, end: 7 }],
  ['/pl| \n', { kind: 'command', query: 'pl', start: 0, end: 3 }],
  [`@${'a'.repeat(40)}|`, { kind: 'mention' }],
  [`/${'a'.repeat(30)}|`, { kind: 'command' }],
])('%j asks for a list', (marked, token) => expect(at(marked)).toMatchObject(token));

test.each([
  'eva@cust|',
  '@eva |',
  '@a@b|',
  ' /new|',
  '/new| text',
  '/home/eva|',
  `@${'a'.repeat(41)}|`,
  `/${'a'.repeat(31)}|`,
])('%j asks for none', (marked) => expect(at(marked)).toBeUndefined());

import { expect, test } from 'vitest';
import { searchable } from './searchable.ts';

test.each([
  ['izinler', 'İzinler'],
  ['IZIN', 'İzinler'],
  ['ışık', 'IŞIK'],
  ['parametres', 'Paramètres'],
  ["l'agent", 'Bloquer l’agent'],
  ['ausfuhren', 'AUSFÜHREN'],
  ['نیمفاصله', 'نیم\u200Cفاصله'],
  ['が', 'ながれ'],
  ['한국', '한국어'],
  ['की', 'एजेंट की अनुमति'],
])('“%s” finds “%s”', (typed, shown) => {
  expect(searchable(shown)).toContain(searchable(typed));
});

test('letters that only look alike stay apart', () => {
  expect(searchable('ながれ')).not.toContain(searchable('か'));
  expect(searchable('की')).not.toBe(searchable('का'));
});

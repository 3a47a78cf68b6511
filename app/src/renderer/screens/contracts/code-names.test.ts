import { expect, test } from 'vitest';
import * as tables from './code-names.ts';
import { ofWindow } from './words.ts';
import english from './words/en.json' with { type: 'json' };

test('every name of a code can be translated', () => {
  // languages are named in their own language, so their names aren't translated
  const named = Object.entries(tables).filter(([table]) => table !== 'LANGS');
  const texts = named.flatMap(([, table]) =>
    Object.prototype.toString.call(table) === '[object Object]'
      ? Object.values(Object(table)).map((row) => Object(row).name ?? row)
      : [],
  );
  expect(texts).toContain('Webhook');
  const hasWords = (text: string) => Object.hasOwn(english, `c:${text}`) || Object.hasOwn(ofWindow, text);
  expect(texts.filter((text) => !hasWords(String(text)))).toEqual([]);
});

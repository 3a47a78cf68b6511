import { expect, test } from 'vitest';
import { keywordsIn, readReplyRules } from './reply-rule-records.ts';

test('words stand between commas, semicolons and line breaks', () => {
  expect(keywordsIn('menu, price list;הסר\n menu')).toEqual(['menu', 'price list', 'הסר', 'menu']);
  expect(keywordsIn(', ,;')).toEqual([]);
});

test('an edited rule goes back with every field that it came with', () => {
  const sent = { id: 'r', name: 'Menu', keywords: ['menu'], action: 'workflow', target_id: 'f', priority: 3 };
  expect(readReplyRules({ rules: [sent] }).rules[0]).toMatchObject(sent);
});

import { expect, test } from 'vitest';
import { appLanguage, webScreenLanguage } from './languages.ts';

test.each([
  ['pt-PT', 'pt-br', 'pt-br'],
  ['zh_TW', 'zh_tw', 'zh'],
  ['iw-IL', 'iw', 'he'],
  ['la', 'la', 'en'],
  ['', 'en', 'en'],
])('"%s" is %s to the app and %s to the web screens', (tag, app, web) => {
  expect([appLanguage(tag), webScreenLanguage(tag)]).toEqual([app, web]);
});

import { expect, test } from 'vitest';
import { audienceSectionPath } from './sections.ts';

test.each([
  ['', '', '/audiences/lists'],
  [' Inbox ', '', '/audiences/conversations'],
  ['mailing_lists', '?list=a', '/audiences/lists?list=a'],
  ['agent', '', '/audiences/lists'],
  ['contacts', 'list=a', '/audiences/contacts?list=a'],
  ['History', '', '/audiences/campaigns'],
  ['nothing', '', '/audiences/lists'],
])('the word "%s" with "%s" leads to %s', (word, query, path) => {
  expect(audienceSectionPath(word, query)).toBe(path);
});

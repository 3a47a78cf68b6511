import { expect, onTestFinished, test, vi } from 'vitest';
import { storedList } from './stored-choices.ts';

test.each([
  ['["a",2]', ['a', 2]],
  ['{"a":2}', []],
  ['[', []],
  [null, []],
])('a list that was stored as %s', (text, list) => {
  vi.stubGlobal('localStorage', { getItem: () => text });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(storedList('any')).toEqual(list);
});

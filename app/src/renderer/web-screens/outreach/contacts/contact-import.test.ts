import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import { emptyContactImport, importMessage, isContactImportReady } from './contact-import.ts';

test('an import says how many came in and how many didn’t, and fails when none did', () => {
  const say = (imported: number, skipped: number) => importMessage({ imported, skipped }, speechOf('en'));
  expect([say(12, 3), say(12, 0), say(1, 1)]).toEqual([
    '12 contacts added. 3 rows skipped.',
    '12 contacts added.',
    '1 contact added. 1 row skipped.',
  ]);
  expect(() => say(0, 3)).toThrow('No contacts were added.');
});

test.each([
  [{}, false],
  [{ file: new File([], 'a.csv') }, true],
  [{ mode: 'paste', raw: ' \n' } as const, false],
  [{ mode: 'manual', full_name: 'Dana' } as const, false],
  [{ mode: 'manual', phone: '+1' } as const, true],
])('%o is ready: %s', (form, isReady) => {
  expect(isContactImportReady({ ...emptyContactImport, ...form })).toBe(isReady);
});

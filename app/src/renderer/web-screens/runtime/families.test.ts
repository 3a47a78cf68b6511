import { expect, test } from 'vitest';
import { allValues, givenValues, keyList, perLanguage } from './families.ts';
import { loadSpeech } from './speech.ts';

test.each([
  ['given values', givenValues, { a: 'new', c: '' }, { a: 'new', b: 'old' }],
  ['all values', allValues, { a: 'new', c: '' }, { a: 'new', c: '' }],
  ['a key list', keyList, { a: 'new' }, { a: 'new' }],
  ['a key list that the language lacks', keyList, {}, { a: 'old', b: 'old' }],
  ['texts of a language', perLanguage, { a: 'new', c: '' }, { a: 'new', b: 'old', c: '' }],
])('a later family wins over an earlier one as %s', (_kind, merge, texts, result) => {
  const table = { a: 'old', b: 'old' };
  merge(table, ['a', 'b', 'c'], texts);
  expect(table).toEqual(result);
});

test('the first families also teach the app how English sentences read, the later ones do not', async () => {
  const { t, localizeError } = await loadSpeech('he');
  expect([t('studioTabs.generated.0022'), localizeError('✅ Route  saved ')]).toEqual([
    '✅ הנתיב נשמר',
    '✅ הנתיב נשמר ',
  ]);
  expect([t('meetings.title'), localizeError('Meetings and insights')]).toEqual([
    'פגישות ותובנות',
    'Meetings and insights',
  ]);
});

test('what a language lacks shows in English', async () => {
  const { t } = await loadSpeech('de');
  expect(t('workspace.setup.close')).toBe('Schließen');
  expect(t('share.approve.body', { app: 'Backen' })).toBe("You've been invited to edit Backen.");
});

import { expect, test, vi } from 'vitest';
import { loadWords, setLang, t as windowWord } from '../../words/lookup.ts';
import { errorText } from './failed-call.ts';
import { wordTable } from '../../words/word-table.ts';

vi.stubGlobal('document', { documentElement: {} });

const inHebrew = (words: Record<string, string>) => async (language: string) => {
  if (language !== 'he') throw new Error(`Module not found in bundle: ./words/${language}.json`);
  return { default: words };
};
const kit = wordTable({ both: 'kit', kit: 'kit' }, inHebrew({ both: 'ערכה', kit: 'ערכה' }));
const words = wordTable(
  { both: 'screen', own: 'own', empty: 'English', filled: '{a} and {{b}}, not {c}', spent: 'Spent: ${a}' },
  inHebrew({ own: 'שלי', empty: '' }),
  kit,
);

test.each([
  ['he', ['שלי', 'screen', 'English', 'ערכה']],
  ['ja', ['own', 'screen', 'English', 'kit']],
])('in %s a word comes from the screen, else the kit, else the window', async (language, expected) => {
  setLang(language);
  await Promise.all([loadWords(language), words.load()]);
  expect((['own', 'both', 'empty', 'kit'] as const).map((key) => words.t(key))).toEqual(expected);
  expect(words.t('cancel')).toBe(windowWord('cancel'));
  expect(['kit', 'cancel', 'toString'].map(words.has)).toEqual([true, true, false]);
});

test('placeholders inside a filled-in value stay as they are, and an element can be filled in too', () => {
  expect(words.t('filled', { a: '{b} $&', b: 0 })).toBe('{b} $& and 0, not {c}');
  const node = {} as Node;
  expect(words.tNodes('filled', { a: node, b: 2 })).toEqual(['', node, ' and ', '2', ', not ', '{c}', '']);
});

test('an amount or a phone number keeps its order where the text runs to the left', () => {
  const filled = (a: string, b: string | number) => words.t('filled', { a, b });
  setLang('ar');
  expect(filled('$470', '20 GB')).toBe('\u2066$470\u2069 and \u206620 GB\u2069, not {c}');
  expect(filled('+972 52-123', 1520)).toBe('\u2066+972 52-123\u2069 and 1520, not {c}');
  expect(filled('Order 5', 'https://a.example/1')).toBe('Order 5 and https://a.example/1, not {c}');
  expect(words.t('spent', { a: 18 })).toBe('Spent: \u2066$18\u2069');
  setLang('he');
  expect(filled('$470', '20 GB')).toBe('$470 and \u206620 GB\u2069, not {c}');
  expect(words.t('spent', { a: 18 })).toBe('Spent: $18');
});

test.each([
  ['en', 'This name is taken. [qv:409:]', 'This name is taken.'],
  ['he', 'This name is taken. [qv:422:]', 'Not saved.'],
  ['en', 'POST /api/things -> 400 [qv:400:]', 'Not saved.'],
  ['en', 'The database is on fire [qv:500:]', 'Not saved.'],
  ['en', 'fetch failed', null],
])('in %s the failure "%s" is told as %s', (language, message, sentence) => {
  setLang(language);
  expect(errorText(new Error(message), 'Not saved.')).toBe(sentence ?? windowWord('err_offline'));
});

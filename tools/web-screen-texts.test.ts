import { expect, test } from 'vitest';
import { textsIn, textsOfFolders } from './web-screen-texts.mjs';

const placeholders = (text: string) => (text.match(/\{\w+\}/g) ?? []).sort().join();

test.each(textsOfFolders())('$folder says only what it also has in Hebrew', ({ texts, unclear, hebrew }) => {
  expect(unclear, 'not written out').toEqual([]);
  expect(Object.keys(hebrew).sort()).toEqual(texts);
  const differing = Object.entries(hebrew).filter(
    ([text, own]) => !own || placeholders(text) !== placeholders(own),
  );
  expect(differing).toEqual([]);
  expect(texts.filter((text) => text !== text.trim() || !/[a-z]/i.test(text))).toEqual([]);
});

test('an English text has one Hebrew in all folders, since they are read into one', () => {
  const first: Record<string, string> = {};
  const differing = textsOfFolders().flatMap(({ folder, hebrew }) =>
    Object.entries(hebrew)
      .filter(([text, own]) => (first[text] ??= own) !== own)
      .map(([text]) => `${folder}: ${text}`),
  );
  expect(differing).toEqual([]);
});

test('a text is found wherever it is said, and one that is put together is named', () => {
  const code = `const a = <p title={say('One')}>{speech.say("It's {0}", [n])}</p>;\nsay(name);\nessay('no');`;
  expect(textsIn(code, 'a.tsx')).toEqual({ texts: ['One', "It's {0}"], unclear: ['a.tsx:2'] });
});

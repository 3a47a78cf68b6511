import { expect, test } from 'vitest';
import { textsIn, textsOfFolders } from './web-screen-texts.mjs';

const placeholders = (text: string) => (text.match(/\{\w+\}/g) ?? []).sort().join();

const folders = textsOfFolders();
const saidIn = new Map<string, number>();
for (const text of folders.flatMap(({ texts }) => texts)) saidIn.set(text, (saidIn.get(text) ?? 0) + 1);

test.each(folders)('$folder has the Hebrew of its texts, and the kit of those that several say', (one) => {
  const { folder, texts, unclear, hebrew } = one;
  expect(unclear, 'not written out').toEqual([]);
  const shared = [...saidIn.keys()].filter((text) => saidIn.get(text)! > 1);
  const own = texts.filter((text) => saidIn.get(text) === 1);
  const expected = folder === 'kit' ? [...new Set([...texts, ...shared])].sort() : own;
  expect(Object.keys(hebrew).sort()).toEqual(expected);
  const differing = Object.entries(hebrew).filter(
    ([text, own]) => !own || placeholders(text) !== placeholders(own),
  );
  expect(differing).toEqual([]);
  expect(texts.filter((text) => text !== text.trim() || !/[a-z]/i.test(text))).toEqual([]);
});

test('a text is found wherever it is said, and one that is put together is named', () => {
  const code = `const a = <p title={say('One')}>{speech.say("It's {0}", [n])}</p>;\nsay(name);\nessay('no');`;
  expect(textsIn(code, 'a.tsx')).toEqual({ texts: ['One', "It's {0}"], unclear: ['a.tsx:2'] });
});

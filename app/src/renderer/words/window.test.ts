import { readFileSync, readdirSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import en from './window/en.json';

const renderer = new URL('../', import.meta.url);
const files = readdirSync(renderer, { recursive: true, encoding: 'utf8' }).map((file) =>
  file.replaceAll('\\', '/'),
);
const placeholders = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort();

/** The window's words, and those of every screen and kit. */
const folders = files
  .filter((file) => file.endsWith('/en.json'))
  .map((file) => file.replace(/en\.json$/, ''));

describe.each(folders)('%s', (folder) => {
  const read = (file: string) =>
    JSON.parse(readFileSync(new URL(folder + file, renderer), 'utf8')) as Record<string, string>;
  const english = read('en.json');

  test('Hebrew has a word for each English one', () => {
    expect(Object.keys(read('he.json')).sort()).toEqual(Object.keys(english).sort());
    expect(Object.values(read('he.json'))).not.toContain('');
  });

  test('every language, and the notes, use the keys and placeholders of the English file', () => {
    for (const file of readdirSync(new URL(folder, renderer)).filter((name) => name.endsWith('.json'))) {
      for (const [key, text] of Object.entries(read(file))) {
        expect(Object.hasOwn(english, key), `${file}: ${key}`).toBe(true);
        if (file !== 'notes.json')
          expect(placeholders(text), `${file}: ${key}`).toEqual(placeholders(english[key]));
      }
    }
  });
});

test('the marks of the pages name words that exist', () => {
  const marked = files
    .filter((file) => file.endsWith('.html'))
    .flatMap((page) => [
      ...readFileSync(new URL(page, renderer), 'utf8').matchAll(/data-i18n[a-z-]*="([^"]*)"/g),
    ]);
  expect(marked.map(([, key]) => key).filter((key) => !Object.hasOwn(en, key ?? ''))).toEqual([]);
});

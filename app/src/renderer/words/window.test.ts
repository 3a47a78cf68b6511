import { readFileSync, readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import en from './window/en.json';

const tables = readdirSync(new URL('./window/', import.meta.url)).filter((file) => file !== 'notes.json');
const read = (file: string) =>
  JSON.parse(readFileSync(new URL(`./window/${file}`, import.meta.url), 'utf8')) as Record<string, string>;
const placeholders = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort();

test('Hebrew has a word for each English one', () => {
  expect(Object.keys(read('he.json')).sort()).toEqual(Object.keys(en).sort());
  expect(Object.values(read('he.json'))).not.toContain('');
});

test.each(tables)('%s uses the keys and placeholders of the English file', (file) => {
  const english: Record<string, string> = en;
  for (const [key, text] of Object.entries(read(file))) {
    expect(english, file).toHaveProperty([key]);
    expect(placeholders(text), `${file}: ${key}`).toEqual(placeholders(english[key]));
  }
});

test('notes and the marks of the pages name words that exist', () => {
  const renderer = new URL('../', import.meta.url);
  const pages = readdirSync(renderer, { recursive: true, encoding: 'utf8' }).filter((file) =>
    file.endsWith('.html'),
  );
  const marked = pages.flatMap((page) => [
    ...readFileSync(new URL(page, renderer), 'utf8').matchAll(/data-i18n[a-z-]*="([^"]*)"/g),
  ]);
  const used = [...marked.map(([, key]) => key), ...Object.keys(read('notes.json'))];
  expect(used.filter((key) => !Object.hasOwn(en, key ?? ''))).toEqual([]);
});

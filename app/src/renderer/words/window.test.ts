import { readFileSync, readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import en from './window/en.json';

test('the marks of the pages name words that exist', () => {
  const renderer = new URL('../', import.meta.url);
  const pages = readdirSync(renderer, { recursive: true, encoding: 'utf8' }).filter((file) =>
    file.endsWith('.html'),
  );
  const marked = pages.flatMap((page) => [
    ...readFileSync(new URL(page.replaceAll('\\', '/'), renderer), 'utf8').matchAll(
      /data-i18n[a-z-]*="([^"]*)"/g,
    ),
  ]);
  expect(marked.length).toBeGreaterThan(0);
  expect(marked.map(([, key]) => key).filter((key) => !Object.hasOwn(en, key ?? ''))).toEqual([]);
});

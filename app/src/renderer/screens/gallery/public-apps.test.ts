import { expect, test } from 'vitest';
import { countAfterRemix, matches, readApp, shareLink, timeSince } from './public-apps.ts';

test.each([
  ['/gallery/featured/crm', '/gallery/featured/crm'],
  ['', '/gallery/app-1'],
  ['.evil.example/crm', '/gallery/app-1'],
  ['@evil.example', '/gallery/app-1'],
  ['//evil.example', '/gallery/app-1'],
])('the link of an app whose own page is "%s" stays on the website', (gallery_url, path) => {
  expect(shareLink(readApp({ id: 'app-1', gallery_url }), 'https://site.example')).toBe(
    `https://site.example${path}`,
  );
});

test.each([
  ['2026-03-10T13:00:00', { unit: 'minutes', count: 0 }],
  ['2026-03-10T11:00:01', { unit: 'minutes', count: 59 }],
  ['2026-03-10 10:30:00', { unit: 'hours', count: 1 }],
  ['2026-03-09T14:00:00+02:00', { unit: 'days', count: 1 }],
  ['soon', undefined],
  ['', undefined],
])('the time since "%s"', (time, since) => {
  expect(timeSince(time, Date.UTC(2026, 2, 10, 12))).toEqual(since);
});

test('a search looks at name, tagline, description and category, and a remix raises the count even if the answer has none', () => {
  const app = readApp({ name: 'Lane', gallery_category: 'crm', gallery_summary: 'Leads', remix_count: 4 });
  expect([' CRM ', 'lan', '', 'leads'].map((search) => matches(app, search))).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect([9, 0, Infinity].map((answered) => countAfterRemix(app, answered))).toEqual([9, 5, 5]);
});

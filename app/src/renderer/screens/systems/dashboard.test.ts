import { expect, test } from 'vitest';
import { DEFAULT_FILTERS, isNarrowed, matches, readDashboard, sorted, type SortKey } from './dashboard.ts';

const { systems, summary } = readDashboard({
  systems: [
    { id: 'b', name: 'Shop', published: true, visitors_24h: 10, online_now: 2, visitors_30d: 90 },
    { id: 'a', visitors_24h: '9', published_url: 'https://a.example' },
    {
      id: 'c',
      name: 'Board',
      tagline: 'For the SHOP floor',
      published: true,
      access_role: 'viewer',
      visitors_24h: 11,
    },
    { id: 'd', name: 'Board' },
  ],
  summary: { total_systems: 40 },
});

const found = (change: object, search = '', state: 'all' | 'published' | 'draft' = 'all') =>
  systems
    .filter((system) => matches(system, state, { search, filters: { ...DEFAULT_FILTERS, ...change } }))
    .map(({ id }) => id)
    .join('');

test('systems are filtered by text, state, access, presence and ranges; missing totals are counted', () => {
  expect([found({}, ' shop '), found({}, '', 'draft'), found({ accessRole: 'owner' })]).toEqual([
    'bc',
    'ad',
    'bad',
  ]);
  expect([found({ onlineState: 'online' }), found({ onlineState: 'offline' })]).toEqual(['b', 'acd']);
  expect([found({ min24h: '10', max24h: '10' }), found({ min24h: 'x', max24h: '10' })]).toEqual(['b', 'bad']);
  expect(summary).toEqual({ total_systems: 40, published_systems: 2, visitors_30d: 90, online_now: 2 });
  expect([' ', 'x'].map((search) => isNarrowed({ search, filters: DEFAULT_FILTERS }))).toEqual([false, true]);
});

test.each<[SortKey | '', boolean, string]>([
  ['', true, 'bacd'],
  ['name', false, 'acdb'],
  ['name', true, 'bcda'],
  ['published', false, 'adbc'],
  ['visitors_24h', true, 'cbad'],
  ['published_url', true, 'abcd'],
])('sorted by "%s", descending %s: %s', (key, isDescending, order) => {
  const ids = sorted(systems, { key, isDescending }, 'en').map(({ id }) => id);
  expect(ids.join('')).toBe(order);
});

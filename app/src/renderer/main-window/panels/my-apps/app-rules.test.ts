import { expect, test } from 'vitest';
import { publicAddress, selectApps } from './app-rules.ts';

const apps = [
  { id: 'timeless', published_version: '2', owner_id: 'me' },
  { id: 'old', name: 'Bread 10', published: false, published_date: '2026-01-01', created_date: '2026-01-01' },
  {
    id: 'new',
    name: 'bread 2',
    access_role: 'owner',
    published_date: '2026-01-01',
    updated_at: '2026-03-01',
  },
  { id: 'twin', name: 'Cake', custom_domain: 'bread.example', updated_date: '2026-03-01' },
];

test.each([
  [{}, 'new twin old timeless'],
  [{ sort: 'name' }, 'timeless new old twin'],
  [{ search: ' BREAD ' }, 'new twin old'],
  [{ search: 'timel' }, 'timeless'],
  [{ filter: 'published' }, 'new timeless'],
  [{ filter: 'unpublished', search: 'cake' }, 'twin'],
  [{ filter: 'owned' }, 'new'],
  [{ filter: 'owned', userId: 'me' }, 'new timeless'],
] as const)('%j shows: %s', (choices, ids) => {
  expect(selectApps(apps, choices).map(({ id }) => id)).toEqual(ids.split(' '));
});

test.each([
  [{ published_url: 'https://given.example/', custom_domain_status: 'active' }, 'https://given.example/'],
  [{ custom_domain_status: 'active' }, 'https://own.example'],
  [{ custom_domain_status: 'pending' }, 'https://shop.apps.example'],
  [{ subdomain: '' }, ''],
])('%j is reached at “%s”', (fields, address) => {
  const app = { id: 'app', custom_domain: 'own.example', subdomain: 'shop', ...fields };
  expect(publicAddress(app, 'apps.example')).toBe(address);
});

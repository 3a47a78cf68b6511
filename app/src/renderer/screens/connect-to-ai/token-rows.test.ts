import { expect, test } from 'vitest';
import { readToken, tokenRows } from './token-rows.ts';

const rows = (...tokens: object[]) => tokenRows(tokens.map(readToken), 1000);

test('the tokens of one connection are one row, with the newest working one in front', () => {
  const planner = { kind: 'oauth', connection: { id: 'c', name: 'Planner', key: 'p' } };
  const [row, ...others] = rows(
    { id: 1, ...planner, status: 'replaced', created_at: 100, usage_count: 3, last_used_at: 500 },
    {
      id: 2,
      ...planner,
      status: 'active',
      created_at: '300',
      usage_count: 4,
      clients: [
        { key: 'x', name: 'X', last_seen_at: 5 },
        { key: 'x', name: 'X', version: '2', last_seen_at: 9 },
      ],
    },
  );
  expect(others).toEqual([]);
  expect(row).toMatchObject({
    status: 'active',
    createdAt: 100,
    lastActivity: 500,
    uses: 7,
    token: { id: '2' },
  });
  expect(row?.clients.map(({ name, version }) => name + version)).toEqual(['Planner', 'X2']);
});

test('a state that is not told follows from the times, and rows go by state, then age', () => {
  const found = rows(
    { id: 'odd', status: 'paused' },
    { id: 'off' },
    { id: 'late', is_active: true, expires_at: 900 },
    { id: 'old', is_active: true, created_at: 1 },
    { id: 'new', status: 'active', expires_at: 900, created_at: 2, label: 'Platform OAuthority' },
    {},
  );
  expect(found.map(({ token, status }) => `${token.id} ${status}`)).toEqual([
    'new active',
    'old active',
    'late expired',
    'off revoked',
    'odd paused',
  ]);
  expect(found[0]?.key).toBe('token:new');
});

import { expect, test, vi } from 'vitest';
import type { Agent } from './frame.ts';
import { readSlots } from './slots.ts';
import { linkChanges, socialAccounts, type Account } from './social-accounts.ts';

const page = { id: 'fb1', platform: 'Facebook', name: 'The bakery' } as Account;
const agent = (id: string, ...facebook: string[]): Agent => ({
  id,
  name: id,
  isManager: false,
  socialAccounts: { facebook },
});

test('only agents whose box was changed are saved, together with the accounts they have by then', async () => {
  const shown = [agent('noa', 'fb1'), agent('omar'), agent('eli')];
  const changes = linkChanges(shown, page)(new Set(['omar']));
  expect([...changes]).toEqual([
    ['noa', false],
    ['omar', true],
  ]);
  // meanwhile a colleague has given Omar another Facebook page, and taken this one from Noa
  const now = [agent('noa', 'fb2'), agent('omar', 'fb2'), agent('eli')];
  const api = vi.fn(async () => ({}));
  const pools = { workers: async () => now, forget: vi.fn() };
  await socialAccounts({ get: vi.fn(), api }, pools).link(page, changes);
  expect(api.mock.calls).toEqual([
    ['POST', '/api/agents/omar/social-accounts', { platform: 'facebook', account_ids: ['fb2', 'fb1'] }],
  ]);
  expect(pools.forget).toHaveBeenCalledTimes(2);
});

test('after a save that failed half-way, a change that is taken back is saved too', () => {
  const changes = linkChanges([agent('noa', 'fb1'), agent('omar')], page);
  changes(new Set(['omar']));
  expect([...changes(new Set(['noa', 'omar']))]).toEqual([
    ['noa', true],
    ['omar', true],
  ]);
});

test.each([
  [{ enforced: false }, true],
  [{ enforced: true, can_connect: true }, true],
  [{ enforced: true, used: 2, allowance: 3 }, true],
  [{ enforced: true, used: 3, allowance: 3 }, false],
])('with %j an account may be connected: %s', (entitlement, may) =>
  expect(readSlots(entitlement).mayConnect).toBe(may),
);

import { expect, test } from 'vitest';
import { pluginsCatalog } from './plugins-catalog.ts';

const { entries, category, status } = pluginsCatalog;
const account = (id: string, state?: string) => ({ id, provider: '', status: state });

test('a service listed twice is one entry with all accounts; MCP and the built-ins are always there', () => {
  const own = { provider: 'sheets', lane: 'composio', composio_slug: 'GoogleSheets', label: 'Own' };
  const all = entries([
    { ...own, instances: [account('a', 'expired'), account('b')] },
    { label: 'Nameless' },
    { provider: 'fax' },
    { provider: 'composio:GoogleSheets', label: 'Managed', instances: [account('c'), account('a')] },
    own,
  ]);
  expect(all.map((entry) => [entry.label ?? entry.provider, category(entry), status(entry)])).toEqual([
    ['Managed', 'files', 'saved'],
    ['fax', 'other', 'available'],
    ['MCP', 'developer', 'available'],
    ['builtin:build_system', 'builtin', 'builtin'],
    ['builtin:create_image', 'builtin', 'builtin'],
  ]);
  expect(all[0]?.instances.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
});

test.each([
  [{ instances: [account('a', 'READY'), account('b')] }, 'saved'],
  [{ instances: [account('a', 'active'), account('b', 'expired')] }, 'attention'],
  [{ managed: true, oauth: true, oauth_available: true }, 'available'],
  [{ oauth: true, token_fallback: true }, 'available'],
  [{ oauth: true }, 'unavailable'],
  [{ managed: true, token_fallback: true }, 'unavailable'],
])('%j is %s', (fields, expected) => {
  expect(status(entries([{ provider: 'fax', ...fields }])[0]!)).toBe(expected);
});

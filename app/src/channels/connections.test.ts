import { expect, test } from 'vitest';
import { openChannels } from '../../../tests/support/open-channels.ts';
import type { ConnectionCatalog } from '../shared/records/connection.ts';

const source = (name: string) => `GET /api/connections/${name}`;

/** Each row as its label, whether a sign-in can start, and its accounts. */
const shown = ({ connectors }: ConnectionCatalog) =>
  connectors.map(({ label, oauth_available, instances }) => [
    label,
    oauth_available,
    ...instances.map(({ id }) => id),
  ]);

test('the catalogue merges its sources and shows each account once', async () => {
  const { ask, platform } = await openChannels();
  const play = (name: string, body: object) => platform.answer(source(name), { body });
  const [a, b] = ['a', 'b'].map((id) => ({ id, provider: 'shop' }));
  const offered = { oauth_available: true, token_fallback: true };
  play('connectors', {
    connectors: [
      { provider: 'shop', label: 'Shop', oauth_input: { field: 'shop' }, instances: [a], ...offered },
      { provider: 'fax', label: 'Fax', lane: 'off', ...offered },
      null,
    ],
  });
  const items = [
    { provider: 'composio', slug: 'notes', name: 'Notes', connectable: true },
    { provider: 'composio', slug: 'polls' },
    { provider: 'other', slug: 'skipped', connectable: true },
  ];
  play('apps', { enabled: true, items });
  const others = ['fax', 'imap', 'composio:gone', ''].map((provider) => ({ id: `of ${provider}`, provider }));
  play('instances', { instances: [a, b, b, ...others] });

  const catalogue = await ask('conn:list');
  expect(shown(catalogue)).toEqual([
    ['Gmail', true],
    ['Shop', true, 'a', 'b'],
    ['Fax', false, 'of fax'],
    ['Notes', true],
    ['polls', false],
    ['IMAP', false, 'of imap'],
    ['gone', false, 'of composio:gone'],
  ]);
  expect(catalogue.incomplete).toBe(false);
  expect(catalogue.connectors.slice(1, 4)).toMatchObject([
    { oauth_input: { field: 'shop' }, token_fallback: true },
    { managed: true, token_fallback: false },
    { provider: 'composio:notes', managed: true, oauth: true, description: '' },
  ]);

  play('connectors', {});
  play('apps', { enabled: false, items: items.slice(0, 1) });
  play('instances', { instances: [{ id: 'inbox', provider: 'gmail_composio' }] });
  expect(shown(await ask('conn:list'))).toEqual([
    ['Notes', false],
    ['Gmail', true, 'inbox'],
  ]);
});

test.each([
  ['connection-calendar', 'instances/connection-calendar/grants', 'instances/connection-calendar'],
  ['connection-orders', 'imap/connection-orders/agents', 'imap/connection-orders'],
  ['connection-notes', 'instances/connection-notes/grants', 'apps/connection-notes'],
])('%s is shared and removed under the routes of its provider', async (id, grants, removal) => {
  const { ask, platform } = await openChannels();
  expect(await ask('conn:grants', id)).toMatchObject({ agent_ids: ['agent-maya'] });
  expect(await ask('conn:set-grants', id)).toEqual({ agent_ids: [] });
  await ask('conn:delete-instance', id);
  await expect(ask('conn:delete-instance', id)).rejects.toThrow('connection not found');
  await expect(ask('conn:set-grants', id, ['agent-ben'])).rejects.toThrow('connection not found');

  const calls = platform
    .requests()
    .map(({ method, path }) => `${method} ${path.replace('/api/connections/', '')}`);
  expect(calls.filter((call) => call !== 'GET instances')).toEqual([
    `GET ${grants}`,
    `PUT ${grants}`,
    `DELETE ${removal}`,
  ]);
});

test('an MCP server needs a plain web address, and the platform has to confirm it', async () => {
  const { ask, platform } = await openChannels();
  for (const url of ['ftp://a.example', 'https://me:pw@a.example', 'https://:pw@a.example'])
    await expect(ask('conn:mcp-connect', { url }), url).rejects.toThrow('Invalid MCP URL');
  await expect(ask('conn:mcp-connect', { url: 'a.example' })).rejects.toThrow('Invalid URL');
  expect(platform.requests()).toEqual([]);

  await ask('conn:mcp-connect', { url: ' HTTP://Nas.Local:80 ', label: 'x'.repeat(300) });
  expect(platform.requests()[0]?.body).toEqual({
    url: 'http://nas.local/',
    label: 'x'.repeat(200),
    token: '',
  });
  platform.answer('POST /api/connections/mcp/connect', { body: { instance: {} } });
  await expect(ask('conn:mcp-connect', { url: 'https://a.example' })).rejects.toThrow('not confirmed');
});

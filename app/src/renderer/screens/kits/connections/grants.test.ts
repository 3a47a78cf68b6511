import { expect, test } from 'vitest';
import { changeGrants, changesBetween } from './grants.ts';
import { scopeSummary } from './scope-summary.ts';

function platform(answer: unknown) {
  const sent: unknown[] = [];
  const api = (_method: string, _path: string, body?: unknown) => {
    sent.push(body);
    return Promise.resolve({});
  };
  return { sent, ctx: { api, get: () => Promise.resolve(answer) } };
}

test('changes are applied to the latest access lists, and nothing is saved if those can’t be read', async () => {
  const seen = { agents: new Set(['a', 'b']), apps: new Set(['shop']) };
  const changes = changesBetween(seen, { agents: new Set(['b', 'c']), apps: new Set(['shop']) });
  const { sent, ctx } = platform({ agent_ids: ['a', 'b', 'later'], app_ids: ['shop', 'new'] });
  await changeGrants(ctx, 'x', changes);
  expect(sent).toEqual([{ agent_ids: ['b', 'later', 'c'], app_ids: ['shop', 'new'] }]);

  const silent = platform({});
  await expect(changeGrants(silent.ctx, 'x', changes)).rejects.toThrow();
  expect(silent.sent).toEqual([]);
});

test.each([
  [
    { all_drive: true, folders: [1, 2], label: 'x', none: [], off: false, n: 3 },
    'all_drive · folders: 2 · label: x',
  ],
  [Object.fromEntries('abcdefgh'.split('').map((name) => [name, true])), 'a · b · c · d · e'],
  ['text', ''],
  [undefined, ''],
])('the scope %j reads "%s"', (scope, summary) => expect(scopeSummary(scope, 5)).toBe(summary));

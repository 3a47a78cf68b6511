import { expect, test } from 'vitest';
import { layoutOverview, linePath } from './overview-layout.ts';
import { buildOverview } from './overview-model.ts';

const now = Date.parse('2026-03-15T12:00:00Z');
const agent = (id: string, more = {}) => ({ id, name: id, status: 'active', ...more });

function build(agents: { id: string }[], summaries: Record<string, object> = {}, more = {}) {
  const operations = { agents: agents.map((one) => ({ agent: one, ...summaries[one.id] })) };
  return buildOverview({ roster: { agents }, operations, businessId: 'default', now, ...more });
}

test.each([
  [{}, 'idle'],
  [{ working_now_count: 3 }, 'unknown'],
  [{ runs: [{ status: 'Running' }] }, 'working'],
  [{ runs: [{ status: 'running', finished_at: '2026-03-15T11:00' }] }, 'idle'],
  [{ runs: [{ status: 'running', agent_id: 'another' }] }, 'idle'],
  [{ tasks: [{ locked_until_at: '2026-03-15T12:01' }] }, 'working'],
  [{ tasks: [{ status: 'active', last_status: 'running' }] }, 'idle'],
  [{ tasks: [{ status: 'active' }] }, 'ongoing'],
  [{ tasks: [{ status: 'pending' }], working_now_count: 1 }, 'queued'],
  [{ approvals: [{ status: 'rejected' }], runs: [{ status: 'running' }] }, 'waiting'],
  [{ errors: 1, pending_approvals: 1 }, 'error'],
  [{ errors: 'many', runs: 'none' }, 'idle'],
])('an agent with %j is %s', (summary, state) => {
  expect(build([agent('a')], { a: summary }).nodes[0]?.state).toBe(state);
});

test('the platform’s bookkeeping is no work, and events are told once, newest first', () => {
  const titles = [
    'Agent heartbeat',
    'Continue after approval: mail',
    'Continue after approvals',
    'chat run: Hello',
  ];
  const newest = { id: 2, created_at: '2026-03-15T11:00' };
  const events = [{ id: 0 }, { id: 1, created_at: '2026-03-15T12:00+02:00' }, newest];
  const { work, events: told } = build([agent('a')], {
    a: { tasks: titles.map((title) => ({ title })), events, last_event: newest },
  });
  expect(work.map(({ title }) => title)).toEqual(['Continue after approvals', 'Hello']);
  expect(told.map(({ id }) => id)).toEqual(['a:2', 'a:1', 'a:0']);
});

test('a missing manager or a loop is a warning and drops nobody; the agent manager is neither', () => {
  const under = (id: string, manager_agent_id: string) => agent(id, { manager_agent_id });
  const model = build([
    agent('lead', { metadata: { is_agent_manager: true } }),
    agent('elsewhere', { business_unit_id: 'garden' }),
    ...[under('a', 'lead'), under('b', 'elsewhere'), under('c', 'd'), under('d', 'c'), under('e', 'e')],
  ]);
  expect(model.nodes.map(({ id }) => id)).toEqual([...'abcde']);
  expect(model.edges).toEqual([{ kind: 'reports', from: 'd', to: 'c' }]);
  expect(model.issues.map(({ kind, agentId }) => `${agentId} ${kind}`)).toEqual([
    'b missingParent',
    'd cycle',
    'e cycle',
  ]);
});

test('a handoff goes to a teammate or to a temporary delegate, who counts in no metric', () => {
  const helper = { id: 'h', status: 'running', delegate_name: 'b' };
  const delegations = [
    helper,
    helper,
    { id: 'i', delegate_agent_id: 'b' },
    { id: 'j', delegate_agent_id: 'gone' },
  ];
  const model = build([agent('a'), agent('b'), agent('gone', { status: 'archived' })], {
    a: { delegations, completed_today: '3' },
    b: { completed_today: '-2' },
  });
  expect(model.handoffs.map(({ to }) => to)).toEqual(['delegation:h', 'b']);
  expect([...model.parents]).toEqual([['delegation:h', 'a']]);
  expect(model.counts).toMatchObject({ agents: 2, working: 0, completed: 3 });
});

test('half an answer is partial, and claims nothing', () => {
  expect(build([agent('a')], {}, { roster: null })).toMatchObject({
    coverage: 'partial',
    nodes: [{ state: 'idle' }],
  });
  expect(build([agent('a')], {}, { operations: null })).toMatchObject({
    coverage: 'partial',
    nodes: [{ state: 'unknown' }],
    counts: { completed: null },
  });
});

test('a manager stands centered over its team, and a line to the same level goes round the cards', () => {
  const { positions, width, height } = layoutOverview({
    nodes: [...'mabc'].map((id) => ({ id })),
    parents: new Map([...'abc'].map((id) => [id, 'm'])),
  });
  const [m, a, b] = [positions.get('m')!, positions.get('a')!, positions.get('b')!];
  expect([m.x, m.y, a.x, a.y, b.x, width, height]).toEqual([264, 0, 0, 194, 264, 764, 336]);
  const cards = [...positions.values()];
  expect(linePath(m, a, cards)).toBe('M 382 142 C 382 168 118 168 118 194');
  expect(linePath(a, b, cards)).toBe(
    'M 118 336 Q 118 350 132 350 H 504 Q 514 350 514 340 V 190 Q 514 180 504 180 H 396 Q 382 180 382 194',
  );
  // a card that blocks the first gap: the line uses the next gap that is free on every level
  expect(linePath(a, m, [...cards, { ...m, x: 396 }])).toContain('Q 778 350');
});

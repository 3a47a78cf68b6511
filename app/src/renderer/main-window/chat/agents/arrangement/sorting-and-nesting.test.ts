import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent, AgentSummary } from '../../../../../shared/records/basics.ts';
import { normalLayout } from '../../../../../shared/records/sidebar-layout.ts';
import { dropBefore, groupAgents } from './sorting-and-nesting.ts';

const row = (id: string, agent: Partial<Agent> = {}, more = {}): AgentSummary => ({
  agent: { id, name: id, ...agent },
  ...more,
});

const roster = [
  row('ben', { updated_at: '2026-01-01', created_at: '2025-03-01', status: 'draft' }),
  row(
    'Éva',
    { updated_at: '2026-01-03', created_at: '2025-01-01' },
    { pending_approvals: 1, active_count: 1 },
  ),
  row('eva', {}, { active_count: 2 }),
  row('Adam', { updated_at: '2025-01-01' }, { last_event: { created_at: '2026-01-02' } }),
];
const sections = [{ id: 'sec_a', name: 'Office' }];

const drawn = (rows: AgentSummary[], copy: unknown, now?: Date) =>
  groupAgents(rows, normalLayout(copy), now)
    .map(
      ({ label, agents }) =>
        `${label}[${agents.map((one) => '>'.repeat(one.depth) + one.row.agent.id).join(' ')}]`,
    )
    .join(' ');

test.each([
  [{}, '[Éva Adam ben eva]'],
  [{ main_sort: 'name', aliases: { Adam: 'Zed' } }, '[ben Éva eva Adam]'],
  [{ main_sort: 'created' }, '[ben Éva eva Adam]'],
  [{ main_sort: 'manual', order: { main: ['eva', 'gone', 'ben'] } }, '[eva ben Éva Adam]'],
  [{ pinned: ['gone'], placement: { ben: 'sec_gone' } }, '[Éva Adam ben eva]'],
  [
    { sections, pinned: ['eva', 'ben', 'eva'], placement: { ben: 'sec_a', Adam: 'sec_a' } },
    'Pinned[eva ben] Office[Adam] Agents[Éva]',
  ],
  [{ sections, group_by: 'none', placement: { ben: 'sec_a' } }, '[Éva Adam ben eva]'],
  [{ group_by: 'status' }, 'Needs you[Éva] Working now[eva] Paused or draft[ben] Available[Adam]'],
])('%j', (copy, expected) => expect(drawn(roster, copy)).toBe(expected));

test('days are counted by the calendar, also when the clocks have changed', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  const times = {
    a: '2026-04-09T10:00',
    b: '2026-03-28T23:05',
    c: '2026-03-28T22:55',
    d: '2026-03-23T12:00',
    e: '?',
  };
  const rows = Object.entries(times).map(([id, updated_at]) => row(id, { updated_at }));
  expect(drawn(rows, { group_by: 'date' }, new Date('2026-03-29T22:01Z'))).toBe(
    'Today[a] Yesterday[b] This week[c] Earlier[e d]',
  );
});

test('agents stand under their manager, three levels deep at most, and those in a loop are not lost', () => {
  const managers = { x: 'y', y: 'x', e: 'd', d: 'c', c: 'b', b: 'a', a: 'elsewhere', own: 'own' };
  const rows = Object.entries(managers).map(([id, manager_agent_id]) => row(id, { manager_agent_id }));
  expect(drawn(rows, {})).toBe('[a >b >>c >>>d >>>e own x >y]');
  expect(drawn(rows, { nest: false })).toBe('[x y e d c b a own]');
});

test('a drop keeps the order that was on screen, and agents that the roster does not list', () => {
  const layout = normalLayout({
    sections,
    placement: { eva: 'sec_a' },
    pinned: ['eva'],
    order: { main: ['far'] },
  });
  dropBefore(layout, roster, { agentId: 'eva', targetId: 'ben', list: 'main' });
  expect(layout).toMatchObject({
    main_sort: 'manual',
    order: { main: ['Éva', 'Adam', 'eva', 'ben', 'far'] },
  });
  expect(drawn(roster, layout)).toBe('Office[] Agents[Éva Adam eva ben]');
});

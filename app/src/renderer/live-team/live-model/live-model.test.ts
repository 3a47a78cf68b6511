import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { settleLanguage } from '../words/language.ts';
import { relTime } from '../words/relative-time.ts';
import { toolLine, toolName } from '../words/tool-names.ts';
import { deptLabel, forAgent, roleOf } from './agent-words.ts';
import { aiAssign, aiBucket } from './characters.ts';
import { eventLabel, passiveTicker } from './event-lines.ts';
import { ingestAgents, ingestDels, ingestOps } from './ingest.ts';
import { playFrom, readNow, source } from './polling.ts';
import { readEvent } from './records.ts';
import { mapDelStatus } from './status-names.ts';
import { setLive, statusOf } from './statuses.ts';
import { S } from './store.ts';

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-03-01T12:00Z') }));
afterEach(() => {
  vi.useRealTimers();
  settleLanguage('en');
  S.live.clear();
  S.passiveLive.clear();
});

const agent = (id: string, more: object = {}) => ({ id, name: id.toUpperCase(), ...more });

test('a circle of managers is cut once, and the agent manager is nobody’s parent', () => {
  ingestAgents([
    agent('a', { manager_agent_id: 'c' }),
    agent('b', { manager_agent_id: 'a' }),
    agent('c', { manager_agent_id: 'b' }),
    agent('d', { manager_agent_id: 'boss' }),
    agent('e', { manager_agent_id: 'e', name: '', role: 'sales' }),
    agent('boss', { metadata: { is_agent_manager: true } }),
    agent('f', { metadata: { is_agent_manager: 'true' } }),
    { name: 'without an id' },
  ]);
  expect([...S.parentOf]).toEqual([
    ['b', 'a'],
    ['c', 'b'],
  ]);
  expect(S.vis.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'd', 'e', 'f']);
  expect([S.byId.get('e')!.name, roleOf(S.byId.get('e')!)]).toEqual(['sales', '']);
});

test.each([
  [{ working_now_count: 0, errors: 2, pending_approvals: 3 }, {}, 'error'],
  [{ activity_state: 'RUNNING', errors: 2 }, {}, 'working'],
  [{ working_now_count: 1 }, { status: 'paused' }, 'off'],
  [{ runs: [{ id: 'r', status: 'awaiting_user_input' }] }, {}, 'attention'],
  [{ ongoing_count: -1 }, {}, 'idle'],
])('%j of an agent %j is %s', (ops, more, status) => {
  ingestAgents([agent('a', more)]);
  ingestOps({ agents: [{ agent: { id: 'a' }, ...ops }] });
  expect(statusOf('a:a')).toBe(status);
});

test('what the page knows better lies over the platform’s word until it is over', () => {
  ingestAgents([agent('a')]);
  ingestOps({});
  S.passiveLive.set('a:a', { status: 'queued' });
  setLive('a:a', { status: 'done', until: Date.now() + 5000 });
  setLive('a:a', { ticker: 'Still here' });
  expect(statusOf('a:a')).toBe('done');
  vi.advanceTimersByTime(5000);
  expect(statusOf('a:a')).toBe('queued');
});

test('events become lines in the page’s language only', () => {
  const line = (event_type: string, title = '', metadata = {}) =>
    eventLabel(readEvent({ event_type, title, metadata }));
  expect([
    line('tool_started', 'record.query', { tool: 'record.query' }),
    line('tool_started', 'Asking the mill'),
    line('tool_error', '', { tool: 'web.page' }),
    line('odd_event', 'קורא'),
    line('odd_event', 'Counting'),
    line('task_completed', 'Done'),
    line('subagent_activity', '', { subagent_name: 'Mia · Web', tool: 'web.x' }),
  ]).toEqual(['Using the records', 'Asking the mill', 'The web failed', '', 'Counting', '', 'Mia: the web']);
  expect([toolName('xyz.do_it', 'xyz.do_it'), toolLine('creating an image')]).toEqual([
    'xyz do it',
    'Creating an image',
  ]);

  const events = [
    { event_type: 'run_completed', created_at: '2026-03-01T11:59' },
    { event_type: 'tool_started', title: 'Baking', created_at: '2026-03-01T11:58' },
  ];
  ingestAgents([agent('a')]);
  ingestOps({ agents: [{ agent: { id: 'a' }, events }] });
  expect(passiveTicker(S.byId.get('a')!)).toBe('Working');
  ingestOps({ agents: [{ agent: { id: 'a' }, events: events.slice(1) }] });
  expect(passiveTicker(S.byId.get('a')!)).toBe('Baking');
});

test('Hebrew speaks of a woman in the feminine, and of departments in Hebrew', () => {
  ingestAgents([
    agent('a', { metadata: { gender: 'f', department_ids: ['sales'], department: 'מכירות' } }),
    agent('b'),
  ]);
  const [her, him] = S.vis as [(typeof S.vis)[0], (typeof S.vis)[0]];
  expect([forAgent(her, 'עובד'), deptLabel(her)]).toEqual(['עובד', 'sales']);
  settleLanguage('he');
  expect(['עובד', 'מסר: הכול', 'לא עובד', 'מנהל 3'].map((text) => forAgent(her, text))).toEqual([
    'עובדת',
    'מסרה: הכול',
    'לא עובד',
    'מנהלת 3',
  ]);
  expect([forAgent(him, 'עובד'), deptLabel(her)]).toEqual(['עובד', 'מכירות']);
  expect([relTime(Date.now() - 2 * 3600_000), relTime(Date.now() - 36 * 3600_000)]).toEqual([
    'לפני שעתיים',
    'לפני יומיים',
  ]);
});

test.each([
  [30, 'just now'],
  [90, '2 minutes ago'],
  [59 * 60 + 50, '60 minutes ago'],
  [23.7 * 3600, 'yesterday'],
  [45 * 86_400, '2 months ago'],
])('%d seconds ago is "%s"', (seconds, words) => expect(relTime(Date.now() - seconds * 1000)).toBe(words));

test('every agent gets a character that fits, and no two the same while there are free ones', () => {
  ingestAgents([
    agent('x', { role: 'Head of Growth' }),
    agent('y', { role: 'Customer Support Lead' }),
    agent('one', { metadata: { team_key: 'cfo', team_order: 2 } }),
    agent('two', { metadata: { team_key: 'cfo', team_order: 1 } }),
    ...Array.from({ length: 36 }, (_, index) => agent(`n${index}`)),
  ]);
  expect(S.vis.slice(0, 2).map(aiBucket)).toEqual(['marketing', 'sales']);
  const picked = aiAssign(S.vis);
  expect([picked.get('two'), new Set(picked.values()).size]).toEqual(['cfo', 39]);
  expect(picked.get('one')).toMatch(/^(bookkeeping|collections|analyst)$/);
});

test('a read of the hand-offs keeps those that the demo has made up', () => {
  S.delById.set('demo', { id: 'demo', synthetic: true } as never);
  ingestDels({ delegations: [{ id: 'x', status: 'Canceled' }, {}] });
  expect([...S.delById.keys()]).toEqual(['demo', 'x']);
  expect([mapDelStatus('CANCELED'), mapDelStatus('')]).toEqual(['failed', 'running']);
});

test('a list of agents that was requested before a change and comes after it changes nothing', async () => {
  const answers: ((list: unknown) => void)[] = [];
  const before = source();
  playFrom({ ...before, agents: () => new Promise((answer) => answers.push(answer)) });
  const reads = [readNow('agents'), readNow('agents')];
  playFrom(before);
  answers[1]!([agent('a', { status: 'paused' })]);
  await reads[1];
  answers[0]!([agent('a')]);
  await reads[0];
  expect(S.byId.get('a')!.status).toBe('paused');
});

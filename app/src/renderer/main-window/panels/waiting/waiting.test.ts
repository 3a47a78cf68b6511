import { expect, test } from 'vitest';
import { askersOf, givenAgentName, groupRequests, isStale, reasonFits } from './access-groups.ts';
import { answersOf } from './answer-order.ts';

const now = Date.parse('2026-03-20T12:00Z');
const request = (id: string, target: string, created_at: string, agent_id = id) => ({
  id,
  target,
  created_at,
  agent_id,
});

test('requests are grouped by service: the largest group first, then the newest', () => {
  const groups = groupRequests(
    [
      request('slack', 'slack', '2026-03-20 11:00:00'),
      request('oldest', 'composio:google_calendar', '2026-03-17T09:00', 'ben'),
      request('middle', ' Google - Calendar', '2026-03-18T09:00', 'noa'),
      request('newest', 'COMPOSIO_google_calendar', '2026-03-19T09:00', 'ben'),
      request('east', 'googlecalendar', '2026-03-20T13:00+03:00'),
      request('undated', 'zoom', 'soon'),
    ],
    now,
  );
  expect(groups.map(([service, group]) => [service, ...group.map(({ id }) => id)])).toEqual([
    ['google_calendar', 'newest', 'middle', 'oldest'],
    ['zoom', 'undated'],
    ['slack', 'slack'],
    ['googlecalendar', 'east'],
  ]);
  expect(askersOf(groups[0]![1]).map(({ id }) => id)).toEqual(['oldest', 'middle']);
});

test('a request is old after fourteen days, and never without a time', () => {
  const times = ['2026-03-06 12:00:00', '2026-03-06 11:59:59', ''];
  expect(times.map((time) => isStale(request('one', 'zoom', time), now))).toEqual([false, true, false]);
});

test('an id is no name', () => {
  const names = ['Ben', 'agent-ben', 'AGT_3f9a2c', 'agt_help'];
  const given = names.map((agent_name) => givenAgentName({ id: 'one', agent_id: 'agent-ben', agent_name }));
  expect(given).toEqual(['Ben', '', '', 'agt_help']);
});

test.each([
  ['כדי לקרוא את Gmail שלך', 'he', true],
  ['כדי לקרוא את Gmail שלך', 'en', false],
  ['Für die Übersicht', 'fr', true],
  ['予定を入れる', 'ko', true],
  ['ab אב', 'en', false],
  ['12:30', 'en', false],
])('the reason "%s" in a window in %s: %s', (reason, language, fits) => {
  expect(reasonFits(reason, language)).toBe(fits);
});

test('the recommended answer comes first, and one text alone is no choice', () => {
  const options = [{ label: 'C', description: 'Best', recommended: true }, { label: 'C' }];
  expect(answersOf({ id: 'one', choices: ['A', 'B', 'C'], options })).toMatchObject([
    { label: 'C', description: 'Best' },
    { label: 'A', description: '', recommended: false },
    { label: 'B' },
  ]);
  expect(answersOf({ id: 'one', choices: ['A', '', 7, { label: 'B' }] })).toEqual([]);
});

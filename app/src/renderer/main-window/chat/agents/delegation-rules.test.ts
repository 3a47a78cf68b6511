import { expect, test } from 'vitest';
import type { Delegation } from '../../../../shared/records/agent.ts';
import { shownUnder, wordsOf } from './delegation-rules.ts';

const work = (id: string, more: Partial<Delegation>): Delegation => ({
  id,
  parent_agent_id: 'maya',
  ...more,
});
const ids = (all: Delegation[], open?: Delegation) =>
  shownUnder('maya', all, open, Date.parse('2026-05-01T12:00Z')).map(({ id }) => id);

test('finished work goes after two hours, failed work stays, and so does what is being read', () => {
  const all = [
    work('recent', { live_state: 'done', finished_at: '2026-05-01T10:01:00' }),
    work('old', {
      live_state: 'done',
      finished_at: '2026-05-01T09:59:00',
      updated_at: '2026-05-01T11:00:00',
    }),
    work('timeless', { live_state: 'cancelled' }),
    work('failed', { live_state: 'failed', finished_at: '2026-04-30T13:00:00' }),
    work('archived', { live_state: 'working', delegate_archived: true }),
    work('of another', { live_state: 'working', parent_agent_id: 'ben' }),
  ];
  expect(ids(all)).toEqual(['recent', 'failed']);
  expect(ids(all, all[1])).toEqual(['recent', 'old', 'failed']);

  const many = [...'abcdefghijkl'].map((id) => work(id, { live_state: 'waiting' }));
  expect(ids(many, many[10]).join('')).toBe('abcdefghk');
});

test.each([
  ['Ben', 'ben - Count the flour', 'Ben', 'Count the flour'],
  ['Sub-agent 2', 'Maya: Count the flour', '', 'Count the flour'],
  ['תת-סוכן', '', 'תת-סוכן', 'תת-סוכן'],
  ['Ben', 'Ben:', 'Ben', 'Ben:'],
  ['Ben', 'Benchmark the ovens', 'Ben', 'Benchmark the ovens'],
])('%s with the goal "%s"', (delegate_name, goal, name, words) => {
  expect(wordsOf(work('one', { delegate_name, goal }), 'Maya')).toEqual({ name, words });
});

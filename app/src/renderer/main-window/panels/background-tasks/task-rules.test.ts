import { expect, test } from 'vitest';
import { askedNow, isBookkeeping, reactivationOf, taskTitle } from './task-rules.ts';

test('the platform’s own tasks and ids are not for the owner', () => {
  const titles = [' continue AFTER approval 7', 'Sub-agent: prices', 'Check the agent heartbeat'];
  expect(titles.map((title) => isBookkeeping({ id: '', title }))).toEqual([true, true, false]);
  const [long, short] = ['a1'.repeat(12), 'a1'.repeat(11)];
  expect(taskTitle({ id: '', title: `Order ${long} again ${short}` })).toBe(`Order again ${short}`);
});

const held = { status: 'paused', last_status: 'review_incomplete', last_run_id: 'r' };

test.each([
  [
    { ...held, owner_repair_action: { expected_last_run_id: 'x' } },
    false,
    {
      label: 'reactivate_repair',
      body: { renew_repair_allowance: true, expected_last_run_id: 'x', expected_submission_id: '' },
    },
  ],
  [
    held,
    true,
    { label: 'reactivate_review', body: { renew_review_allowance: true, expected_last_run_id: 'r' } },
  ],
  [{ status: 'failed' }, true, { label: 'reactivate' }],
  [{ status: 'paused' }, false, null],
])('the first way back that fits is offered: %#', (task, failed, way) => {
  expect(reactivationOf({ id: '', ...task }, failed)).toEqual(way);
});

test('who works is asked at each turn, and everybody else of a large team in time', () => {
  const team = Array.from({ length: 300 }, (_, at) => ({ id: `agent-${at}`, isBusy: at % 100 === 50 }));
  const turns = Array.from({ length: 30 }, (_, turn) => askedNow(team, turn));
  for (const asked of turns) {
    expect(asked).toHaveLength(13);
    expect(asked).toEqual(expect.arrayContaining(['agent-50', 'agent-150', 'agent-250']));
  }
  expect(new Set(turns.flat()).size).toBe(300);
  expect(askedNow(team.slice(0, 7), 3)).toHaveLength(7);

  const allBusy = team.map(({ id }) => ({ id, isBusy: true }));
  const asked = Array.from({ length: 5 }, (_, turn) => askedNow(allBusy, turn));
  expect(Math.max(...asked.map(({ length }) => length))).toBe(60);
  expect(new Set(asked.flat()).size).toBe(300);
});

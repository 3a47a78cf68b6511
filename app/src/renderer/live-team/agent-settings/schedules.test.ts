import { expect, test, vi } from 'vitest';

vi.stubGlobal('location', { origin: 'http://team.example', search: '', hostname: 'team.example' });
const { newTaskBody, readTasks, schedText } = await import('./schedules.ts');

test.each([
  [{ type: 'daily', time: '08:30' }, '', 'Every day at 08:30'],
  [{ type: 'weekly', time: '16:00', days_of_week: [0, 6] }, '', 'Every week (Sun Mon) at 16:00'],
  [{ type: 'interval', interval_minutes: 60 }, '', 'Every hour'],
  [{ type: 'interval', interval_minutes: 15 }, '', 'Every 15 minutes'],
  [{ type: 'once', run_at: '2030-05-01T10:00:00', timezone: 'Asia/Tokyo' }, '', 'Once, 2030-05-01 10:00'],
  [{ type: 'cron', cron: '0 9 * * 1' }, '', '0 9 * * 1'],
])('%j is said as %s%s', (schedule, next, words) => {
  expect(schedText({ schedule, next })).toBe(words);
});

test('a new task carries its whole text, and a moment that has passed is refused', () => {
  const wish = { what: 'x'.repeat(100), kind: 'weekly', time: '09:00', date: '', days: [6, 0] } as const;
  const body = newTaskBody({ ...wish, days: [...wish.days] })!;
  expect([body.title.length, body.instructions.length]).toEqual([80, 100]);
  expect(body.schedule).toMatchObject({ type: 'weekly', days_of_week: [0, 6] });
  expect(newTaskBody({ ...wish, kind: 'once', days: [] })).toBeUndefined();
});

test('only the owner’s own tasks that still run, or are paused, are listed', () => {
  const schedule = { type: 'daily' };
  const task = (id: string, more: object) => ({
    id,
    title: id,
    schedule,
    status: 'active',
    next_run_at: '2030',
    ...more,
  });
  const tasks = [
    task('late', { next_run_at: '2031' }),
    task('soon', {}),
    task('over', { next_run_at: '' }),
    task('beat', { metadata: { source: 'agent_heartbeat' } }),
    task('mission', { metadata: { team_mission_flow_id: 'f' } }),
  ];
  const paused = [task('paused', { status: 'paused', next_run_at: '' })];
  expect(readTasks({ tasks }, { tasks: paused }).map(({ id }) => id)).toEqual(['soon', 'late', 'paused']);
});

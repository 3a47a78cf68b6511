// Scheduled tasks of the school's agents: one for each kind of schedule, and one that the platform itself has added.
import type { AgentTask } from '../../app/src/shared/records/panel.ts';
import type { Business } from '../businesses/businesses.ts';
import { staff as staffOf, type Staff } from '../businesses/collection.ts';
import { timeIn } from '../server/routes.ts';
import { nextRun, type Schedule } from './next-run.ts';

export type ScheduledTask = AgentTask & {
  instructions?: string;
  schedule?: Schedule;
  metadata?: Record<string, unknown>;
  activity_state?: string;
  attention_reason?: string;
  updated_at?: string;
};

const timezone = 'Europe/Berlin';

export function schoolTasks(staff: Staff): ScheduledTask[] {
  const task = (id: string, instructions: string, schedule: Schedule, more: Partial<ScheduledTask> = {}) => ({
    id: `task-school-${id}`,
    ...staff,
    title: instructions,
    instructions,
    status: 'active',
    next_run_at: nextRun(schedule),
    schedule,
    ...more,
  });
  const inTwoDays = timeIn(48).slice(0, 11);
  return [
    task('mornings', 'Send me yesterday’s sign-ups by course', { type: 'daily', time: '08:30', timezone }),
    task('weeks', 'Sum up what students asked for most', {
      type: 'weekly',
      time: '16:00',
      timezone,
      days_of_week: [3, 6],
    }),
    task('hours', 'Look for new reviews, and tell me about bad ones', { type: 'hourly' }),
    task('open-house', 'Remind everybody of the open house', {
      type: 'once',
      run_at: `${inTwoDays}10:00:00`,
      timezone,
    }),
    task(
      'prices',
      'Compare our prices with those of other schools',
      { type: 'interval', interval_minutes: 180 },
      { status: 'paused', next_run_at: undefined },
    ),
    task(
      'heartbeat',
      'Agent heartbeat',
      { type: 'interval', interval_minutes: 15 },
      { metadata: { source: 'agent_heartbeat' } },
    ),
  ];
}

/** Two tasks from the chat that have stopped: one after an error, one because the credits were used up. */
export function stoppedWork({ agents }: Business): ScheduledTask[] {
  const stopped = (at: number, title: string, attention_reason: string) =>
    agents.slice(at, at + 1).map((agent) => ({
      id: `task-stopped-${agent.id}`,
      ...staffOf(agent),
      title,
      status: 'blocked',
      activity_state: 'needs_attention',
      attention_reason,
      updated_at: timeIn(-3),
    }));
  return [
    ...stopped(22, 'Chat run: Check the contract with the studio', 'error'),
    ...stopped(23, 'Chat run: Copy the sign-ups into the new sheet', 'agent_credits_used_up'),
  ];
}

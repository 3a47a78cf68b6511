// What agents do on a schedule, and the screens they made.
import type { AgentScreen, AgentTask } from '../../app/src/shared/records/panel.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { collection } from '../businesses/collection.ts';
import { Refusal, timeIn, type Call, type Routes } from '../server/routes.ts';

export function taskRoutes(businesses: Businesses): Routes {
  const tasks = collection<AgentTask>(businesses, {
    what: 'Task',
    listed: 'tasks',
    atStart: (first, second) => [
      {
        id: 'task-summary',
        ...first,
        title: 'Summarize the week',
        status: 'active',
        last_status: 'completed',
        next_run_at: timeIn(20),
      },
      {
        id: 'task-reminders',
        ...first,
        title: 'Remind customers about unpaid invoices',
        status: 'paused',
        last_status: 'completed',
      },
      {
        id: 'task-reviews',
        ...second,
        title: 'Answer new reviews',
        status: 'failed',
        last_status: 'failed',
        last_failure_at: timeIn(-5),
        last_error: 'The review site needs you to sign in again.',
        last_run_id: 'run-reviews',
        dead_lettered: true,
        owner_repair_action: { expected_last_run_id: 'run-reviews', expected_submission_id: 'submission-1' },
      },
    ],
  });
  const screens = collection<AgentScreen>(businesses, {
    what: 'Screen',
    listed: 'screens',
    atStart: () => [
      { id: 'screen-orders', slug: 'orders', title: 'This week’s orders', updated_at: timeIn(-2) },
      { id: 'screen-stock', slug: 'stock', title: 'What’s in stock', updated_at: timeIn(-50) },
    ],
  });
  const withStatus = (status: string) => (call: Call) => ({
    body: { tasks: tasks.all(call).filter((task) => task.status === status) },
  });

  return {
    ...tasks.routes('/api/agents/{agent}/tasks'),
    'GET /api/agents/tasks/upcoming': withStatus('active'),
    'GET /api/agents/tasks/failed': withStatus('failed'),
    'POST /api/agents/{agent}/tasks/{id}/run-now': (call) => tasks.change(call, { last_status: 'running' }),
    'POST /api/agents/{agent}/tasks/{id}/stop': (call) => tasks.change(call, { last_status: 'cancelled' }),
    'POST /api/agents/tasks/{id}/reactivate': (call) => {
      const { status, last_run_id } = tasks.one(call);
      if (status !== 'failed' || (call.body.expected_last_run_id ?? last_run_id) !== last_run_id) {
        throw new Refusal(409, 'This task has changed since you opened it');
      }
      tasks.change(call, {
        status: 'active',
        next_run_at: timeIn(1),
        dead_lettered: false,
        owner_repair_action: undefined,
      });
      return { body: { ok: true } };
    },
    ...screens.routes('/api/agent-screens'),
  };
}

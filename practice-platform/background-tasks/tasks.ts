// What agents do on a schedule, and the web pages (“screens”) that they have made for the owner.
import { setTimeout as pause } from 'node:timers/promises';
import type { AgentScreen } from '../../app/src/shared/records/panel.ts';
import { collection } from '../businesses/collection.ts';
import { standingLists } from '../conversations/activity-feed.ts';
import { school } from '../businesses/school.ts';
import type { Ground } from '../ground.ts';
import { html, page } from '../server/page.ts';
import { Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';
import { handedTasks } from './handed-tasks.ts';
import { nextRun } from './next-run.ts';
import { schoolTasks, stoppedWork, type ScheduledTask } from './school-tasks.ts';

export function taskRoutes({ businesses, accounts, conversations, shared }: Ground): Routes {
  const tasks = collection<ScheduledTask>(businesses, {
    what: 'Task',
    listed: 'tasks',
    arrived: shared(handedTasks).arrivedFor,
    fresh: (task) => ({
      ...task,
      created_at: timeNow(),
      next_run_at: task.schedule && nextRun(task.schedule),
    }),
    atStart: (first, second, business) => [
      ...(business.id === school.id ? [...schoolTasks(second), ...stoppedWork(business)] : []),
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
      {
        id: 'task-hours',
        ...second,
        title: 'לשלוח ללקוחות הקבועים את שעות הפתיחה של סוף השבוע',
        status: 'active',
        next_run_at: timeIn(44),
      },
      {
        id: 'task-prices',
        ...first,
        title: 'Compare supplier prices 65f2a9c41be07d3a58c4e912 with last month’s',
        status: 'failed',
        last_status: 'error',
        last_failure_at: timeIn(-29),
        last_error: 'The price list couldn’t be downloaded.',
        last_run_id: 'run-prices',
      },
      {
        id: 'task-newsletter',
        ...first,
        title: 'Draft the monthly newsletter',
        status: 'paused',
        last_status: 'review_incomplete',
        last_run_id: 'run-newsletter',
      },
      {
        id: 'task-insurance',
        ...first,
        title: 'Renew the insurance',
        status: 'completed',
        last_status: 'completed',
      },
      {
        id: 'task-heartbeat',
        ...first,
        title: 'Agent heartbeat',
        status: 'active',
        next_run_at: timeIn(0.5),
      },
    ],
  });
  shared(standingLists).tasks = tasks.all;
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
    'PUT /api/agents/{agent}/tasks/{id}': (call) => {
      const { schedule } = tasks.one(call);
      const isActive = call.body.status === 'active';
      return tasks.change(call, {
        ...call.body,
        ...(schedule && { next_run_at: isActive ? nextRun(schedule) : undefined }),
      });
    },
    /** If the task has a schedule, the answer comes only when the run is over. */
    'POST /api/agents/{agent}/tasks/{id}/run-now': async (call) => {
      const { title = '', instructions, schedule } = tasks.one(call);
      const begun = conversations.startWork(call, businesses.agentOf(call), { title, instructions });
      while (schedule && conversations.activeRuns().some(({ id }) => id === begun.run_id))
        await pause(300, undefined, { signal: call.gone });
      return { body: begun };
    },
    'POST /api/agents/{agent}/tasks/{id}/stop': (call) => tasks.change(call, { last_status: 'cancelled' }),
    'POST /api/agents/tasks/{id}/reactivate': (call) => {
      const { status, last_status, last_run_id } = tasks.one(call);
      const isStuck = status === 'failed' || (status === 'paused' && last_status === 'review_incomplete');
      if (!isStuck || (call.body.expected_last_run_id ?? last_run_id) !== last_run_id) {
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
    'GET /agent-screens/{slug}': (call) => {
      const { email } = accounts.accountOf(call);
      const screen = screens.all(call).find(({ slug }) => slug === call.ids.slug);
      if (!screen) throw new Refusal(404, 'Screen not found');
      const rows = Object.entries({ Monday: 42, Tuesday: 38, Wednesday: 51, Thursday: 64, Friday: 97 }).map(
        ([day, count]) =>
          html`<tr>
            <td>${day}</td>
            <td>${String(count)}</td>
          </tr>`,
      );
      return page(
        screen.title ?? '',
        html`<p>Signed in as ${email}</p>
          <table>
            ${rows}
          </table>`,
      );
    },
  };
}

// A recorded day of a school, one of the practice businesses. It can be played without the platform.
import { makeSchool } from '../businesses/school.ts';
import { timeAt } from '../server/routes.ts';

const recorded = Date.parse('2026-02-10T09:00Z');
const at = (seconds: number) => timeAt(recorded + seconds * 1000);

export function dataFile() {
  const agents = makeSchool('').agents.map(
    ({ id, name, role, status = 'active', isManager = false, superior, departments, metadata }) => ({
      id,
      name,
      role,
      status,
      manager_agent_id: superior?.id ?? '',
      metadata: { is_agent_manager: isManager, department_ids: departments, ...metadata },
    }),
  );
  const step = (event_type: string, seconds: number, title = '', metadata = {}, message = '') => ({
    event_type,
    created_at: at(seconds),
    title,
    message,
    metadata,
  });
  const busy = new Set(['agent-school-3', 'agent-school-8', 'agent-school-19']);
  return {
    agents: { agents },
    operations: {
      agents: agents.map(({ id }, index) => ({
        agent: { id },
        working_now_count: busy.has(id) ? 1 : 0,
        events: [
          step(
            busy.has(id) ? 'tool_started' : 'run_completed',
            -60 * index,
            busy.has(id) ? 'Reading the comments' : '',
          ),
        ],
      })),
    },
    delegations: {
      delegations: [
        {
          id: 'recorded-1',
          parent_agent_id: 'agent-school-2',
          delegate_name: 'Theo Lang',
          goal: 'Announce the spring course',
          status: 'running',
          created_at: at(-120),
        },
      ],
    },
    sample_run_events: {
      events: [
        step('run_started', 0),
        step('engine_started', 1),
        step('tool_started', 2, 'Reading this week’s orders'),
        step(
          'delegation_queued',
          3,
          '',
          { delegation_id: 'sample-1', execution_agent_id: 'agent-school-5' },
          'Check the ads',
        ),
        step('run_pending', 4),
        step('delegation_started', 5, '', { delegation_id: 'sample-1' }),
        step(
          'delegation_completed',
          9,
          '',
          { delegation_id: 'sample-1' },
          'Ads cost 8.40 dollars a sign-up.',
        ),
        step('delegation_batch_review_queued', 10),
        step('final_answer_ready', 12),
      ],
    },
  };
}

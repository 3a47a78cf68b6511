// Lists the active runs of several agents. The platform lists runs only for one agent at a time.
import { asList } from '../foundation/outside-values.ts';
import { api } from '../platform/client.ts';
import { route } from '../shared/platform-path.ts';
import type { RunSummary } from '../shared/run-events.ts';

const LIVE_RUN_STATUSES = new Set(['queued', 'running', 'awaiting_approval', 'awaiting_user_input']);
const MOST_AGENTS = 60;
const AT_ONCE = 5;

/** The active runs of the first 60 agents, the newest first. `failed` names the agents whose runs could not be read. */
export async function runningWork(agentIds: unknown): Promise<{ runs: RunSummary[]; failed: string[] }> {
  const given = asList(agentIds).map((id) => String(id ?? ''));
  const ids = [...new Set(given.filter(Boolean))].slice(0, MOST_AGENTS);
  const runs: RunSummary[] = [];
  const failed: string[] = [];
  for (let first = 0; first < ids.length; first += AT_ONCE) {
    const group = ids.slice(first, first + AT_ONCE);
    const answers = await Promise.allSettled(group.map(liveRunsOf));
    runs.push(...answers.flatMap((one) => (one.status === 'fulfilled' ? one.value : [])));
    failed.push(...group.filter((_, index) => answers[index]?.status === 'rejected'));
  }
  runs.sort((one, other) => startOf(other).localeCompare(startOf(one), 'en'));
  return { runs, failed };
}

async function liveRunsOf(agentId: string): Promise<RunSummary[]> {
  const { runs } = await api<{ runs?: RunSummary[] }>(
    'GET',
    route`/api/agents/${agentId}/runs?limit=15&light=1`,
  );
  return (runs ?? [])
    .filter(({ status = '' }) => LIVE_RUN_STATUSES.has(status))
    .map((run) => ({ ...run, agent_id: agentId }));
}

const startOf = (run: RunSummary) => String(run.created_at ?? '');

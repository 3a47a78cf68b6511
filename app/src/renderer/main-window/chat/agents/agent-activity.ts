import type { AgentSummary } from '../../../../shared/records/basics.ts';

/** How many tasks the agent works on now. An older platform sends only `active_count`, which includes waiting tasks. */
export function workingNow(row: AgentSummary): number {
  return Number(row.working_now_count ?? row.active_count) || 0;
}

/** When the agent was last active, else when its record was last changed, as text that sorts by time. */
export function lastActivity({ last_event, agent }: AgentSummary): string {
  return last_event?.created_at || agent.updated_at || '';
}

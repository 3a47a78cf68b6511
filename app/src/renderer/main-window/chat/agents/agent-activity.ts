import type { AgentSummary } from '../../../../shared/records/basics.ts';

/** An older platform counts only everything that is open, also what has long been waiting. */
export function workingNow(row: AgentSummary): number {
  return Number(row.working_now_count ?? row.active_count) || 0;
}

/** As the platform writes times, which sort as text. Empty when there was none. */
export function lastActivity({ last_event, agent }: AgentSummary): string {
  return last_event?.created_at || agent.updated_at || '';
}

// Builds the tree of agents and their managers. The platform's data may contain loops and missing managers.
import type { Agent } from '../../../../shared/records/basics.ts';

export interface PlacedAgent extends Agent {
  depth: number;
  reports: number;
}

const managerIdOf = (agent: Agent) => String(agent.manager_agent_id ?? '');

const childrenOf = (roster: Agent[], managerId: string) =>
  roster.filter((agent) => managerIdOf(agent) === managerId);

function descendantsOf(roster: Agent[], agentId: string, found = new Set<string>()) {
  for (const { id } of childrenOf(roster, agentId)) {
    if (!found.has(id)) descendantsOf(roster, id, found.add(id));
  }
  return found;
}

/** The agents from top to bottom. An agent whose manager is missing is a root; agents in a loop are left out. */
export function placedAgents(roster: Agent[]): PlacedAgent[] {
  const ids = new Set(roster.map(({ id }) => id));
  function branch(agent: Agent, depth: number): PlacedAgent[] {
    const reports = childrenOf(roster, agent.id);
    return [
      { ...agent, depth, reports: reports.length },
      ...reports.flatMap((one) => branch(one, depth + 1)),
    ];
  }
  return roster.filter((agent) => !ids.has(managerIdOf(agent))).flatMap((root) => branch(root, 0));
}

/** Whether the dragged agent can report to the target: not if it does already, or if the target is below it. */
export function canDrop(roster: Agent[], dragId: string, targetId: string): boolean {
  const dragged = roster.find(({ id }) => id === dragId);
  if (!dragged || dragId === targetId || managerIdOf(dragged) === targetId) return false;
  return !descendantsOf(roster, dragId).has(targetId);
}

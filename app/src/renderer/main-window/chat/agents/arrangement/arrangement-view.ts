// The sidebar's rows of all agents except the manager: in the owner's arrangement, or as search results.
import type { AgentSummary } from '../../../../../shared/records/basics.ts';
import { roleLabel } from '../../../../words/role-label.ts';
import { sideFold } from '../../../ground/layout/index.ts';
import { searchable } from '../../../../words/searchable.ts';
import { agentRow, type RowWiring } from './agent-row.ts';
import { emptySectionNote, groupHeader } from './group-header.ts';
import { sideLayout } from './open-layout.ts';
import { displayName, groupAgents, sortAgents, type PlacedAgent } from './sorting-and-nesting.ts';

export interface ListWiring extends RowWiring {
  /** The rows of the work that an agent has delegated, shown right below the agent's own row. */
  below(agentId: string): HTMLElement[];
}

/** The rows of all agents except the manager. `query` is the search text, trimmed and passed through `searchable`. */
export function arrangedRows(agents: AgentSummary[], query: string, wiring: ListWiring): HTMLElement[] {
  const layout = sideLayout();
  const draw = (placed: PlacedAgent, list: string) => {
    const below = wiring.below(placed.row.agent.id);
    for (const one of below) one.style.setProperty('--nest', String(placed.depth));
    return [agentRow(placed, list, wiring), ...below];
  };

  if (query) {
    const found = agents.filter(({ agent }) =>
      searchable(
        [displayName(layout, agent), agent.name, agent.role, roleLabel(agent.role)].join(' '),
      ).includes(query),
    );
    return sortAgents(found, layout, 'recent').flatMap((row) => draw({ row, depth: 0 }, ''));
  }

  return groupAgents(agents, layout).flatMap((group) => {
    const header = group.kind === 'plain' ? [] : [groupHeader(group)];
    // the folded sidebar shows no headers to open a collapsed group with, so all groups are open there
    if (group.collapsed && !sideFold.folded()) return header;
    if (group.kind === 'section' && !group.agents.length) return [...header, emptySectionNote(group.key)];
    const list = group.kind === 'fixed' ? '' : group.key;
    return [...header, ...group.agents.flatMap((placed) => draw(placed, list))];
  });
}

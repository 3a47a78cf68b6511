// The agents as a chart of who reports to whom. A move is shown at once, and reversed if the platform refuses it.
import './team-structure.css';
import type { Agent } from '../../../../shared/records/basics.ts';
import { takeDrops } from '../../../controls/dragging.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { refusalOf } from '../../../controls/refusal.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { h } from '../../../shared/h.ts';
import { grownList } from '../../../shared/long-list.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { failureTitle } from '../../../words/failure-sentences.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { dropAgent, loadSidebar, readTeam } from '../../chat/agents/index.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { place, stillHere } from '../../ground/place/index.ts';
import { canDrop, placedAgents, type PlacedAgent } from './reporting-lines.ts';
import { DRAGGED_AGENT, nameOf, treeNode, type Chart } from './tree-node.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function openHierarchy() {
  const here = stillHere('business');
  const own = qv2OfOpenBusiness();
  let stored: Agent[] = [];
  /** Moves that aren't confirmed yet, oldest first. Moves are sent one after the other, so that the last one wins. */
  const moves = new Set<{ agentId: string; managerId: string }>();
  let lastMove: Promise<unknown> = Promise.resolve();

  const roster = () =>
    [...moves].reduce((agents, move) => moved(agents, move.agentId, move.managerId), stored);
  const tree = h('ul.org-tree', { role: 'tree', tabIndex: -1, ariaLabel: () => t('hierarchy_title') });
  const zone = h('.org-top-zone', () => t('top_level_zone'));
  const none = h('p.panel-none', () => t('no_hierarchy'));
  const { node, read } = panelRead({
    name: 'hierarchy_title',
    content: [h('p.panel-hint', () => t('hierarchy_hint')), tree, zone, none],
    load: readAgents,
    paint: renderHierarchy,
  });
  const chart: Chart = { dragId: '', roster, reparent, archive, read };
  const rows = grownList(tree, rowsById<PlacedAgent>(tree, (agent) => treeNode(agent, chart), tree).show);
  walkByArrows(tree, '.org-node');
  takeDrops(zone, DRAGGED_AGENT, (agentId) => void reparent(agentId, ''));

  function renderHierarchy(agents = stored) {
    stored = agents;
    rows.show(placedAgents(roster()));
    tree.hidden = zone.hidden = !stored.length;
    none.hidden = stored.length > 0;
  }

  async function reparent(agentId: string, managerId: string) {
    const agent = roster().find(({ id }) => id === agentId);
    if (!agent || !canDrop(roster(), agentId, managerId)) return;
    const move = { agentId, managerId };
    const tellRefusal = refusalOf(() => t('hierarchy_title'));
    moves.add(move);
    renderHierarchy();
    rows.reach(({ id }) => id === agentId);
    const sent = lastMove.then(() => own.setAgentManager(agentId, managerId));
    lastMove = sent.catch(() => {});
    try {
      await sent;
      stored = moved(stored, agentId, managerId);
      if (here()) void loadSidebar({ quiet: true });
    } catch (failure) {
      void tellRefusal(failure, () =>
        failureTitle(t('move_refused', { name: inOwnDirection(nameOf(agent)) }), failure),
      );
    }
    moves.delete(move);
    if (!node.isConnected) return;
    renderHierarchy();
    await read();
  }

  async function archive(agentId: string) {
    await own.updateAgent(agentId, { status: 'archived' });
    if (!here()) return;
    renderHierarchy(stored.filter(({ id }) => id !== agentId));
    void dropAgent(agentId);
    void read();
  }

  openPanel('hierarchy_title').append(node);
  refreshWith(read);
  return read();
}

/** Reads all agents of the business: the platform's answer for any agent's team lists them all. */
async function readAgents(): Promise<Agent[]> {
  const own = qv2OfOpenBusiness();
  const team = await readTeam();
  const seed = team.find(({ id }) => id === place.agentId) ?? team[0];
  if (!seed) return [];
  const { all_agents } = await own.agentTeam(seed.id);
  return (all_agents ?? []).filter((agent) => agent?.id).map((agent) => ({ ...agent, id: String(agent.id) }));
}

const moved = (agents: Agent[], agentId: string, manager_agent_id: string) =>
  agents.map((agent) => (agent.id === agentId ? { ...agent, manager_agent_id } : agent));

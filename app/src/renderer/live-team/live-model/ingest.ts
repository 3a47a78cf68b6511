// Takes the platform's lists of agents, of their current activities and of the work that they hand on into the store.
import { TAKE } from '../page/environment.ts';
import { normName, str } from '../page/text.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { t } from '../words/words.ts';
import { aiAssign } from './characters.ts';
import { replayed } from './clock.ts';
import { fieldsOf, listIn, readDelegation, readOps, type Agent, type Fields } from './records.ts';
import { isManager, S } from './store.ts';
import { opsStatus } from './statuses.ts';

function readAgent(row: Fields): Agent {
  const role = str(row.role);
  return {
    id: str(row.id),
    name: str(row.name) || role || t('agentFallback'),
    role,
    description: str(row.description),
    status: str(row.status).toLowerCase() || 'active',
    manager: str(row.manager_agent_id),
    meta: fieldsOf(row.metadata),
  };
}

export function ingestAgents(data: unknown, take = TAKE) {
  let agents = listIn(data, 'agents')
    .filter(({ id }) => str(id))
    .map(readAgent);
  if (take) {
    agents = agents.filter((agent) => !isManager(agent)).slice(0, take);
    const kept = new Set(agents.map(({ id }) => id));
    for (const agent of agents) if (!kept.has(agent.manager)) agent.manager = '';
  }
  S.agents = agents;
  S.byId = new Map(agents.map((agent) => [agent.id, agent]));
  S.hidden = new Set(agents.filter(isManager).map(({ id }) => id));
  S.vis = agents.filter((agent) => !isManager(agent));
  aiAssign(S.vis);
  S.parentOf = parentsOf(S.vis);
  S.kids = new Map();
  S.names = new Map();
  for (const { id, name } of S.vis) {
    const parent = S.parentOf.get(id);
    if (parent) addTo(S.kids, parent, id);
    addTo(S.names, normName(name), id);
  }
}

function addTo(lists: Map<string, string[]>, key: string, id: string) {
  const list = lists.get(key);
  if (list) list.push(id);
  else lists.set(key, [id]);
}

/** The parent of each agent. If agents manage each other in a circle, the first one listed loses its parent. */
function parentsOf(agents: Agent[]) {
  const shown = new Set(agents.map(({ id }) => id));
  const parents = new Map(
    agents
      .filter(({ id, manager }) => manager !== id && shown.has(manager))
      .map(({ id, manager }) => [id, manager]),
  );
  for (const { id } of agents) {
    const passed = new Set<string>();
    let above = parents.get(id);
    while (above !== undefined && above !== id && !passed.has(above)) {
      passed.add(above);
      above = parents.get(above);
    }
    if (above === id) parents.delete(id);
  }
  return parents;
}

export function ingestOps(data: unknown) {
  const rows = listIn(fieldsOf(data).agents, 'agents');
  const records = rows.map((row) => [str(fieldsOf(row.agent).id), readOps(row)] as const);
  S.ops = new Map(records.filter(([id]) => id));
  if (S.fixture) {
    const times = records.flatMap(([, { events }]) => events.map(({ created_at }) => serverMs(created_at)));
    replayed.newest = times.reduce((newest, time) => Math.max(newest, time), replayed.newest);
  }
  noteWorking();
}

/** Notes which agents work now: after their work they keep their place among the working agents for a while. */
export function noteWorking() {
  for (const id of S.ops.keys()) if (opsStatus(S.byId.get(id)) === 'working') S.recent.set(id, Date.now());
}

export function ingestDels(data: unknown) {
  const madeUp = [...S.delById.values()].filter(({ synthetic }) => synthetic);
  S.dels = listIn(data, 'delegations')
    .map(readDelegation)
    .filter(({ id }) => id);
  S.delById = new Map([...madeUp, ...S.dels].map((delegation) => [delegation.id, delegation]));
  if (S.fixture) {
    replayed.newest = S.dels.reduce((newest, { created }) => Math.max(newest, created), replayed.newest);
  }
}

// Combines the roster and the activity feed into one team. Agents with faulty data are kept, with a warning.
import { agentRoleText } from '../../../../shared/agent-role-text.ts';
import { MAIN_BUSINESS, type BusinessOverview } from '../../../../shared/records/basics.ts';
import {
  agentState,
  eventsOf,
  namesAnother,
  newestFirst,
  workRows,
  workState,
  type NodeState,
  type OverviewEvent,
  type WorkRow,
  type WorkState,
} from './agent-work.ts';
import { count, fields, hasAgents, idOf, list, text, type Fields } from './reading.ts';

export interface OverviewNode {
  id: string;
  name: string;
  role: string;
  /** The id of the agent that this one reports to, from its record. The map uses the checked `parents` of the model. */
  parent: string;
  state: NodeState;
  next: string;
  lastError: string;
  /** Tasks completed today; null if the platform doesn't tell. */
  completed: number | null;
  work: WorkRow[];
  /** True for a temporary delegate, who has received work but isn't an agent of the team. */
  temporary: boolean;
  lastAt: string;
  /** The agent that delegated the work to a temporary delegate. */
  ownerId?: string;
}

interface Handoff {
  id: string;
  from: string;
  to: string;
  state: WorkState;
  title: string;
  at: string;
}

export type OverviewEdge = { kind: 'reports'; from: string; to: string } | ({ kind: 'handoff' } & Handoff);

interface OverviewIssue {
  kind: 'missingParent' | 'cycle';
  agentId: string;
}

export type OverviewModel = ReturnType<typeof buildOverview>;

interface Input extends BusinessOverview {
  /** The business to show; if empty, the agents of all businesses are included. */
  businessId: string;
  now?: number;
}

const isManager = (agent: Fields) => Boolean(fields(agent.metadata).is_agent_manager);

export function buildOverview({ roster, operations, businessId, now = Date.now() }: Input) {
  const isHere = (agent: Fields) =>
    idOf(agent.id) && (!businessId || (idOf(agent.business_unit_id) || MAIN_BUSINESS) === businessId);
  const feed = list(fields(operations).agents);
  const fed = feed.map(({ agent }) => fields(agent));
  const summaries = new Map(
    feed
      .filter(({ agent }) => isHere(fields(agent)))
      .map((summary) => [idOf(fields(summary.agent).id), summary]),
  );
  const source = hasAgents(roster) ? list(fields(roster).agents) : fed;

  const byId = new Map<string, OverviewNode>();
  const events: OverviewEvent[] = [];
  for (const agent of source) {
    const id = idOf(agent.id);
    if (!isHere(agent) || agent.status === 'archived' || isManager(agent) || byId.has(id)) continue;
    const own = eventsOf(id, summaries.get(id) ?? {});
    events.push(...own);
    byId.set(id, teamNode(agent, summaries.get(id), own[0]?.at ?? '', now));
  }
  const team = [...byId.values()];

  const managers = new Set([...source, ...fed].filter(isManager).map(({ id }) => idOf(id)));
  const { parents, issues } = reportingLines(byId, managers);
  const { handoffs, delegates } = handedWork(byId, summaries, now);
  const edges: OverviewEdge[] = [
    ...[...parents].map(([to, from]) => ({ kind: 'reports' as const, from, to })),
    ...handoffs.map((handoff) => ({ kind: 'handoff' as const, ...handoff })),
  ];
  for (const delegate of delegates) {
    byId.set(delegate.id, delegate);
    parents.set(delegate.id, delegate.ownerId);
  }

  const isComplete = hasAgents(roster) && hasAgents(operations) && team.every(({ id }) => summaries.has(id));
  const inState = (wanted: NodeState) => team.filter(({ state }) => state === wanted).length;
  const isSumKnown = hasAgents(operations) && team.every(({ completed }) => completed !== null);
  return {
    nodes: [...byId.values()],
    byId,
    edges,
    parents,
    handoffs,
    work: team.flatMap(({ work }) => work),
    events: newestFirst(events),
    issues,
    coverage: isComplete ? ('complete' as const) : ('partial' as const),
    counts: {
      agents: team.length,
      working: inState('working'),
      waiting: inState('waiting'),
      error: inState('error'),
      unknown: inState('unknown'),
      queued: inState('queued'),
      completed: isSumKnown ? team.reduce((sum, { completed }) => sum + (completed ?? 0), 0) : null,
    },
  };
}

function teamNode(agent: Fields, summary: Fields | undefined, lastAt: string, now: number): OverviewNode {
  const id = idOf(agent.id);
  const work = workRows(id, summary ?? {}, now);
  const done = summary?.completed_today;
  return {
    id,
    name: text(text(agent.name).split('·')[0]) || id,
    role: agentRoleText(text(agent.role)),
    parent: idOf(agent.manager_agent_id),
    state: agentState(agent, summary, work),
    next: text(summary?.next_run_at),
    lastError: text(summary?.last_error, 500),
    completed: idOf(done) && Number.isFinite(Number(done)) ? count(done) : null,
    work,
    temporary: false,
    lastAt,
  };
}

/** Finds who reports to whom. Agents that report to the manager, which has no card, are at the top. */
function reportingLines(team: Map<string, OverviewNode>, managers: Set<string>) {
  const parents = new Map<string, string>();
  const issues: OverviewIssue[] = [];
  for (const { id, parent } of team.values()) {
    if (!parent || managers.has(parent)) continue;
    if (!team.has(parent)) issues.push({ kind: 'missingParent', agentId: id });
    else if (lineUpFrom(parent, parents).includes(id)) issues.push({ kind: 'cycle', agentId: id });
    else parents.set(id, parent);
  }
  return { parents, issues };
}

/** The agent, the one it reports to, and so on up to the top. `parents` never contains loops. */
export function lineUpFrom(id: string, parents: Map<string, string>): string[] {
  const line = [];
  for (let at: string | undefined = id; at; at = parents.get(at)) line.push(at);
  return line;
}

/** The work that agents have delegated. Agents are matched by id only, since two may have the same name. */
function handedWork(team: Map<string, OverviewNode>, summaries: Map<string, Fields>, now: number) {
  const handoffs = new Map<string, Handoff>();
  const delegates: (OverviewNode & { ownerId: string })[] = [];
  for (const from of team.keys()) {
    for (const delegation of list(summaries.get(from)?.delegations)) {
      const id = `delegation:${idOf(delegation.id)}`;
      const agentId = idOf(delegation.delegate_agent_id);
      if (!idOf(delegation.id) || handoffs.has(id) || namesAnother(delegation.parent_agent_id, from))
        continue;
      if (agentId && !team.has(agentId)) continue;
      const state = workState(delegation, 'delegation', now);
      const at = text(delegation.finished_at) || text(delegation.created_at);
      handoffs.set(id, { id, from, to: agentId || id, state, title: text(delegation.goal, 300), at });
      if (agentId) continue;
      delegates.push({
        id,
        name: text(delegation.delegate_name),
        role: '',
        parent: '',
        state,
        next: '',
        lastError: text(delegation.error, 500),
        completed: null,
        work: [],
        temporary: true,
        lastAt: at,
        ownerId: from,
      });
    }
  }
  return { handoffs: [...handoffs.values()], delegates };
}

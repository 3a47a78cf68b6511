// Turns the roster and the owner's arrangement into the groups of the sidebar, with their agents sorted and nested.
import type { Agent, AgentSummary } from '../../../../../shared/records/basics.ts';
import {
  aliasOf,
  listOf,
  moveAgent,
  orderOf,
  putBefore,
  sectionOf,
  setSort,
  SIDE_MAIN,
  SIDE_PINNED,
  sortOf,
  type SidebarLayout,
  type Sort,
} from '../../../../../shared/records/sidebar-layout.ts';
import { daysAgo, serverDate } from '../../../../shared/platform-time.ts';
import { lookupLanguage, t } from '../../../../words/lookup.ts';
import { lastActivity, workingNow } from '../agent-activity.ts';

export interface PlacedAgent {
  row: AgentSummary;
  depth: number;
}

export interface AgentGroup {
  key: string;
  /** A `plain` group has no header. Nothing can be dropped into a `fixed` group. */
  kind: 'pinned' | 'section' | 'main' | 'plain' | 'fixed';
  label: string;
  collapsed: boolean;
  agents: PlacedAgent[];
}

const MAX_DEPTH = 3;
const STATUS_BUCKETS = ['side_st_needs', 'side_st_working', 'side_st_paused', 'side_st_idle'] as const;
const DATE_BUCKETS = ['today', 'yesterday', 'side_dt_week', 'side_dt_older'] as const;

export const displayName = (layout: SidebarLayout, { id, name }: Agent) => aliasOf(layout, id) || name || id;

export function groupAgents(rows: AgentSummary[], layout: SidebarLayout, now = new Date()): AgentGroup[] {
  const pinned = [...new Set(layout.pinned)].flatMap((id) => rows.filter(({ agent }) => agent.id === id));
  const rest = rows.filter((row) => !pinned.includes(row));
  const groups: AgentGroup[] = [];
  const add = (
    kind: AgentGroup['kind'],
    key: string,
    label: string,
    agents: PlacedAgent[],
    collapsed = false,
  ) => groups.push({ kind, key, label, agents, collapsed });
  const placed = (own: AgentSummary[], list = SIDE_MAIN) => {
    const sorted = sortAgents(own, layout, sortOf(layout, list), list);
    return layout.nest ? nestAgents(sorted) : sorted.map(atTop);
  };
  const placedIn = (list: string) =>
    placed(
      rest.filter(({ agent }) => listOf(layout, agent.id) === list),
      list,
    );

  if (pinned.length) add('pinned', SIDE_PINNED, t('nav_pinned'), pinned.map(atTop));
  if (layout.group_by === 'none') {
    add('plain', SIDE_MAIN, '', placed(rest));
  } else if (layout.group_by === 'sections') {
    for (const section of layout.sections) {
      const { id, name, collapsed } = section;
      // if two sections have the same id, only the first is shown
      if (sectionOf(layout, id) === section) add('section', id, name, placedIn(id), collapsed);
    }
    if (groups.length) add('main', SIDE_MAIN, t('agents'), placedIn(SIDE_MAIN), layout.main_collapsed);
    else add('plain', SIDE_MAIN, '', placedIn(SIDE_MAIN));
  } else {
    const byStatus = layout.group_by === 'status';
    const buckets = rest.map((row) => (byStatus ? statusBucket(row) : dateBucket(row, now)));
    for (const key of byStatus ? STATUS_BUCKETS : DATE_BUCKETS) {
      const own = rest.filter((_, index) => buckets[index] === key);
      if (own.length) add('fixed', key, t(key), placed(own));
    }
  }
  return groups;
}

const atTop = (row: AgentSummary) => ({ row, depth: 0 });

/** Sorts the agents of a list. Agents that compare equal keep the roster's order. */
export function sortAgents(rows: AgentSummary[], layout: SidebarLayout, sort: Sort, list = SIDE_MAIN) {
  const byRecent = latestFirst(lastActivity);
  if (sort === 'recent') return rows.toSorted(byRecent);
  if (sort === 'created') return rows.toSorted(latestFirst(({ agent }) => agent.created_at ?? ''));
  if (sort === 'name') {
    const { compare } = new Intl.Collator(lookupLanguage(), { sensitivity: 'base' });
    return rows.toSorted((a, b) => compare(displayName(layout, a.agent), displayName(layout, b.agent)));
  }
  const order = orderOf(layout, list);
  const position = ({ agent }: AgentSummary) =>
    order.includes(agent.id) ? order.indexOf(agent.id) : order.length;
  return rows.toSorted((a, b) => position(a) - position(b) || byRecent(a, b));
}

const latestFirst = (timeOf: (row: AgentSummary) => string) => (a: AgentSummary, b: AgentSummary) =>
  Number(timeOf(a) < timeOf(b)) - Number(timeOf(a) > timeOf(b));

/** Puts the agents that report to an agent right after it. */
function nestAgents(sorted: AgentSummary[]): PlacedAgent[] {
  const reportsTo = ({ agent }: AgentSummary, above: AgentSummary) =>
    agent.manager_agent_id === above.agent.id && agent !== above.agent;
  const roots = sorted.filter((row) => !sorted.some((above) => reportsTo(row, above)));
  const depths = new Map<AgentSummary, number>();
  function walk(row: AgentSummary, level: number) {
    if (depths.has(row)) return;
    depths.set(row, Math.min(level, MAX_DEPTH));
    for (const other of sorted) if (reportsTo(other, row)) walk(other, level + 1);
  }
  // agents that manage each other in a circle have no root; the second pass over `sorted` adds them
  for (const row of [...roots, ...sorted]) walk(row, 0);
  return [...depths].map(([row, depth]) => ({ row, depth }));
}

function statusBucket(row: AgentSummary) {
  if (Number(row.pending_approvals) > 0) return 'side_st_needs';
  if (workingNow(row) > 0) return 'side_st_working';
  return row.agent.status === 'paused' || row.agent.status === 'draft' ? 'side_st_paused' : 'side_st_idle';
}

function dateBucket(row: AgentSummary, now: Date) {
  const days = daysAgo(serverDate(lastActivity(row)), now);
  if (days <= 0) return 'today';
  if (days === 1) return 'yesterday';
  return days < 7 ? 'side_dt_week' : 'side_dt_older';
}

/**
 * Moves the agent right before the target agent in `list`: a section, the pinned agents, or those without a section.
 * From then on the list is sorted manually.
 */
export function dropBefore(
  layout: SidebarLayout,
  roster: AgentSummary[],
  { agentId, targetId, list }: { agentId: string; targetId: string; list: string },
) {
  if (list === SIDE_PINNED) {
    layout.pinned = putBefore(layout.pinned, agentId, targetId);
    return;
  }
  const members = roster.filter(
    ({ agent: { id } }) => !layout.pinned.includes(id) && listOf(layout, id) === list,
  );
  const shown = sortAgents(members, layout, sortOf(layout, list), list).map(({ agent }) => agent.id);
  // keep agents that the roster doesn't list: for a large business the platform sends only some agents
  const unlisted = orderOf(layout, list).filter((id) => !roster.some(({ agent }) => agent.id === id));
  moveAgent(layout, agentId, list);
  layout.order[list] = [...putBefore(shown, agentId, targetId), ...unlisted];
  setSort(layout, list, 'manual');
}

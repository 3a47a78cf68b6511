// Which agents are drawn on the map, below whom, and in which order.
import type { MissionDelegation, PassiveDelegation } from '../live-model/mission-records.ts';
import { involvedSet, isFiltering, matcher, withManagers } from '../live-model/matching.ts';
import type { Agent } from '../live-model/records.ts';
import { bucketOf } from '../live-model/status-names.ts';
import { opsStatus } from '../live-model/statuses.ts';
import { S, agentKey, type NodeKey } from '../live-model/store.ts';
import { collator } from '../words/language.ts';
import type { MapNode } from './map-state.ts';

export interface TreeNode {
  key: NodeKey;
  kind: MapNode['kind'];
  id: string;
  depth: number;
  ctx: boolean;
  compact: boolean;
  kids: TreeNode[];
  ids: string[];
  count: number;
  x: number;
  y: number;
  w: number;
  h: number;
}

const FOLD_MIN = 6;
const MOST_SUBS = 6;
const STILL_WARM = 45_000;

const node = (
  kind: TreeNode['kind'],
  key: NodeKey,
  depth: number,
  more: Partial<TreeNode> = {},
): TreeNode => ({
  kind,
  key,
  depth,
  id: '',
  ctx: false,
  compact: false,
  kids: [],
  ids: [],
  count: 0,
  x: 0,
  y: 0,
  w: 0,
  h: 0,
  ...more,
});

type SubAgent = MissionDelegation | PassiveDelegation;

/** The sub-agents that work for an agent or have just finished; at most `MOST_SUBS`. */
function ephList(parentId: string): SubAgent[] {
  const own = [...S.missions.values()].flatMap(({ dels }) =>
    [...dels.values()].filter(({ eph, materialized, gone }) => eph && materialized && !gone),
  );
  const { eph, fading } = S.passive;
  const all: SubAgent[] = [...own, ...eph, ...fading.filter((one) => one.eph)];
  const byKey = new Map<string, SubAgent>();
  for (const one of all) if (one.parentId === parentId && !byKey.has(one.key)) byKey.set(one.key, one);
  return [...byKey.values()].slice(0, MOST_SUBS);
}

/** An agent's rank: agents at work come first. While a command involves an agent, the agent's rank doesn't change. */
function rankOf(id: string, involved: ReadonlySet<string>): number {
  const frozen = S.frozen.get(id);
  if (frozen && involved.has(id)) return frozen;
  const bucket = bucketOf(opsStatus(S.byId.get(id)));
  const isWarm = Date.now() - (S.recent.get(id) ?? 0) < STILL_WARM;
  const ranks = { working: 1, attention: 2, error: 2, ongoing: 3, idle: 4 };
  const rank = isWarm ? 1 : ranks[bucket];
  if (involved.has(id)) S.frozen.set(id, rank);
  return rank;
}

function inOrder(ids: readonly string[], involved: ReadonlySet<string>): string[] {
  const rows = ids.map((id) => ({
    id,
    name: S.byId.get(id)?.name ?? '',
    reports: S.kids.get(id)?.length ?? 0,
    rank: rankOf(id, involved),
  }));
  return rows
    .sort(
      (one, other) =>
        Number(other.reports > 0) - Number(one.reports > 0) ||
        one.rank - other.rank ||
        other.reports - one.reports ||
        collator.compare(one.name, other.name),
    )
    .map(({ id }) => id);
}

export function buildTree(mode: 'canvas' | 'scroll'): TreeNode {
  const involved = involvedSet();
  for (const id of S.frozen.keys()) if (!involved.has(id)) S.frozen.delete(id);
  S.ephByKey = new Map();
  const filtering = isFiltering();
  const matches = matcher({ departments: false });
  const matching = new Set(S.vis.filter(matches).map(({ id }) => id));
  const shown = withManagers(
    new Set(S.vis.map(({ id }) => id).filter((id) => matching.has(id) || involved.has(id))),
  );

  function agentNode(id: string, depth: number): TreeNode {
    const reports = (S.kids.get(id) ?? []).filter((kid) => shown.has(kid));
    const kids = inOrder(reports, involved).map((kid) => agentNode(kid, depth + 1));
    for (const record of ephList(id)) {
      S.ephByKey.set(record.key, record);
      kids.push(node('eph', record.key, depth + 1));
    }
    const isQuiet = !kids.length && !involved.has(id) && rankOf(id, involved) === 4;
    const compact = mode === 'scroll' && depth > 1 && isQuiet;
    return node('agent', agentKey(id), depth, { id, kids, compact, ctx: filtering && !matching.has(id) });
  }

  const isRoot = ({ id }: Agent) => shown.has(id) && !S.parentOf.has(id);
  const roots = inOrder(
    S.vis.filter(isRoot).map(({ id }) => id),
    involved,
  ).map((id) => agentNode(id, 1));
  const isIdle = ({ id, kids }: TreeNode) => !kids.length && !involved.has(id) && rankOf(id, involved) === 4;
  const idle = roots.filter(isIdle);
  const busy = roots.filter((root) => !isIdle(root));
  const isMany = idle.length > FOLD_MIN;
  if (isMany) for (const one of idle) one.compact = true;
  const folded = isMany && !filtering && !S.foldOpen;
  const ids = idle.map(({ id }) => id);
  const rest = folded
    ? [node('fold', 'fold', 1, { ids })]
    : [...(isMany && !filtering ? [node('foldx', 'foldx', 1, { count: idle.length })] : []), ...idle];
  return node('owner', 'owner', 0, { kids: [...busy, ...rest] });
}

/** Calls `visit` for each node of the tree, parents before their children. */
export function walkTree(
  root: TreeNode,
  visit: (node: TreeNode, parent?: TreeNode) => void,
  parent?: TreeNode,
) {
  visit(root, parent);
  for (const kid of root.kids) walkTree(kid, visit, root);
}

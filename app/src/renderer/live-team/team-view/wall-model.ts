// Who stands where in the team view: teams below their leads, departments within them, and agents without a team.
import type { Agent } from '../live-model/records.ts';
import { involvedSet, isFiltering, matcher, withManagers } from '../live-model/matching.ts';
import { bucketOf, isWorkingSt } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { collator } from '../words/language.ts';

export interface Department {
  head: string;
  members: string[];
}

export interface Team {
  id: string;
  depts: Department[];
  /** Agents that report directly to the lead and lead nobody themselves. */
  direct: string[];
  size: number;
}

export interface WallModel {
  teams: Team[];
  looseShown: string[];
  looseFolded: string[];
  /** Agents that are shown although they don't match the search or the filter, such as managers of those that do. */
  ctx: Set<string>;
  canClose: boolean;
}

function teamOrder({ meta }: Agent): number {
  const { team_order: order } = meta;
  const number = order === null || order === undefined || order === '' ? NaN : Number(order);
  return Number.isFinite(number) ? number : Infinity;
}

function wallCmp(one: Agent, other: Agent): number {
  const [a, b] = [teamOrder(one), teamOrder(other)];
  return a === b ? collator.compare(one.name, other.name) : a - b;
}

export function wallModel(foldIsOpen: boolean): WallModel {
  const involved = involvedSet();
  const matches = matcher({ departments: true });
  const matching = new Set(S.vis.filter(matches).map(({ id }) => id));
  const known = new Set(S.vis.map(({ id }) => id));
  const shown = withManagers(new Set([...matching, ...[...involved].filter((id) => known.has(id))]));

  const inOrder = (ids: readonly string[]) =>
    ids
      .filter((id) => shown.has(id))
      .map((id) => S.byId.get(id)!)
      .sort(wallCmp)
      .map(({ id }) => id);
  const kidsOf = (id: string) => inOrder(S.kids.get(id) ?? []);
  const below = (id: string): string[] => kidsOf(id).flatMap((kid) => [kid, ...below(kid)]);

  const roots = inOrder(S.vis.filter(({ id }) => !S.parentOf.has(id)).map(({ id }) => id));
  const leads = roots.filter((id) => kidsOf(id).length);
  const loose = roots.filter((id) => !kidsOf(id).length);
  const teams = leads
    .map((id): Team => {
      const kids = kidsOf(id);
      return {
        id,
        depts: kids.filter((kid) => kidsOf(kid).length).map((head) => ({ head, members: below(head) })),
        direct: kids.filter((kid) => !kidsOf(kid).length),
        size: below(id).length,
      };
    })
    .sort((one, other) => other.size - one.size);

  function isLive(id: string) {
    const status = statusOf(agentKey(id));
    return involved.has(id) || isWorkingSt(status) || bucketOf(status) === 'attention';
  }
  const mayFold = teams.length > 0 && !isFiltering();
  const folded = mayFold && !foldIsOpen ? loose.filter((id) => !isLive(id)) : [];
  return {
    teams,
    looseShown: loose.filter((id) => !folded.includes(id)),
    looseFolded: folded,
    ctx: new Set([...shown].filter((id) => !matching.has(id))),
    canClose: mayFold && foldIsOpen && loose.length > 0,
  };
}

export interface Placed {
  id: string;
  kind: 'top' | 'head' | 'member' | 'loose';
}

/** All agents in reading order. */
export const wallOrder = ({ teams, looseShown }: WallModel): Placed[] => [
  ...teams.flatMap(({ id, depts, direct }) => [
    { id, kind: 'top' as const },
    ...depts.flatMap(({ head, members }) => [
      { id: head, kind: 'head' as const },
      ...members.map((member) => ({ id: member, kind: 'member' as const })),
    ]),
    ...direct.map((member) => ({ id: member, kind: 'member' as const })),
  ]),
  ...looseShown.map((id) => ({ id, kind: 'loose' as const })),
];

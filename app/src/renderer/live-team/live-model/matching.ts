// Which agents match the search and the filter, and which are involved in work that is shown.
import { normName } from '../page/text.ts';
import { deptLabel } from './agent-words.ts';
import type { Agent } from './records.ts';
import { bucketOf } from './status-names.ts';
import { statusOf } from './statuses.ts';
import { agentKey, S } from './store.ts';

/** Brings a search text into the form in which names are compared. */
export const normQ = normName;

export const isFiltering = () => normQ(S.query) !== '' || S.filter !== 'all';

/**
 * Returns a function that tests whether an agent matches the search and the filter. Only the team view also searches
 * departments.
 */
export function matcher({ departments }: { departments: boolean }) {
  const query = normQ(S.query);
  return (agent: Agent): boolean => {
    if (S.filter !== 'all' && bucketOf(statusOf(agentKey(agent.id))) !== S.filter) return false;
    if (!query) return true;
    const { name, role, description } = agent;
    const texts = [name, role, description, departments ? deptLabel(agent) : ''];
    return normQ(texts.join(' ')).includes(query);
  };
}

/** Agents involved in work that is shown. These agents keep their places, and are visible whatever the filter. */
export function involvedSet(): Set<string> {
  const involved = new Set<string>();
  for (const { agentId, finished, dels } of S.missions.values()) {
    const until = S.live.get(agentKey(agentId))?.until ?? 0;
    if (!finished || until > Date.now()) involved.add(agentId);
    for (const { targetId, gone } of dels.values()) if (targetId && !gone) involved.add(targetId);
  }
  const { mates, eph, fading } = S.passive;
  for (const { parentId, targetId } of [...mates, ...eph, ...fading]) {
    involved.add(parentId);
    if (targetId) involved.add(targetId);
  }
  return involved;
}

/** The agents in `shown`, with all agents above them. */
export function withManagers(shown: Set<string>): Set<string> {
  const all = new Set(shown);
  for (const id of shown)
    for (let above = S.parentOf.get(id); above && !all.has(above); above = S.parentOf.get(above))
      all.add(above);
  return all;
}

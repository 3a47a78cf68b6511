import { S } from '../live-model/store.ts';

/** All agents that report to this agent, directly or through others; none of them can become its parent. */
export function agentsBelow(agentId: string): Set<string> {
  const below = new Set<string>();
  const open = [...(S.kids.get(agentId) ?? [])];
  for (let id; (id = open.pop());) {
    if (id === agentId || below.has(id)) continue;
    below.add(id);
    open.push(...(S.kids.get(id) ?? []));
  }
  return below;
}

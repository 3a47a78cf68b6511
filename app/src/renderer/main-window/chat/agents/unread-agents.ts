// Agents that have completed a run while the owner had another agent open. Opening the agent clears its mark.
import { qv2 } from '../../../shared/qv2.ts';
import { onPlace, place } from '../../ground/place/index.ts';

const unread = new Set<string>();

export const hasAnswered = (agentId: string) => unread.has(agentId);

export function startUnreadAgents(changed: () => void) {
  qv2.onRunSettled(({ agentId, kind, terminal_type }) => {
    const isNews = kind === 'terminal' && terminal_type === 'run_completed' && agentId !== place.agentId;
    if (!isNews || unread.has(agentId)) return;
    unread.add(agentId);
    changed();
  });
  onPlace('entered', () => unread.delete(place.agentId));
  onPlace('business', () => unread.clear());
}

/** Channels about agents that do more than forward one request. The others are in `pass-through-rows/agents.ts`. */
import { api } from '../platform/client.ts';
import { isMarketingAgent } from '../shared/marketing-agent.ts';
import type { Agent } from '../shared/records/basics.ts';
import { answer } from './registry.ts';

export function registerAgentChannels() {
  answer('agents:archived', async () => {
    const agents = await listAgents('include_archived=true');
    return {
      agents: agents.filter(
        ({ status, metadata }) => status === 'archived' && metadata?.is_agent_manager !== true,
      ),
    };
  });
  answer('agents:marketing', async () => {
    const agents = await listAgents('ensure_marketing=true');
    const found = agents.find((agent) => agent.status !== 'archived' && isMarketingAgent(agent));
    return found ? { id: found.id, name: found.name ?? '' } : null;
  });
}

async function listAgents(query: string) {
  const { agents } = await api<{ agents?: Agent[] }>('GET', `/api/agents?${query}`);
  return agents ?? [];
}

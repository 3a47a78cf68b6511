// Opens the agent that belongs beside a screen.
import type { ScreenRow } from '../../../screens/registry.ts';
import { $ } from '../../../shared/element.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { firstAgentId, loadSidebar } from '../../chat/agents/index.ts';
import { loadIntoChat } from '../../chat/conversations/index.ts';
import { place, stillHere } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { agentFor } from './agent-for-screen.ts';

const listedAgents = () => state.roster.agents.map(({ agent }) => agent);

/**
 * Opens the agent that belongs to the screen. If the owner meanwhile opens another agent, or writes to the agent that
 * is open now, that agent stays open.
 */
export async function openAgentBeside(screen: ScreenRow, isStillOpen: () => boolean) {
  if (!state.roster.read) await loadSidebar({ quiet: true });
  if (!isStillOpen()) return;
  const hasWaited = ownerWaits({ within: $('composer') });
  const sameAgent = stillHere('agent');
  const agentId = await screenAgent(screen);
  if (!hasWaited() || !isStillOpen() || !sameAgent()) return;
  if (agentId && agentId !== place.agentId) await loadIntoChat(agentId);
  else await ensureChatAgent();
}

/**
 * If no agent is open, opens the agent that manages all others, or else the first one. Returns the open agent's id;
 * empty if there are no agents.
 */
export async function ensureChatAgent(): Promise<string> {
  const first = firstAgentId();
  if (!place.agentId && first) await loadIntoChat(first);
  return place.agentId;
}

async function screenAgent({ chatWith = [], makesMarketing }: ScreenRow) {
  const agent = agentFor(chatWith, listedAgents()) ?? (makesMarketing && (await makeMarketingAgent()));
  return agent?.id ?? state.roster.manager?.agent_id;
}

async function makeMarketingAgent() {
  const made = await qv2OfOpenBusiness()
    .marketingAgent()
    .catch(() => null);
  if (made && !listedAgents().some(({ id }) => id === made.id)) await loadSidebar({ quiet: true });
  return made;
}

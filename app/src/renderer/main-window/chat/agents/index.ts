// The agents of the open business: the sidebar's list of them, and who is open in the chat.
import './agents.css';
import { nameAgentsBy } from '../../ground/place/index.ts';
import { agentById } from './agent-names.ts';
import { startAgentArchive } from './archived-agents.ts';
import { startAgentCard } from './card/agent-card.ts';
import { startChatHead } from './chat-head.ts';
import { startCreateAgent } from './create-agent.ts';
import { readWithRoster, startRoster } from './roster.ts';
import { startSidebar } from './sidebar.ts';
import { refreshWaMap, startWhatsapp } from './whatsapp.ts';

export { agentById, currentAgent, managerDisplayName, roleLabel } from './agent-names.ts';
export { openCreateAgent } from './create-agent.ts';
export { openVerifyModal } from './phone-check.ts';
export { firstAgentId, loadSidebar, readWithRoster } from './roster.ts';
export { renderSidebar } from './sidebar.ts';

export function startAgents() {
  nameAgentsBy((agentId) => agentById(agentId)?.name ?? '');
  startSidebar();
  startChatHead();
  startRoster();
  startAgentCard();
  startCreateAgent();
  startAgentArchive();
  startWhatsapp();
  readWithRoster(refreshWaMap);
}

// The agents of the open business: their list in the sidebar, and the agent that is open in the chat.
import './agents.css';
import { late } from '../../../shared/late.ts';
import { lateWithWords } from '../../../words/late-words.ts';
import { destinations } from '../../ground/layout/index.ts';
import { nameAgentsBy } from '../../ground/place/index.ts';
import { agentById } from './agent-names.ts';
import { startAgentArchive } from './archived-agents.ts';
import { startChatHead } from './chat-head.ts';
import { readWithRoster, startRoster } from './roster.ts';
import { startSidebar } from './sidebar.ts';
import { refreshWaMap, startWhatsapp } from './whatsapp.ts';

export { agentFace } from './agent-face.ts';
export { agentById, managerDisplayName } from './agent-names.ts';
export { dropAgent } from './archived-agents.ts';
export { openVerifyModal } from './phone-check.ts';
export { firstAgentId, listAgent, loadSidebar, readTeam } from './roster.ts';
export { renderSidebar } from './sidebar.ts';

const card = late(
  () => import('./card/agent-card.ts'),
  (it) => it.startAgentCard(),
);
const newAgent = lateWithWords(() => import('./create-agent.ts'));

export const openCreateAgent = (options?: { managerId?: string }) =>
  newAgent.open((it) => it.openCreateAgent(options));

export function startAgents() {
  nameAgentsBy((agentId) => agentById(agentId)?.name ?? '');
  startSidebar();
  startChatHead();
  startRoster();
  destinations.offer('btn-agent-card', () => card.open((it) => it.toggleAgentDrawer()));
  destinations.offer('btn-new-agent', () => openCreateAgent());
  startAgentArchive();
  startWhatsapp();
  readWithRoster(refreshWaMap);
}

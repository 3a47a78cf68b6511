/** Everything about AI programs and MCP servers. Import it only through `import()`, to keep the app's start fast. */
import type { LocalAiOverview } from '../../shared/records/local-ai.ts';
import { publicServers } from '../mcp/servers.ts';
import { listJobs } from './jobs.ts';
import { enabled, listAgents } from './programs.ts';

export { mcpCallRow } from '../mcp/mcp-call.ts';
export { agentOutput, agentRun, agentsList, agentStop } from './job-kinds.ts';
export { ownerStop } from './jobs.ts';
export { addCustom, removeCustom, setEnabled } from './programs.ts';
export { agentSignIn, openSignIn } from './sign-in.ts';

export async function overview(): Promise<LocalAiOverview> {
  const [agents, servers] = await Promise.all([listAgents(), publicServers()]);
  return { enabled: enabled(), agents, servers, jobs: listJobs() };
}

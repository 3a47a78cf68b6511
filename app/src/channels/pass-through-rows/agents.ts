// The agents of the open business.
import { route } from '../../shared/platform-path.ts';
import { GET, POST, type Rows } from '../pass-through.ts';

export const agentRows: Rows = {
  'agents:operations': () => GET(route`/api/agents/operations`),
  'agents:manager': () => POST(route`/api/agents/manager`),
};

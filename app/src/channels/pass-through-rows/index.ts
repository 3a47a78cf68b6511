import { passThrough } from '../pass-through.ts';
import { accessRequestRows } from './access-requests.ts';
import { agentRows } from './agents.ts';
import { connectionRows } from './connections.ts';
import { conversationRows } from './conversations.ts';
import { panelRows } from './panels.ts';

export function registerPassThroughChannels() {
  for (const rows of [agentRows, conversationRows, panelRows, connectionRows, accessRequestRows])
    passThrough(rows);
}

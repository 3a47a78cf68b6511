import { passThrough } from '../pass-through.ts';
import { accessRequestRows } from './access-requests.ts';
import { agentRows } from './agents.ts';
import { conversationRows } from './conversations.ts';

export function registerPassThroughChannels() {
  passThrough(accessRequestRows);
  passThrough(agentRows);
  passThrough(conversationRows);
}

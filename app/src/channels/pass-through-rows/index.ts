import { passThrough } from '../pass-through.ts';
import { agentRows } from './agents.ts';
import { conversationRows } from './conversations.ts';

export function registerPassThroughChannels() {
  passThrough(agentRows);
  passThrough(conversationRows);
}

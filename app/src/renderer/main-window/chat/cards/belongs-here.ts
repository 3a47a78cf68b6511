import { place } from '../../ground/place/index.ts';

/** The agent and conversation that asked for something on this computer. */
export interface Asker {
  agent_id: string;
  conversation_id: string;
}

/** Whether the open conversation shows a request. Without a `conversation_id`, all the agent's conversations do. */
export function belongsHere({ agent_id, conversation_id }: Asker): boolean {
  if (conversation_id) return conversation_id === place.conversationId;
  return agent_id !== '' && agent_id === place.agentId;
}

import { S } from '../live-model/store.ts';
import { desktop } from '../page/environment.ts';
import { convOpen } from './conversation.ts';

export interface OpenAgentOptions {
  keyboard?: boolean;
}

/** What a click on an agent does: in the app its chat opens. */
export function openAgent(agentId: string, _options: OpenAgentOptions = {}) {
  if (!S.byId.has(agentId)) return;
  if (desktop) convOpen(agentId);
}

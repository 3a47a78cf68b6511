// What was written to an agent and not sent: the words, and the ready action chosen with them.
import { listeners } from '../../shared/listeners.ts';
import { S } from '../live-model/store.ts';
import type { ReadyAction } from './outgoing.ts';

export const draftActs = new Map<string, ReadyAction>();

/** A refused message is there again. */
export const draftBack = listeners<string>();

export function saveDraft(agentId: string, text: string, act?: ReadyAction) {
  if (text.trim()) S.drafts.set(agentId, text);
  else S.drafts.delete(agentId);
  if (act) draftActs.set(agentId, act);
  else draftActs.delete(agentId);
}

/** What couldn't be sent is there when the agent is chosen again, unless something newer is. */
export function keepDraft(agentId: string, text: string, act?: ReadyAction) {
  if (S.drafts.has(agentId) || draftActs.has(agentId)) return;
  saveDraft(agentId, text, act);
  draftBack.tell(agentId);
}

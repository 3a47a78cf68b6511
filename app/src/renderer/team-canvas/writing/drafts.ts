// What was written to an agent and not sent: the words, and the ready action chosen with them.
import { listeners } from '../../shared/listeners.ts';
import { S } from '../live-model/store.ts';
import type { ReadyAction } from './outgoing.ts';

export const draftActs = new Map<string, ReadyAction>();

/** A refused message is there again: whoever shows the agent's draft puts it before what is written there by now. */
export const draftBack = listeners<{ agentId: string; text: string; act?: ReadyAction }>();

export function saveDraft(agentId: string, text: string, act?: ReadyAction) {
  if (text.trim()) S.drafts.set(agentId, text);
  else S.drafts.delete(agentId);
  if (act) draftActs.set(agentId, act);
  else draftActs.delete(agentId);
}

/** What couldn't be sent is there when the agent is chosen again, before anything newer. */
export function keepDraft(agentId: string, text: string, act?: ReadyAction) {
  saveDraft(agentId, before(text, S.drafts.get(agentId)), draftActs.get(agentId) ?? act);
  draftBack.tell({ agentId, text, act });
}

const before = (text: string, newer = '') => [text, newer].filter((one) => one.trim()).join('\n\n');

/** The caret stays at the words that it was at. */
export function putBefore(ta: HTMLTextAreaElement, text: string) {
  const fromEnd = [ta.selectionStart, ta.selectionEnd].map((at) => ta.value.length - at) as [number, number];
  ta.value = before(text, ta.value);
  ta.setSelectionRange(ta.value.length - fromEnd[0], ta.value.length - fromEnd[1]);
}

// The owner's unsent message to each agent: the text, and the ready action chosen with it.
import { listeners } from '../../shared/listeners.ts';
import { S } from '../live-model/store.ts';
import { noteReturned, forgetReturned } from '../missions/returned-messages.ts';
import { paragraphs } from '../page/text.ts';
import { attWaiting } from './message-files.ts';
import type { ReadyAction } from './outgoing.ts';

export const draftActs = new Map<string, ReadyAction>();

interface CameBack {
  agentId: string;
  text: string;
  act?: ReadyAction;
  /** The text of messages that were refused earlier. It stays before `text`. */
  earlier: string;
}

/** Tells that a refused message is in the draft to its agent again. Text boxes show it before any newer text. */
export const draftBack = listeners<CameBack>();

/** Maps each agent's id to the text of refused messages with which the owner's draft to this agent begins. */
const cameBack = new Map<string, string>();

export function saveDraft(agentId: string, text: string, act?: ReadyAction) {
  if (text.trim()) S.drafts.set(agentId, text);
  else S.drafts.delete(agentId);
  if (act) draftActs.set(agentId, act);
  else draftActs.delete(agentId);
  if (!text.trim() && !act && !attWaiting(agentId).length) forgetReturned(agentId);
}

/** Puts the refused message `id` back into the owner's draft to the agent, before anything newer. */
export function keepDraft(agentId: string, id: string, text: string, act?: ReadyAction) {
  const newer = S.drafts.get(agentId) ?? '';
  const earlier = newer.slice(0, endIn(newer, cameBack.get(agentId)));
  cameBack.set(agentId, paragraphs(earlier, text));
  saveDraft(agentId, withBack(newer, text, earlier), draftActs.get(agentId) ?? act);
  noteReturned(agentId, id);
  draftBack.tell({ agentId, text, act, earlier });
}

/** The length of `earlier` if the text in the box still begins with it; 0 if the owner has changed this beginning. */
const endIn = (written: string, earlier = '') =>
  written === earlier || written.startsWith(`${earlier}\n\n`) ? earlier.length : 0;

function withBack(written: string, text: string, earlier: string) {
  const end = endIn(written, earlier);
  return paragraphs(written.slice(0, end), text, written.slice(end && end + 2));
}

/** Puts a refused message back into its text box. The caret stays at its place in the text. */
export function putBack(ta: HTMLTextAreaElement, { text, earlier }: CameBack) {
  const { value, selectionStart, selectionEnd } = ta;
  const end = endIn(value, earlier);
  ta.value = withBack(value, text, earlier);
  const grown = ta.value.length - value.length;
  const moved = (caret: number) => (caret < end ? caret : caret + grown);
  ta.setSelectionRange(moved(selectionStart), moved(selectionEnd));
}

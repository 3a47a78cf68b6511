// Where the owner is: the open business, agent and conversation. Every move is a new visit, also one back to the same
// conversation, and whatever was started in an earlier visit can tell that it came too late.
import { listeners } from '../../../shared/listeners.ts';

export type Scope = 'business' | 'agent' | 'conversation';

const visits = { business: 0, agent: 0, conversation: 0 };
const open = { agentId: '', conversationId: '' };
const events = {
  /** Before a move: the place that is being left is still the open one. */
  left: listeners(),
  /** After a move. */
  entered: listeners(),
  /** A new conversation has received its id; the visit goes on. */
  named: listeners(),
  business: listeners(),
};

/** The open agent and conversation. Empty: none is open, or the conversation is new. */
export const place: Readonly<typeof open> = open;

export function onPlace(event: keyof typeof events, listener: () => void) {
  events[event].add(listener);
}

/** Call it before a wait; afterwards it answers whether the owner is still in the same visit. */
export function stillHere(scope: Scope): () => boolean {
  const visit = visitOf(scope);
  return () => visit === visitOf(scope);
}

/** Whether these ids are the open ones, whichever visit it is. */
export function isOpen(agentId: string, conversationId: string): boolean {
  return open.agentId === agentId && open.conversationId === conversationId;
}

export function moveTo(agentId: string, conversationId = '') {
  events.left.tell();
  if (agentId !== open.agentId) visits.agent++;
  visits.conversation++;
  Object.assign(open, { agentId, conversationId });
  events.entered.tell();
}

export function nameConversation(conversationId: string) {
  if (open.conversationId === conversationId) return;
  open.conversationId = conversationId;
  events.named.tell();
}

/** `change` makes another business the open one. No agent of it is open yet. */
export function moveToBusiness(change: () => void) {
  events.left.tell();
  change();
  visits.business++;
  visits.agent++;
  visits.conversation++;
  Object.assign(open, { agentId: '', conversationId: '' });
  events.business.tell();
  events.entered.tell();
}

/** Grows with every move that ends the scope. */
export function visitOf(scope: Scope): number {
  return visits[scope];
}

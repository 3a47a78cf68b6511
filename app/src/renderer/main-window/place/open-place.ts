// Where the owner is: the open business, agent and conversation. Every move is a new visit, also one back to the same
// conversation, and whatever was started in an earlier visit can tell that it came too late.

export type Scope = 'business' | 'agent' | 'conversation';

interface PlaceEvents {
  /** Before a move: the place that is being left is still the open one. */
  left: void;
  /** After a move. */
  entered: void;
  /** A new conversation has received its id; the visit goes on. */
  named: void;
  business: void;
}

const visits = { business: 0, agent: 0, conversation: 0 };
const open = { agentId: '', conversationId: '' };
const listeners: { [Name in keyof PlaceEvents]: Set<() => void> } = {
  left: new Set(),
  entered: new Set(),
  named: new Set(),
  business: new Set(),
};

/** The open agent and conversation. Empty: none is open, or the conversation is new. */
export const place: Readonly<typeof open> = open;

export function onPlace(event: keyof PlaceEvents, listener: () => void) {
  listeners[event].add(listener);
}

function tell(event: keyof PlaceEvents) {
  for (const listener of listeners[event]) {
    try {
      listener();
    } catch (failure) {
      reportError(failure); // the others still hear it
    }
  }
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
  tell('left');
  if (agentId !== open.agentId) visits.agent++;
  visits.conversation++;
  Object.assign(open, { agentId, conversationId });
  tell('entered');
}

export function nameConversation(conversationId: string) {
  if (open.conversationId === conversationId) return;
  open.conversationId = conversationId;
  tell('named');
}

/** Another business opens: no agent of it is open yet. */
export function moveToBusiness() {
  tell('left');
  visits.business++;
  visits.agent++;
  visits.conversation++;
  Object.assign(open, { agentId: '', conversationId: '' });
  tell('business');
  tell('entered');
}

/** Grows with every move that ends the scope. */
export function visitOf(scope: Scope): number {
  return visits[scope];
}

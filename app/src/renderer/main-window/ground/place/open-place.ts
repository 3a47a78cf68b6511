// Where the owner is: the open business, agent and conversation. Every move is a new visit, also one back to the same
// conversation, and whatever was started in an earlier visit can tell that it came too late.
//
// A conversation is one from its first message on. Until the platform has given it an id, the window calls it
// `begun:…`; `conversationKey()` answers either, and its draft, queue, folder, plan mode and messages on their way go
// by it. `rename` tells all of them when the id comes. Ask `isOpen` whether something still belongs here; `stillHere`
// is only for what would be painted late. What takes a while, such as choosing a file or speaking, goes to the draft in
// which it was begun (`editLater`).
import { BEGUN } from '../../../../shared/records/chat.ts';
import { listeners } from '../../../shared/listeners.ts';

export type Scope = 'business' | 'agent' | 'conversation';

/** A conversation is called otherwise from now on, open or not. */
export interface Renamed {
  agentId: string;
  from: string;
  to: string;
  /** It was never one of its own: only words had been written, for the one that it is called by now. */
  isJoined?: boolean;
}

const visits = { business: 0, agent: 0, conversation: 0 };
const open = { agentId: '', conversationId: '', begun: '' };
const events = {
  /** Before a move: the place that is being left is still the open one. */
  left: listeners(),
  /** After a move. */
  entered: listeners(),
  /** The open conversation is called otherwise; the visit goes on. */
  named: listeners(),
  business: listeners(),
};
const renamed = listeners<Renamed>();

/** The open agent and conversation. Empty: none is open, or the platform doesn't know the conversation yet. */
export const place: Readonly<Pick<typeof open, 'agentId' | 'conversationId'>> = open;

/**
 * What the window calls the open conversation, and by which all goes that belongs to it: its id, or a name of our own from
 * its first message until the platform has given it one. Empty while nothing of it was sent.
 */
export const conversationKey = () => open.conversationId || open.begun;
export const isBegun = (conversation: string) => conversation.startsWith(BEGUN);
/** The open agent, with the conversation by its key. */
export const openKeys = () => ({ agentId: open.agentId, conversationId: conversationKey() });

/** What belongs to a conversation moves along. */
export const onRenamed = renamed.add;

export function onPlace(event: keyof typeof events, listener: () => void) {
  events[event].add(listener);
}

/** Call it before a wait; afterwards it answers whether the owner is still in the same visit. */
export function stillHere(scope: Scope): () => boolean {
  const visit = visitOf(scope);
  return () => visit === visitOf(scope);
}

/** Whether these are the open ones, whichever visit it is. */
export function isOpen(agentId: string, conversation: string): boolean {
  return open.agentId === agentId && conversationKey() === conversation;
}

export function moveTo(agentId: string, conversation = '') {
  events.left.tell();
  if (agentId !== open.agentId) visits.agent++;
  visits.conversation++;
  Object.assign(open, { agentId }, called(conversation));
  events.entered.tell();
}

/** Its first message leaves: the next new one of the same agent is another conversation. */
export function beginConversation() {
  if (!conversationKey()) rename({ agentId: open.agentId, from: '', to: BEGUN + crypto.randomUUID() });
}

/** The platform has given it an id, or it turned out to be one that is there already. */
export function rename({ agentId, from, to, isJoined }: Renamed) {
  if (from === to) return;
  const isOpenNow = isOpen(agentId, from);
  if (isOpenNow) Object.assign(open, called(to));
  renamed.tell({ agentId, from, to, isJoined });
  if (isOpenNow) events.named.tell();
}

const called = (conversation: string) =>
  isBegun(conversation)
    ? { conversationId: '', begun: conversation }
    : { conversationId: conversation, begun: '' };

/** `change` makes another business the open one. No agent of it is open yet. */
export function moveToBusiness(change: () => void) {
  events.left.tell();
  change();
  visits.business++;
  visits.agent++;
  visits.conversation++;
  Object.assign(open, { agentId: '' }, called(''));
  events.business.tell();
  events.entered.tell();
}

/** Grows with every move that ends the scope. */
export function visitOf(scope: Scope): number {
  return visits[scope];
}

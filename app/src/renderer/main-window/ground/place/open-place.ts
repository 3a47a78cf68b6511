// Where the owner is: the open business, agent and conversation. Every move begins a new visit, even one back to the
// same conversation, so that earlier work can tell that it came too late.
//
// A conversation begins with its first message. Until the platform has given it an id, the window calls it `begun:…`.
// `conversationKey()` returns the id or this name, under which draft, queue, folder, plan mode and unsent messages are
// kept; when the id comes, `rename` tells the features that keep these. `isOpen` says whether something belongs to the
// open conversation; `stillHere` is only for painting something late. What takes a while, such as choosing a file, goes
// to the draft in which it was begun (`editLater`).
import { BEGUN } from '../../../../shared/records/chat.ts';
import { listeners } from '../../../shared/listeners.ts';

export type Scope = 'business' | 'agent' | 'conversation';

/** The key of a conversation has changed, whether it is open or not. */
export interface Renamed {
  agentId: string;
  from: string;
  to: string;
  /** True if the first message didn't begin a new conversation, but went to an existing one. */
  isJoined?: boolean;
}

const visits = { business: 0, agent: 0, conversation: 0 };
const open = { agentId: '', conversationId: '', begun: '' };
const events = {
  /** Called before another place is opened, while the old place is still open. */
  left: listeners(),
  /** Called after another place was opened. */
  entered: listeners(),
  /** Called when the open conversation has got another key. Neither `left` nor `entered` is called for that. */
  named: listeners(),
  business: listeners(),
};
const renamed = listeners<Renamed>();

/** The open agent and conversation. An id is empty if none is open, or the platform doesn't know it yet. */
export const place: Readonly<Pick<typeof open, 'agentId' | 'conversationId'>> = open;

/**
 * The key under which everything of the open conversation is kept: its id, or our own name until the platform has given
 * it one. Empty before the first message.
 */
export const conversationKey = () => open.conversationId || open.begun;
export const isBegun = (conversation: string) => conversation.startsWith(BEGUN);
/** The open agent, and the key of the open conversation. */
export const openPlaceKeys = () => ({ agentId: open.agentId, conversationId: conversationKey() });

/** Adds a listener, called when the key of a conversation has changed, to move what is kept under it. */
export const onRenamed = renamed.add;

export function onPlace(event: keyof typeof events, listener: () => void) {
  events[event].add(listener);
}

/**
 * Call this before a wait. Returns a function that returns true until the owner leaves the business, agent or
 * conversation.
 */
export function stillHere(scope: Scope): () => boolean {
  const visit = visitOf(scope);
  return () => visit === visitOf(scope);
}

/** Whether this conversation is open now. It doesn't matter whether the owner has left and reopened it before. */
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

/** Gives the new conversation a key of our own. Call it when the first message is sent. */
export function beginConversation() {
  if (!conversationKey()) rename({ agentId: open.agentId, from: '', to: BEGUN + crypto.randomUUID() });
}

/** Gives a conversation another key: the platform's id, or the id of the existing one that its message went to. */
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

/** Moves to another business, which `change` selects. No agent is open after the move. */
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

/** The number of the present visit to the business, agent or conversation. It grows with every move away. */
export function visitOf(scope: Scope): number {
  return visits[scope];
}

// Messages that were sent and have no answer from the platform yet. Each shows in its conversation until it is
// delivered or becomes a draft again.
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import {
  conversationKey,
  isBegun,
  isOpen,
  stateOfVisit,
  onRenamed,
  openPlaceKeys,
  whenOpened,
} from '../../ground/place/index.ts';
import { changeRun, setActivity } from '../run/index.ts';
import { transcript, type Transcript } from '../transcript/index.ts';
import { drafts } from './drafts.ts';

export interface Outgoing {
  /** The message's id, which stays the same for every retry. */
  readonly id: string;
  readonly agentId: string;
  /** The conversation's key, which changes when the platform gives a new conversation its id. */
  conversation: string;
  readonly message: string;
  /** The text that the message's bubble shows. */
  readonly words: string;
  /** What the text is: a message begins a run, a correction joins the running one, and an answer may do either. */
  readonly kind: 'message' | 'answer' | 'correction';
  readonly at: number;
  /** The message's bubble, if the conversation is shown. */
  bubble?: HTMLElement;
  /** True if the platform's list of messages already had this message before the platform answered the send. */
  isListed?: boolean;
}

/** "Sending" appears only after this time. */
const saidAfterMs = 1500;
/** The longest time that reading a conversation takes. A read that began before a message arrived may lack it. */
const readWithinMs = 30_000;

/** Finds the transcript that shows a conversation now, if there is one. */
type Shown = (agentId: string, conversation: string) => Transcript | undefined;

const shown: Shown[] = [
  (agentId, conversation) => (isOpen(agentId, conversation) ? transcript() : undefined),
];
const visit = stateOfVisit('conversation', () => ({ isRead: false }));
/** Whether the open conversation has been read, or reading it has failed. */
export const isOpenRead = () => visit().isRead;

const all = new Map<string, Outgoing>();
/** Delivered messages that no read of the conversation has listed yet. */
const unseen = new Set<Outgoing>();

const unsent = listeners<Outgoing & { isTriedAgain: boolean }>();
/** Adds a listener, called when a message didn't arrive, and again when a retry has succeeded. */
export const onUnsent = unsent.add;

export const isFromHere = (id: string) => all.has(id);

/** Whether a message or answer is being sent in the conversation. */
export const isBusyWith = (agentId: string, conversation: string) =>
  [...all.values()].some(
    (one) => one.agentId === agentId && one.conversation === conversation && one.kind !== 'correction',
  );

/** The key of the agent's latest conversation that the platform hasn't given an id yet; empty if there is none. */
export function begunWith(agentId: string): string {
  const leaving = [...all.values()].filter((one) => one.agentId === agentId);
  const places = [...drafts.placesWithWords(agentId), ...leaving.map(({ conversation }) => conversation)];
  return places.findLast(isBegun) ?? '';
}

/** The key of what "New chat" opens: the next new conversation with an unsent draft, or "" for an empty new one. */
export function nextNew(agentId: string): string {
  const isSending = (key: string) => [...all.values()].some(({ conversation }) => conversation === key);
  const begun = drafts.placesWithWords(agentId).filter((key) => isBegun(key) && !isSending(key));
  return begun[begun.indexOf(conversationKey()) + 1] ?? '';
}

export function trackSending(what: Omit<Outgoing, 'at' | 'bubble' | 'isListed'>): Outgoing {
  const one = { ...what, at: Date.now() };
  all.set(one.id, one);
  for (const find of shown) {
    const into = find(one.agentId, one.conversation);
    if (into) draw(one, into);
  }
  return one;
}

/** Call this when the platform has answered, with `hasFailed` if the text becomes a draft again. */
export function endSending(one: Outgoing, { hasFailed = false } = {}) {
  all.delete(one.id);
  if (hasFailed && one.kind !== 'answer') unsent.tell({ ...one, isTriedAgain: false });
  one.bubble?.classList.remove('sending');
}

/** Call this when the platform has accepted the message. */
export function markDelivered(one: Outgoing, { isAgain = false } = {}) {
  endSending(one);
  if (isAgain) unsent.tell({ ...one, isTriedAgain: true });
  unseen.add(one);
  setTimeout(() => unseen.delete(one), readWithinMs);
}

export function startMessagesBeingSent() {
  onRenamed(({ agentId, from, to }) => {
    for (const one of [...all.values(), ...unseen])
      if (one.agentId === agentId && one.conversation === from) one.conversation = to;
  });
  qv2.onRunSettled(({ agentId, conversationId }) => {
    for (const one of unseen)
      if (one.agentId === agentId && one.conversation === conversationId) unseen.delete(one);
  });
  whenOpened.fill('messagesBeingSent', (answer) => {
    visit().isRead = true;
    const { agentId, conversationId } = openPlaceKeys();
    if (!drawMessagesBeingSent(agentId, conversationId, transcript(), answer?.sentFromHere)) return;
    changeRun({ busy: true });
    setActivity(() => t('thinking'));
  });
}

/** Registers a function that finds a second transcript, so that sent messages show in that one too. */
export const alsoShownIn = (find: Shown) => void shown.push(find);

/** Draws the messages that a freshly read conversation doesn't list yet. True if one of them begins a run. */
export function drawMessagesBeingSent(
  agentId: string,
  conversation: string,
  into: Transcript,
  shownThere: string[] = [],
): boolean {
  const isHere = (one: Outgoing) => one.agentId === agentId && one.conversation === conversation;
  const there = [...all.values()].filter(isHere);
  for (const one of [...[...unseen].filter(isHere), ...there]) {
    one.isListed = shownThere.includes(one.id);
    if (one.isListed) unseen.delete(one);
    else draw(one, into);
  }
  return there.some(({ kind }) => kind === 'message');
}

function draw(one: Outgoing, into: Transcript) {
  if (one.kind === 'answer') return; // the card of the question already shows that the answer is being sent
  const bubble = into.append({ role: 'user', content: one.words });
  one.bubble = bubble;
  bubble.dataset['state'] = t('sending');
  setTimeout(() => bubble.classList.toggle('sending', all.has(one.id)), one.at + saidAfterMs - Date.now());
}

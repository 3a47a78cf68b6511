// What the owner has sent and what isn't answered yet. It belongs to its conversation, so it stands there whenever that is
// drawn, until it is delivered or its words are a draft again.
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import {
  conversationKey,
  isBegun,
  isOpen,
  keptFor,
  onRenamed,
  openKeys,
  whenOpened,
} from '../../ground/place/index.ts';
import { changeRun, setActivity } from '../run/index.ts';
import { transcript, type Transcript } from '../transcript/index.ts';
import { drafts } from './drafts.ts';

export interface Outgoing {
  /** From the press to its end, also for each further try. */
  readonly id: string;
  readonly agentId: string;
  /** By its key, which changes when the platform names it. */
  conversation: string;
  readonly message: string;
  /** What its bubble shows. */
  readonly words: string;
  /** A message begins a run; a correction joins the one that is there, and so may an answer. */
  readonly kind: 'message' | 'answer' | 'correction';
  readonly at: number;
  /** Its bubble in the present drawing. */
  bubble?: HTMLElement;
  /** The platform's list had it before its answer was here. */
  isListed?: boolean;
}

/** Until then nobody wonders. */
const saidAfterMs = 1500;
/** A read that was asked for before its answer came is here by then. */
const readWithinMs = 30_000;

/** The transcript in which a conversation is shown now. */
type Shown = (agentId: string, conversation: string) => Transcript | undefined;

const shown: Shown[] = [
  (agentId, conversation) => (isOpen(agentId, conversation) ? transcript() : undefined),
];
const visit = keptFor('conversation', () => ({ isRead: false }));
/** Whether the open conversation was read, or its reading has failed. */
export const isOpenRead = () => visit().isRead;

const all = new Map<string, Outgoing>();
/** Delivered, but no read has shown them yet. */
const unseen = new Set<Outgoing>();

const unsent = listeners<Outgoing & { isTriedAgain: boolean }>();
/** A message didn't arrive, or is tried once more: what was written after it builds on it. */
export const onUnsent = unsent.add;

export const isFromHere = (id: string) => all.has(id);

/** Whether a turn begins there, or is answered. */
export const isBusyWith = (agentId: string, conversation: string) =>
  [...all.values()].some(
    (one) => one.agentId === agentId && one.conversation === conversation && one.kind !== 'correction',
  );

/** The conversation that the agent's last message was to begin, while the platform hasn't named it. */
export function begunWith(agentId: string): string {
  const leaving = [...all.values()].filter((one) => one.agentId === agentId);
  const places = [...drafts.placesWithWords(agentId), ...leaving.map(({ conversation }) => conversation)];
  return places.findLast(isBegun) ?? '';
}

/**
 * Where "New chat" leads: to what the owner has begun and the platform never took, one after the other, and then to an
 * empty one.
 */
export function nextNew(agentId: string): string {
  const isSending = (key: string) => [...all.values()].some(({ conversation }) => conversation === key);
  const begun = drafts.placesWithWords(agentId).filter((key) => isBegun(key) && !isSending(key));
  return begun[begun.indexOf(conversationKey()) + 1] ?? '';
}

export function leaves(what: Omit<Outgoing, 'at' | 'bubble' | 'isListed'>): Outgoing {
  const one = { ...what, at: Date.now() };
  all.set(one.id, one);
  for (const find of shown) {
    const into = find(one.agentId, one.conversation);
    if (into) draw(one, into);
  }
  return one;
}

/** It has its answer. Who gives its words back says that it failed. */
export function isOver(one: Outgoing, { hasFailed = false } = {}) {
  all.delete(one.id);
  if (hasFailed && one.kind !== 'answer') unsent.tell({ ...one, isTriedAgain: false });
  one.bubble?.classList.remove('sending');
}

/** The platform has taken it. */
export function isDelivered(one: Outgoing, { isAgain = false } = {}) {
  isOver(one);
  if (isAgain) unsent.tell({ ...one, isTriedAgain: true });
  unseen.add(one);
  setTimeout(() => unseen.delete(one), readWithinMs);
}

export function startOnItsWay() {
  onRenamed(({ agentId, from, to }) => {
    for (const one of [...all.values(), ...unseen])
      if (one.agentId === agentId && one.conversation === from) one.conversation = to;
  });
  qv2.onRunSettled(({ agentId, conversationId }) => {
    for (const one of unseen)
      if (one.agentId === agentId && one.conversation === conversationId) unseen.delete(one);
  });
  whenOpened.fill('onItsWay', (answer) => {
    visit().isRead = true;
    const { agentId, conversationId } = openKeys();
    if (!drawOnItsWay(agentId, conversationId, transcript(), answer?.own)) return;
    changeRun({ busy: true });
    setActivity(() => t('thinking'));
  });
}

/** For a second transcript: what leaves is drawn there too. */
export const alsoShownIn = (find: Shown) => void shown.push(find);

/** What isn't among the messages of a conversation that was just read. Answers whether a run begins with it. */
export function drawOnItsWay(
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
  if (one.kind === 'answer') return; // it may be refused, and its card says that it is being sent
  const bubble = into.append({ role: 'user', content: one.words });
  one.bubble = bubble;
  bubble.dataset['state'] = t('input_sending');
  setTimeout(() => bubble.classList.toggle('sending', all.has(one.id)), one.at + saidAfterMs - Date.now());
}

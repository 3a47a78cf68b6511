// What the owner has sent and what isn't answered yet. It belongs to its conversation, so it stands there whenever that is
// drawn, until it is delivered or its words are a draft again.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { listeners } from '../../../shared/listeners.ts';
import { t } from '../../../words/lookup.ts';
import {
  conversationKey,
  isBegun,
  isOpen,
  onRenamed,
  openKeys,
  whenOpened,
} from '../../ground/place/index.ts';
import { changeRun, setActivity } from '../run/index.ts';
import { transcript, type Transcript } from '../transcript/index.ts';
import { drafts } from './drafts.ts';

export interface Outgoing {
  /** That of its change, the same for each further try. */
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
}

/** Until then nobody wonders. */
const saidAfterMs = 1500;
/** The clocks of computer and platform differ. */
const clocksDifferByMs = 60_000;

/** The transcript in which a conversation is shown now. */
type Shown = (agentId: string, conversation: string) => Transcript | undefined;

const shown: Shown[] = [
  (agentId, conversation) => (isOpen(agentId, conversation) ? transcript() : undefined),
];
const all = new Map<string, Outgoing>();
/** Their words are drafts again. Tried once more, they are the same change. */
const failed = new Map<string, Outgoing>();

const unsent = listeners<Outgoing & { isTriedAgain: boolean }>();
/** A message didn't arrive, or is tried once more: what was written after it builds on it. */
export const onUnsent = unsent.add;

/** Whether a turn begins there, or is answered. */
export const isBusyWith = (agentId: string, conversation: string) =>
  [...all.values()].some(
    (one) => one.agentId === agentId && one.conversation === conversation && one.kind !== 'correction',
  );

/** A message that failed keeps its id when it is sent into the same conversation once more. */
export function idFor(next: Pick<Outgoing, 'agentId' | 'conversation' | 'message'>): string {
  const earlier = [...failed.values()].find(
    (one) =>
      one.agentId === next.agentId && one.conversation === next.conversation && one.message === next.message,
  );
  return earlier?.id ?? crypto.randomUUID();
}

/** The conversation that the agent's last message was to begin, while the platform hasn't named it. */
export const begunWith = (agentId: string) =>
  [...[...failed.values()].filter(isStillDraft), ...all.values()].findLast(
    (one) => one.agentId === agentId && isBegun(one.conversation),
  )?.conversation ?? '';

/**
 * Where "New chat" leads: to what the owner has begun and the platform never took, one after the other, and then to an
 * empty one.
 */
export function nextNew(agentId: string): string {
  const isSending = (key: string) => [...all.values()].some(({ conversation }) => conversation === key);
  const begun = drafts.placesWithWords(agentId).filter((key) => isBegun(key) && !isSending(key));
  return begun[begun.indexOf(conversationKey()) + 1] ?? '';
}

const isStillDraft = ({ agentId, conversation }: Outgoing) =>
  drafts.holds({ agentId, conversationId: conversation });

export function leaves(what: Omit<Outgoing, 'at' | 'bubble'>): Outgoing {
  const one = { ...what, at: Date.now() };
  if (failed.delete(one.id)) unsent.tell({ ...one, isTriedAgain: true });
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
  if (hasFailed) failed.set(one.id, one);
  if (hasFailed && one.kind !== 'answer') unsent.tell({ ...one, isTriedAgain: false });
  one.bubble?.classList.remove('sending');
}

export function startOnItsWay() {
  onRenamed(({ agentId, from, to }) => {
    for (const one of [...all.values(), ...failed.values()])
      if (one.agentId === agentId && one.conversation === from) one.conversation = to;
  });
  whenOpened.fill('onItsWay', (answer) => {
    const { agentId, conversationId } = openKeys();
    if (!drawOnItsWay(agentId, conversationId, transcript(), answer?.messages ?? [])) return;
    changeRun({ busy: true });
    setActivity(() => t('thinking'));
  });
}

/** For a second transcript: what leaves is drawn there too. */
export const alsoShownIn = (find: Shown) => void shown.push(find);

/** What is on its way into a conversation that was just read. Answers whether a run begins with it. */
export function drawOnItsWay(
  agentId: string,
  conversation: string,
  into: Transcript,
  messages: ChatMessage[],
): boolean {
  const there = [...all.values()].filter(
    (one) => one.agentId === agentId && one.conversation === conversation,
  );
  for (const one of there) drawMissing(one, into, messages);
  return there.some(({ kind }) => kind === 'message');
}

/** The platform may show it before it answers. */
function drawMissing(one: Outgoing, into: Transcript, messages: ChatMessage[]) {
  const isThere = messages.some(
    ({ role, content, created_at = '' }) =>
      role === 'user' &&
      content.trim() === one.message.trim() &&
      Date.parse(created_at) > one.at - clocksDifferByMs,
  );
  if (!isThere) draw(one, into);
}

function draw(one: Outgoing, into: Transcript) {
  if (one.kind === 'answer') return; // it may be refused, and its card says that it is being sent
  const bubble = into.append({ role: 'user', content: one.words });
  one.bubble = bubble;
  bubble.dataset['state'] = t('input_sending');
  setTimeout(() => bubble.classList.toggle('sending', all.has(one.id)), one.at + saidAfterMs - Date.now());
}

// A conversation on screen. The window has one; a view beside it makes another.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { el } from '../../../shared/element.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { stayAtEnd } from '../../../shared/stay-at-end.ts';
import { earlierMessages } from './earlier-messages.ts';
import { farAway } from './far-away.ts';
import { jumpToEnd } from './jump-to-end.ts';
import { messageList } from './message-list.ts';
import {
  buildMessageRow,
  completeRow,
  emptyRow,
  replyView,
  type MessageRow,
  type TranscriptPlace,
} from './message-row.ts';
import { idOf, isOwners, newestCount, sameWords, unstoredReplies } from './patch-rule.ts';
import { measureOutOfSight } from './rows-out-of-sight.ts';
import { stepsByKeys } from './steps-by-keys.ts';

export interface Transcript {
  readonly place: TranscriptPlace;
  /** Forgets everything, earlier pages too. Every opening begins with it. */
  clear(): void;
  /** Shown while there is no row: start cards, a note that it loads or that it failed. The first row ends it. */
  showInstead(content: HTMLElement, afterMs?: number): void;
  /** The first list of a conversation: shows its end. What the owner sent while it was read stays. */
  open(messages: ChatMessage[]): void;
  /** A later list. Local rows and whatever was `add`ed go, but for a reply that still grows. */
  paint(messages: ChatMessage[]): void;
  /** Told the platform's complete list after each paint, and an empty one after `clear`. */
  onPainted(listener: (messages: ChatMessage[]) => void): void;
  /** All stored messages that were read, oldest first. */
  messages(): readonly ChatMessage[];
  /** The rows of those that aren't away, oldest first. The newest always have one. */
  rows(): readonly MessageRow[];
  /** By the id of each message what stands for it on the page: its row, or the room of all that are away there. */
  places(): Map<string, Element>;
  /** Its row comes back if it is away. */
  bringBack(id: string): MessageRow | undefined;
  /** Whether the platform holds messages before the first row. */
  hasEarlier(): boolean;
  /** What the owner said, oldest first, also what the platform hasn't listed yet. */
  ownMessages(): ChatMessage[];

  /** A row that only this window knows. The owner's own brings the end into view. */
  append(message: ChatMessage): HTMLElement;
  /** Anything else that stands between the rows until the next paint, such as a note. */
  add(element: HTMLElement): void;
  /** Stands before that row, or after all, through every paint until it is removed. Moving it keeps its focus. */
  keepBetween(element: HTMLElement, before?: Element): void;
  startReply(): StreamedReply;
  /** Leads the reader to the message of that time, also on an earlier page, and marks it for a moment. */
  leadTo(writtenAt: string): Promise<void>;
  /** After the paint of a settle: the replies that the platform did not store come back, before its answer. */
  keepStreamedReplies(streamed: StreamedReply[], messages: ChatMessage[]): void;

  /** The card stands under all rows, through every paint, until it is removed or the transcript is cleared. */
  keepAtEnd(card: HTMLElement): void;
  paintTurnTail(): void;
  /** Growing content is followed without it. Force it for a decision that the owner must see. */
  pinToEnd(force?: boolean): void;
}

export interface StreamedReply {
  readonly element: HTMLElement;
  /** As last shown. */
  readonly text: string;
  /** The whole text so far. Only the blocks that changed are drawn. */
  show(text: string): void;
  /** The text is whole. An empty reply goes, and so does one that is among the stored messages of its turn. */
  finish(): void;
}

export interface TranscriptOptions {
  /** Earlier messages could not be read. */
  onFailure(failure: unknown): void;
  /** Rows have come or gone: what is bound to them comes and goes too. */
  paintBeside?(): void;
  paintTail?(tail: HTMLElement): void;
}

/** As long as a card is marked. */
const soughtMs = 1600;

export function makeTranscript(
  scroller: HTMLElement,
  place: TranscriptPlace,
  { onFailure, paintBeside = () => {}, paintTail }: TranscriptOptions,
): Transcript {
  const column = el('div', 'transcript-column');
  const instead = el('div', 'transcript-instead');
  const top = el('div', 'transcript-top');
  const flow = el('div', 'transcript-rows');
  const tail = el('div', 'transcript-tail');
  const cards = el('div', 'transcript-cards');

  // what stands in place of rows is read from its beginning
  const end = stayAtEnd(scroller, column, () => instead.hasChildNodes());
  const jump = jumpToEnd(scroller, end);
  const list = messageList(flow, place);
  const away = farAway(scroller, list, paintBeside);
  const earlier = earlierMessages(place, {
    oldestId: () => list.messages()[0] && idOf(list.messages()[0]!),
    addAbove,
    onFailure,
  });
  const paintedListeners: ((messages: ChatMessage[]) => void)[] = [];
  let insteadTimer: number | undefined;

  top.append(earlier.control);
  column.append(instead, top, flow, tail, cards);
  scroller.classList.add('transcript');
  scroller.tabIndex = 0;
  scroller.replaceChildren(column, jump.holder);
  stepsByKeys(scroller);
  measureOutOfSight(scroller, flow);

  function clear() {
    endInstead();
    list.clear();
    earlier.forget();
    cards.replaceChildren();
    tail.replaceChildren();
    end.pinToEnd(true);
    tellPainted([]);
  }

  function showInstead(content: HTMLElement, afterMs = 0) {
    endInstead();
    const show = () => void (flow.firstChild || instead.append(content));
    if (afterMs) insteadTimer = window.setTimeout(show, afterMs);
    else show();
  }

  function endInstead() {
    clearTimeout(insteadTimer);
    instead.replaceChildren();
  }

  function paintList(messages: ChatMessage[], stays: (other: Element) => boolean) {
    endInstead();
    const { built, continues } = list.paint(messages, stays);
    if (!continues) earlier.forget();
    earlier.offer(messages.length >= newestCount);
    if (built) jump.somethingCame();
    paintTurnTail();
    away.settle();
    tellPainted(messages);
  }

  function tellPainted(messages: ChatMessage[]) {
    for (const listener of paintedListeners) listener(messages);
  }

  /** The line being read stays where it is. */
  function addAbove(page: ChatMessage[]) {
    const edge = () => list.rows().at(-1)?.element.getBoundingClientRect().top ?? 0;
    const before = edge();
    const added = list.addAbove(page);
    scroller.scrollTop += edge() - before;
    away.settle();
    return added;
  }

  function add(element: HTMLElement) {
    endInstead();
    flow.append(element);
    jump.somethingCame();
  }

  function addRow(row: MessageRow) {
    add(row.element);
    paintTurnTail();
  }

  function append(message: ChatMessage) {
    const row = buildMessageRow(message, place);
    list.expect(row);
    addRow(row);
    if (isOwners(message)) end.pinToEnd(true);
    return row.element;
  }

  function startReply(): StreamedReply {
    const row = emptyRow({ role: 'agent', content: '' }, place);
    const view = replyView(row);
    const { element } = row;
    element.classList.add('pending');
    addRow(row);
    const reply = {
      element,
      text: '',
      show(text: string) {
        reply.text = text;
        view.show(text, { growing: true });
        jump.somethingCame();
      },
      finish() {
        if (!element.classList.contains('pending')) return;
        element.classList.remove('pending');
        if (!reply.text.trim() || isStoredAbove(element, reply.text)) return element.remove();
        view.show(reply.text);
        completeRow(row, { role: 'agent', content: reply.text });
        list.expect(row);
      },
    };
    return reply;
  }

  /** Only its own turn counts: an agent may well answer "Done." twice. */
  function isStoredAbove(element: Element, text: string) {
    for (let above = element.previousElementSibling; above; above = above.previousElementSibling) {
      if (above.matches('.msg.user:not([data-joined])')) break;
      const message = list.rows().findLast((row) => row.element === above)?.message;
      if (message && !isOwners(message) && sameWords(message.content, text)) return true;
    }
    return false;
  }

  function keepStreamedReplies(streamed: StreamedReply[], messages: ChatMessage[]) {
    const { answered, replies } = unstoredReplies(streamed, messages);
    const answer = answered ? list.rows().at(-1)?.element : undefined;
    for (const { element } of replies) {
      if (element.parentNode) continue;
      element.classList.add('interim');
      flow.insertBefore(element, answer ?? null);
    }
  }

  /** Times are written in more than one way, and of two messages the later one may be meant by either. */
  const writtenBy = (time: number) =>
    list.messages().findLast(({ created_at }) => created_at && serverMs(created_at) <= time);

  async function leadTo(writtenAt: string) {
    const time = serverMs(writtenAt);
    const { conversationId } = place;
    while (time && !writtenBy(time) && earlier.exist() && (await earlier.load()));
    const message = writtenBy(time);
    const row = message && place.conversationId === conversationId && away.bringBack(idOf(message))?.element;
    if (!row) return;
    end.letGo();
    row.scrollIntoView({ block: 'center' });
    row.tabIndex = -1;
    row.focus({ preventScroll: true });
    row.classList.add('sought');
    setTimeout(() => row.classList.remove('sought'), soughtMs);
  }

  function paintTurnTail() {
    paintBeside();
    tail.replaceChildren();
    paintTail?.(tail);
  }

  return {
    place,
    clear,
    showInstead,
    open(messages) {
      paintList(messages, (other) => !other.matches('[data-message-id]'));
      end.pinToEnd(true);
    },
    paint: (messages) => paintList(messages, (other) => other.matches('.msg.pending')),
    onPainted: (listener) => void paintedListeners.push(listener),
    messages: list.messages,
    rows: list.rows,
    places: list.places,
    bringBack: away.bringBack,
    hasEarlier: earlier.exist,
    ownMessages: () => list.allMessages().filter(isOwners),
    append,
    add,
    keepBetween(element, before) {
      list.keepBetween(element, before ?? null);
      if (before) return;
      endInstead();
      jump.somethingCame();
    },
    startReply,
    leadTo,
    keepStreamedReplies,
    keepAtEnd(card) {
      if (card.parentNode === cards) return;
      cards.append(card);
      jump.somethingCame();
    },
    paintTurnTail,
    pinToEnd: end.pinToEnd,
  };
}

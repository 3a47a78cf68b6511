// A conversation on screen. The window has one transcript, and a view beside the conversation makes another.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { el } from '../../../shared/element.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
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
  /** Removes everything, also loaded earlier messages. Every opening of a conversation begins by calling this. */
  clear(): void;
  /** Shows suggested requests, "loading" or a failure instead of messages, until the first row is added. */
  showInstead(content: HTMLElement, afterMs?: number): void;
  /** Shows a conversation's messages for the first time, at their end. Messages sent while it was being read stay. */
  open(messages: ChatMessage[]): void;
  /**
   * Shows the messages after they have been read again. Removes what `append` and `add` have added, except a reply that
   * is still being written.
   */
  paint(messages: ChatMessage[]): void;
  /** Adds a listener, called after `open` and `paint` with the messages given to them, and after `clear` with none. */
  onPainted(listener: (messages: ChatMessage[]) => void): void;
  /** All stored messages read so far, oldest first. */
  messages(): readonly ChatMessage[];
  /** The rows on the page, oldest first. The newest messages always have a row, older ones only while near the view. */
  rows(): readonly MessageRow[];
  /** Maps each message's id to its row, or to the placeholder for a stretch of messages that has left the page. */
  places(): Map<string, Element>;
  /** The row of a message, which is drawn again if it had left the page. */
  bringBack(id: string): MessageRow | undefined;
  /** Whether the platform holds messages before the first row. */
  hasEarlier(): boolean;
  /** The owner's messages, oldest first, including those that the platform hasn't listed yet. */
  ownMessages(): ChatMessage[];

  /** Adds a message that only this window knows. For the owner's own message, the transcript scrolls to the end. */
  append(message: ChatMessage): HTMLElement;
  /** Adds another element, such as a note, which stays until the next paint. */
  add(element: HTMLElement): void;
  /** Keeps an element before the row `before`, or after all rows, through every paint. It keeps its focus. */
  keepBetween(element: HTMLElement, before?: Element): void;
  startReply(): StreamedReply;
  /**
   * Scrolls to the message written at `writtenAt`, after loading it if needed, and marks it for a moment. It gets the
   * focus if the owner still waits for it.
   */
  leadTo(writtenAt: string, hasWaited?: () => boolean): Promise<void>;
  /** Shows replies that the platform hasn't stored. Call it after painting a finished run's messages. */
  keepStreamedReplies(streamed: StreamedReply[], messages: ChatMessage[]): void;

  /** Keeps a card below all rows, until it is removed or the transcript is cleared. */
  keepAtEnd(card: HTMLElement): void;
  paintTurnTail(): void;
  /** Scrolls to the end. If the owner has scrolled up, does so only with `force`. */
  pinToEnd(force?: boolean): void;
}

export interface StreamedReply {
  readonly element: HTMLElement;
  /** The text that was shown last. */
  readonly text: string;
  /** Shows the reply so far. `text` is the whole text; only paragraphs, lists or tables that changed are redrawn. */
  show(text: string): void;
  /** Ends the reply. An empty reply is removed, and so is one that is already among the stored messages of its turn. */
  finish(): void;
}

interface TranscriptOptions {
  /** Called if earlier messages can't be read. */
  onFailure(failure: unknown): void;
  /** Called when rows were added or removed, to draw again what other features show in and between the rows. */
  paintBeside?(): void;
  paintTail?(tail: HTMLElement): void;
}

/** How long a message stays marked after the owner was led to it; the same time as for an approval card. */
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

  // the transcript doesn't scroll to its end while it shows start cards or a note: these are read from their beginning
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

  /** Adds earlier messages at the top. The text that the owner is reading stays where it is on the screen. */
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

  /** Whether a message above has the same text. Looks only in this turn: an agent may say "Done." in several turns. */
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

  /**
   * The last message written at `time` or earlier. Times are compared as numbers, since the platform writes the same
   * time in several ways.
   */
  const writtenBy = (time: number) =>
    list.messages().findLast(({ created_at }) => created_at && serverMs(created_at) <= time);

  async function leadTo(writtenAt: string, hasWaited = ownerWaits()) {
    const time = serverMs(writtenAt);
    const { conversationId } = place;
    while (time && !writtenBy(time) && earlier.exist() && (await earlier.load()));
    const takesFocus = hasWaited();
    const message = writtenBy(time);
    const row = message && place.conversationId === conversationId && away.bringBack(idOf(message))?.element;
    if (!row) return;
    end.letGo();
    row.scrollIntoView({ block: 'center' });
    row.tabIndex = -1;
    if (takesFocus) row.focus({ preventScroll: true });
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

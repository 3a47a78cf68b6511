// The messages of a transcript, in order. A new list from the platform changes only the rows that differ. All other
// rows keep their elements, and with them the selection, pictures and scroll position.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { buildMessageRow, completeRow, type MessageRow, type TranscriptPlace } from './message-row.ts';
import {
  idOf,
  isOwners,
  messageSignature,
  newestCount,
  olderThanList,
  withoutSupersededNotes,
} from './patch-rule.ts';
import { inOneStretch, stretchOf, type Stretch } from './stretch.ts';

export function messageList(element: HTMLElement, place: TranscriptPlace) {
  /** Older messages, oldest first, in stretches whose rows leave the page while they are far out of sight. */
  let older: Stretch[] = [];
  /** The newest rows, which are always on the page. */
  let newest: MessageRow[] = [];
  /** Rows of messages that the platform hasn't listed yet. */
  const local = new Set<MessageRow>();

  /** Elements that aren't rows but lie between them, and that `paint` doesn't remove. */
  const between = new WeakSet<Element>();

  let told: readonly ChatMessage[] | undefined;
  const messages = () =>
    (told ??= [...older.flatMap((stretch) => stretch.messages), ...newest.map(({ message }) => message)]);
  const rows = () => [...older.flatMap((stretch) => stretch.rows()), ...newest];

  /**
   * Shows a new list. Removes the elements between the rows unless `stays` returns true. Returns how many rows are new,
   * and whether the list continues the rows that were there.
   */
  function paint(list: ChatMessage[], stays: (other: Element) => boolean) {
    const goesOnAt = takeUp(list);
    const slidOut = newest.slice(0, Math.max(goesOnAt, 0));
    const drawn = new Map(newest.slice(slidOut.length).map((row) => [idOf(row.message), row]));
    let built = 0;

    const listed = withoutSupersededNotes(list).map((received) => {
      const message = withText(received);
      const row = drawn.get(idOf(message));
      drawn.delete(idOf(message));
      if (row && messageSignature(row.message) === messageSignature(message)) {
        return Object.assign(row, { message });
      }
      const adopted = row ? undefined : adopt(message);
      if (!adopted) built++;
      return adopted ?? buildMessageRow(message, place);
    });
    newest = [...slidOut, ...listed];
    arrange(listed, slidOut.at(-1)?.element ?? older.at(-1)?.elements().at(-1), stays);
    for (const row of local) if (!row.element.parentNode) local.delete(row);
    growOlder();
    told = undefined;
    return { built, continues: goesOnAt >= 0 };
  }

  /**
   * Finds the first of the `newest` rows that the new list replaces, and returns its index. If the list has none of the
   * messages read so far, drops the older rows and returns -1.
   */
  function takeUp(list: ChatMessage[]) {
    const ids = messages().map(idOf);
    const listed = new Set(list.map(idOf));
    if (!ids.some((id) => listed.has(id))) {
      older = [];
      return -1;
    }
    let at = olderThanList(ids, list) - (ids.length - newest.length);
    // when the owner goes on from an earlier message, the platform hides the later ones, and lists older ones in their
    // place: the list then begins before `newest`, so older rows are added to `newest`
    while (at < 0) {
      const last = older.pop()!;
      last.draw();
      newest.unshift(...last.rows());
      at += last.messages.length;
    }
    return at;
  }

  /** Moves rows that are no longer among the newest from `newest` to `older`, so that they may leave the page. */
  function growOlder() {
    while (newest.length >= newestCount + inOneStretch) {
      const rows = newest.splice(0, inOneStretch);
      older.push(
        stretchOf(
          rows.map(({ message }) => message),
          place,
          rows,
        ),
      );
    }
  }

  /** Finds the row that was drawn before the platform listed this message, and makes it the row of this message. */
  function adopt(message: ChatMessage) {
    for (const row of local) {
      if (!row.element.parentNode || isOwners(row.message) !== isOwners(message)) continue;
      if (row.message.content.trim() !== message.content.trim()) continue;
      local.delete(row);
      row.element.classList.remove('interim');
      completeRow(row, message);
      return row;
    }
  }

  function arrange(listed: MessageRow[], after: Element | undefined, stays: (other: Element) => boolean) {
    if (element.childElementCount) {
      const known = new Set<Element>([
        ...older.flatMap((stretch) => stretch.elements()),
        ...newest.map((row) => row.element),
      ]);
      for (const child of [...element.children]) {
        if (!known.has(child) && !between.has(child) && !stays(child)) child.remove();
      }
    }
    let next = after ? after.nextElementSibling : element.firstElementChild;
    for (const row of listed) {
      let ahead = next;
      while (ahead && between.has(ahead)) ahead = ahead.nextElementSibling;
      if (row.element === ahead) next = ahead.nextElementSibling;
      else element.insertBefore(row.element, next);
    }
  }

  function keepBetween(other: HTMLElement, before: Element | null) {
    between.add(other);
    if (other.parentNode !== element) element.insertBefore(other, before);
    else if (other.nextElementSibling !== before) element.moveBefore(other, before);
  }

  /** Adds an earlier page of messages, which are drawn once they come near the visible part. */
  function addAbove(page: ChatMessage[]) {
    const known = new Set(['', ...messages().map(idOf)]);
    const added = page.filter((message) => !known.has(idOf(message))).map(withText);
    const stretches: Stretch[] = [];
    for (let at = 0; at < added.length; at += inOneStretch)
      stretches.push(stretchOf(added.slice(at, at + inOneStretch), place));
    element.prepend(...stretches.flatMap((stretch) => stretch.elements()));
    older.unshift(...stretches);
    told = undefined;
    return added.length;
  }

  /** Maps each message's id to the message's row, or to the placeholder of the stretch that contains the message. */
  const places = () =>
    new Map<string, Element>([
      ...older.flatMap((stretch) => {
        const there = stretch.elements();
        return stretch.messages.map((message, at) => [idOf(message), there[at] ?? there[0]!] as const);
      }),
      ...newest.map(({ message, element }) => [idOf(message), element] as const),
    ]);

  return {
    places,
    /** All messages read so far, oldest first, including those whose rows have left the page. */
    messages,
    /** The rows on the page, oldest first. */
    rows,
    /** The older messages, in stretches whose rows can leave the page and come back. */
    older: (): readonly Stretch[] => older,
    /** All messages, including those that the platform hasn't listed yet. */
    allMessages: () => [
      ...messages(),
      ...[...local].filter((row) => row.element.parentNode).map(({ message }) => message),
    ],
    paint,
    addAbove,
    keepBetween,
    /** Notes a row whose message the platform hasn't listed yet. Once a list has the message, the row is reused. */
    expect: (row: MessageRow) => void local.add(row),
    clear() {
      older = [];
      newest = [];
      told = undefined;
      local.clear();
      element.replaceChildren();
    },
  };
}

export function hasMessageAfter(node: Element): boolean {
  for (let next = node.nextElementSibling; next; next = next.nextElementSibling) {
    if (next.matches('.msg')) return true;
  }
  return false;
}

/** Gives every message a text: a message with only media comes without one. */
const withText = (message: ChatMessage) =>
  typeof message.content === 'string' ? message : { ...message, content: '' };

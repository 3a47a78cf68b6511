// The rows of a transcript and their order. A new list from the platform changes only what differs: a row that stays
// keeps its nodes, and with them the selection, the pictures and the reader's place.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { buildMessageRow, completeRow, type MessageRow, type TranscriptPlace } from './message-row.ts';
import { idOf, isOwners, messageSignature, olderThanList, withoutSupersededNotes } from './patch-rule.ts';

export function messageList(element: HTMLElement, place: TranscriptPlace) {
  /** Oldest first. */
  let stored: MessageRow[] = [];
  /** Rows that only this window knows so far. */
  const local = new Set<MessageRow>();

  /** What stands between the rows through every paint. */
  const between = new WeakSet<Element>();

  const storedIds = () => stored.map(({ message }) => idOf(message));

  /**
   * Whatever else stands between the rows goes, unless it `stays`. Answers how many rows are new, and whether the list
   * goes on from the rows that were there.
   */
  function paint(list: ChatMessage[], stays: (other: Element) => boolean) {
    const older = stored.splice(0, olderThanList(storedIds(), list));
    const drawn = new Map(stored.map((row) => [idOf(row.message), row]));
    const continues = older.length > 0 || list.some((message) => drawn.has(idOf(message)));
    let built = 0;

    const newest = withoutSupersededNotes(list).map((told) => {
      const message = withText(told);
      const row = drawn.get(idOf(message));
      drawn.delete(idOf(message));
      if (row && messageSignature(row.message) === messageSignature(message)) {
        return Object.assign(row, { message });
      }
      const adopted = row ? undefined : adopt(message);
      if (!adopted) built++;
      return adopted ?? buildMessageRow(message, place);
    });
    stored = [...older, ...newest];
    arrange(newest, older.at(-1), stays);
    for (const row of local) if (!row.element.parentNode) local.delete(row);
    return { built, continues };
  }

  /** The row in which this window already shows these words becomes the stored one. */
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

  function arrange(newest: MessageRow[], after: MessageRow | undefined, stays: (other: Element) => boolean) {
    if (element.childElementCount) {
      const rows = new Set<Element>(stored.map((row) => row.element));
      for (const child of [...element.children]) {
        if (!rows.has(child) && !between.has(child) && !stays(child)) child.remove();
      }
    }
    let next = after ? after.element.nextElementSibling : element.firstElementChild;
    for (const row of newest) {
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

  function addAbove(page: ChatMessage[]) {
    const known = new Set(['', ...storedIds()]);
    const rows = page
      .filter((message) => !known.has(idOf(message)))
      .map((message) => buildMessageRow(withText(message), place));
    element.prepend(...rows.map((row) => row.element));
    stored = [...rows, ...stored];
    return rows.length;
  }

  return {
    stored: (): readonly MessageRow[] => stored,
    /** With those that only this window knows so far. */
    all: () => [...stored, ...[...local].filter((row) => row.element.parentNode)],
    paint,
    addAbove,
    keepBetween,
    /** The row may turn out to be a message of the next list. */
    expect: (row: MessageRow) => void local.add(row),
    clear() {
      stored = [];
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

/** A message that holds only media comes without words. */
const withText = (message: ChatMessage) =>
  typeof message.content === 'string' ? message : { ...message, content: '' };

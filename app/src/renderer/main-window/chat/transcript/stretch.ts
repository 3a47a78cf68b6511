// A stretch of messages that leaves the page while it is far out of sight, and comes back before it is seen. The
// elements of a message take a hundred times the memory of its text.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { el } from '../../../shared/element.ts';
import { buildMessageRow, type MessageRow, type TranscriptPlace } from './message-row.ts';

/** The number of messages in a stretch: as many as can be drawn within a frame. */
export const inOneStretch = 30;
const usualHeight = 60;

export type Stretch = ReturnType<typeof stretchOf>;

/** The state of a removed row, which it gets back when it is drawn again. */
interface RemovedRow {
  height: number;
  /** Whether each `details` element of the row is unfolded. */
  unfolded: boolean[];
}

/** Makes a stretch of these messages. Without `rows`, the messages aren't drawn at first. */
export function stretchOf(messages: ChatMessage[], place: TranscriptPlace, rows?: MessageRow[]) {
  /** The placeholder, as high as the rows that it replaces. For rows that were never drawn, the height is estimated. */
  const room = el('div', 'rows-away');
  let removed: RemovedRow[] = [];
  /** Elements between the rows that belong to no row, such as the steps of a stopped run. */
  let elementsBetween: { element: Element; before: number }[] = [];
  room.style.blockSize = `${messages.length * usualHeight}px`;

  function draw() {
    if (rows) return;
    rows = messages.map((message) => buildMessageRow(message, place));
    for (const [at, { height, unfolded }] of removed.entries()) {
      const { element } = rows[at]!;
      element.style.containIntrinsicBlockSize = `auto ${height}px`;
      for (const [index, one] of element.querySelectorAll('details').entries())
        one.open = Boolean(unfolded[index]);
    }
    room.replaceWith(...rows.map(({ element }) => element));
    for (const { element, before } of elementsBetween)
      if (!element.isConnected) rows[before]!.element.before(element);
    elementsBetween = [];
  }

  const elements = (): readonly HTMLElement[] => rows?.map(({ element }) => element) ?? [room];

  /** The first and last element of the stretch, including what is between it and the row above. */
  function ends(): [Element, Element] {
    let first: Element = elements()[0]!;
    for (let above = first.previousElementSibling; above; above = above.previousElementSibling) {
      if (above.matches('.msg, .rows-away')) break;
      first = above;
    }
    return [first, elements().at(-1)!];
  }

  /** Call this for all stretches before any of them leaves, so that the page is laid out only once. */
  function measure() {
    removed = rows!.map(({ element }) => ({
      height: element.getBoundingClientRect().height,
      unfolded: [...element.querySelectorAll('details')].map(({ open }) => open),
    }));
    const [first, last] = ends();
    room.style.blockSize = `${last.getBoundingClientRect().bottom - first.getBoundingClientRect().top}px`;
  }

  /**
   * Removes the rows from the page. Returns a function that removes the elements still left between them, which `draw`
   * puts back. Call that function once the other features have removed what they had drawn for these rows.
   */
  function leave() {
    const leaving = elements();
    const others: typeof elementsBetween = [];
    let before = 0;
    for (let one: Element = leaving[0]!; one !== leaving.at(-1); one = one.nextElementSibling!) {
      if (one === leaving[before]) before++;
      else others.push({ element: one, before });
    }
    leaving[0]!.before(room);
    for (const element of leaving) element.remove();
    rows = undefined;
    return () => {
      elementsBetween = others.filter(({ element }) => element.isConnected);
      for (const { element } of elementsBetween) element.remove();
    };
  }

  return {
    messages,
    /** The rows; empty while they have left the page. */
    rows: (): readonly MessageRow[] => rows ?? [],
    /** The elements on the page: the rows, or their placeholder. */
    elements,
    ends,
    draw,
    measure,
    leave,
  };
}

// Messages that leave the page together while they are far out of sight, and come back before they are seen: what is
// built for a message takes a hundred times the room of its text.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { el } from '../../../shared/element.ts';
import { buildMessageRow, type MessageRow, type TranscriptPlace } from './message-row.ts';

/** Drawn within a frame. */
export const inOneStretch = 30;
const usualHeight = 60;

export type Stretch = ReturnType<typeof stretchOf>;

/** What a row has to be again when it comes back. */
interface Left {
  height: number;
  /** Whether each of its `details` is unfolded. */
  unfolded: boolean[];
}

/** Without `rows` it is away at first. */
export function stretchOf(messages: ChatMessage[], place: TranscriptPlace, rows?: MessageRow[]) {
  /** Stands in the place of the rows, as high as they were. */
  const room = el('div', 'rows-away');
  let left: Left[] = [];
  /** What stood between the rows and isn't bound to one, such as the steps of a run that was stopped. */
  let loose: { element: Element; before: number }[] = [];
  room.style.blockSize = `${messages.length * usualHeight}px`;

  function draw() {
    if (rows) return;
    rows = messages.map((message) => buildMessageRow(message, place));
    for (const [at, { height, unfolded }] of left.entries()) {
      const { element } = rows[at]!;
      element.style.containIntrinsicBlockSize = `auto ${height}px`;
      for (const [index, one] of element.querySelectorAll('details').entries())
        one.open = Boolean(unfolded[index]);
    }
    room.replaceWith(...rows.map(({ element }) => element));
    for (const { element, before } of loose) if (!element.isConnected) rows[before]!.element.before(element);
    loose = [];
  }

  const elements = (): readonly HTMLElement[] => rows?.map(({ element }) => element) ?? [room];

  /** Where it begins and ends on the page, with what stands between it and the row above. */
  function ends(): [Element, Element] {
    let first: Element = elements()[0]!;
    for (let above = first.previousElementSibling; above; above = above.previousElementSibling) {
      if (above.matches('.msg, .rows-away')) break;
      first = above;
    }
    return [first, elements().at(-1)!];
  }

  /** Before any of them leaves, so that the page is laid out once. */
  function measure() {
    left = rows!.map(({ element }) => ({
      height: element.getBoundingClientRect().height,
      unfolded: [...element.querySelectorAll('details')].map(({ open }) => open),
    }));
    const [first, last] = ends();
    room.style.blockSize = `${last.getBoundingClientRect().bottom - first.getBoundingClientRect().top}px`;
  }

  /** Answers what ends it, once everything that is bound to one of the rows has gone too. */
  function leave() {
    const leaving = elements();
    const others: typeof loose = [];
    let before = 0;
    for (let one: Element = leaving[0]!; one !== leaving.at(-1); one = one.nextElementSibling!) {
      if (one === leaving[before]) before++;
      else others.push({ element: one, before });
    }
    leaving[0]!.before(room);
    for (const element of leaving) element.remove();
    rows = undefined;
    return () => {
      loose = others.filter(({ element }) => element.isConnected);
      for (const { element } of loose) element.remove();
    };
  }

  return {
    messages,
    /** None while it is away. */
    rows: (): readonly MessageRow[] => rows ?? [],
    /** What stands on the page: the rows, or the room that they will take. */
    elements,
    ends,
    draw,
    measure,
    leave,
  };
}

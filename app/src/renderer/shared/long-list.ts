// Lists of any length, which cost what is seen of them.
//
// `grownList`, `panelRows` and a web screen's `Table` draw rows as they are scrolled to. Draw them only by `show`; a
// row that may not be drawn yet is met by `reach`. A list that is drawn whole has `content-visibility: auto` on its
// rows, with about the height that they will have. What isn't laid out has no `innerText`.
import { replaceRows } from './replace-rows.ts';

/** About what a window shows of ordinary rows. */
export const USUAL_STEP = 20;
/**
 * How far around the part in sight an end counts as near. One that the owner has passed doesn't: below a long list
 * something else may be open, and the list would grow for nothing, all of it.
 */
const BELOW = '0px 300px 300px';
const ABOVE = '300px 300px 0px';
const BESIDE = '300px';

/** Calls `grow` whenever the end of what is drawn comes near the part in sight. */
export function nearEnd(grow: () => void, near = BELOW) {
  function onChange(changes: IntersectionObserverEntry[]) {
    const { isIntersecting, target } = changes.at(-1)!;
    if (isIntersecting && target.isConnected) grow(); // its list may have been drawn anew meanwhile
  }
  const observer = new IntersectionObserver(onChange, {
    rootMargin: near,
    scrollMargin: near,
  } as IntersectionObserverInit);
  return {
    /** Begun anew it also tells of an end that is still in sight. Without one all is drawn. */
    watch(end?: Element | null | false) {
      observer.disconnect();
      if (end) observer.observe(end);
    },
  };
}

export interface GrownList<Item> {
  /** `anew`: another choice of items, which begins with its first rows. */
  show(items: readonly Item[], how?: { anew?: boolean }): void;
  /** The row of this item is drawn, however far down it is. */
  reach(isWanted: (item: Item) => boolean): void;
}

/** A screen reader counts the rows that are still to come too: "3 of 400". */
function tellSize(list: HTMLElement, size: string | null) {
  for (const row of list.children) if (row.ariaSetSize !== size) row.ariaSetSize = size;
}

/** Rows that come above what is read don't move it, as long as its scroller isn't at the very top. */
function leaveTop(list: HTMLElement) {
  let box = list.parentElement;
  while (box && (box.scrollHeight <= box.clientHeight || getComputedStyle(box).overflowY === 'visible'))
    box = box.parentElement;
  if (box) box.scrollTop ||= 1;
}

/** How far a list is drawn. Who builds the whole list anew keeps it, so that the owner stays where they are. */
export const firstRows = (step = USUAL_STEP) => ({ room: step, step, isFromEnd: false, near: BELOW });

/** The same for what grows sideways. */
export const firstColumns = (step = USUAL_STEP) => ({ ...firstRows(step), near: BESIDE });

/** The same for what begins with its last rows, as a conversation does. */
export const lastRows = (step = USUAL_STEP) => ({ ...firstRows(step), isFromEnd: true, near: ABOVE });

/** `draw` gets the first items, and more of them whenever the outermost of their rows comes near. */
export function grownList<Item>(
  list: HTMLElement,
  draw: (items: readonly Item[]) => void,
  drawn = firstRows(),
): GrownList<Item> {
  let all: readonly Item[] = [];
  const end = nearEnd(() => {
    if (drawn.isFromEnd) leaveTop(list);
    drawn.room += drawn.step;
    drawSome();
  }, drawn.near);

  function drawSome() {
    const hasMore = all.length > drawn.room;
    const { room, isFromEnd } = drawn;
    draw(!hasMore ? all : isFromEnd ? all.slice(-room) : all.slice(0, room));
    end.watch(hasMore && (isFromEnd ? list.firstElementChild : list.lastElementChild));
    if (!isFromEnd && list.matches('ul, ol')) tellSize(list, hasMore ? String(all.length) : null);
  }

  return {
    show(items, { anew = false } = {}) {
      if (anew) drawn.room = drawn.step;
      else if (drawn.isFromEnd && all.length) drawn.room += Math.max(0, items.length - all.length); // nothing read goes
      all = items;
      drawSome();
    },
    reach(isWanted) {
      const place = all.findIndex(isWanted);
      const at = drawn.isFromEnd ? all.length - 1 - place : place;
      if (place < 0 || at < drawn.room) return;
      drawn.room = at + drawn.step;
      drawSome();
    },
  };
}

/** The same for a list that stands for one answer: each row is built once. */
export function appendRows<Item>(
  list: HTMLElement,
  items: readonly Item[],
  build: (item: Item) => HTMLElement,
  drawn?: ReturnType<typeof firstRows>,
) {
  let count = 0;
  function draw(shown: readonly Item[]) {
    list.append(...shown.slice(count).map(build));
    count = shown.length;
  }
  grownList(list, draw, drawn).show(items);
  return list;
}

/** For a view that builds its list anew for each answer, each time as far down as the owner has been. */
export function rowsAnew<Item>(
  list: () => HTMLElement,
  build: (item: Item) => HTMLElement,
  drawn = firstRows(),
) {
  return (items: readonly Item[]) => appendRows(list(), items, build, drawn);
}

/** The same with rows that are built anew only when their item has changed: it names all that its row shows. */
export function longList<Item extends { id: string }>(
  list: HTMLElement,
  build: (item: Item) => HTMLElement,
): GrownList<Item> {
  const built = new Map<string, { signature: string; row: HTMLElement }>();

  function rowOf(item: Item) {
    const signature = JSON.stringify(item);
    const known = built.get(item.id);
    if (known?.signature === signature) return known.row;
    const row = build(item);
    row.dataset.id = item.id;
    built.set(item.id, { signature, row });
    return row;
  }

  return grownList<Item>(list, (items) => replaceRows(list, items.map(rowOf), 'id'));
}

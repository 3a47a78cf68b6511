// Lists of any length that only draw what is seen.
//
// `grownList`, `panelRows` and the `Table` of web screens draw rows as they are scrolled into view. Always draw through
// `show`, and call `reach` before using a row that may not be drawn yet. Lists that are drawn completely have
// `content-visibility: auto` on their rows, with an approximate height. Elements out of view have no `innerText`.
import { replaceRows } from './replace-rows.ts';
import { nearnessObserver } from './when-near.ts';

/** About as many rows as a window shows. */
export const USUAL_STEP = 20;
/**
 * How close the end of a list must be to the visible part to draw more rows. A list that grows down or up has no margin
 * on the opposite side, since it mustn't grow once the owner has scrolled past it.
 */
const BELOW = '0px 300px 300px';
const ABOVE = '300px 300px 0px';
const BESIDE = '300px';

/** How many steps of rows the End key adds at first. The number doubles while adding them takes under `QUICK_MS`. */
const STEPS_TO_END = 5;
const QUICK_MS = 150;
/** After the End key, lists keep growing by themselves until none has grown for this long. */
const GROWS_WITHIN_MS = 10_000;

/** Until when the End key keeps lists growing to their real end, unless the owner does something else. */
let goesToEndUntil = 0;
const goesToEnd = () => performance.now() < goesToEndUntil;
const goOnToEnd = () => void (goesToEndUntil = performance.now() + GROWS_WITHIN_MS);

/** Makes lists grow after the End key. Called once by each window that has such lists. */
export function followEndKey() {
  const onInput = (event: Event) => {
    const isEnd = event instanceof KeyboardEvent && event.key === 'End';
    if (isEnd && !(event.target as Element).closest('input, textarea, select, [contenteditable]'))
      goOnToEnd();
    else goesToEndUntil = 0;
  };
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    addEventListener(type, onInput, { capture: true, passive: true });
}

/** When the end of the drawn rows comes close to the visible part, tells `grow` how many steps of rows to add. */
export function nearEnd(grow: (steps: number) => void, near = BELOW) {
  const goesDown = near !== ABOVE && near.includes(' '); // lists that grow sideways have one margin for all sides
  let last: Element | undefined;
  let goesOn = false;
  let stepsToEnd = STEPS_TO_END;
  let grownAt = -Infinity;

  function onChange(changes: IntersectionObserverEntry[]) {
    const { isIntersecting, target } = changes.at(-1)!;
    if (!isIntersecting || !target.isConnected) return; // the list may have been rebuilt meanwhile
    goesOn = goesDown && goesToEnd();
    if (!goesOn) return grow(1);
    goOnToEnd();
    const isQuick = performance.now() - grownAt < QUICK_MS; // includes the time for layout and painting
    stepsToEnd = isQuick ? 2 * stepsToEnd : Math.max(STEPS_TO_END, Math.floor(stepsToEnd / 2));
    grownAt = performance.now();
    grow(stepsToEnd);
  }
  const observer = nearnessObserver(onChange, near);
  return {
    /** Watches `end`, the outermost drawn row. Pass undefined or false if all rows are drawn, null while drawing. */
    watch(end?: Element | null | false) {
      observer.disconnect();
      if (end === null) return;
      if (end) observer.observe(end);
      const box = goesOn && goesToEnd() && scrollerOf(end || last);
      if (box) box.scrollTop = box.scrollHeight;
      goesOn = false;
      last = end || undefined;
    },
  };
}

interface GrownList<Item> {
  /** `anew`: these are other items, as after a search, so the list starts again with its first rows. */
  show(items: readonly Item[], how?: { anew?: boolean }): void;
  /** Makes sure that the row of this item is drawn. */
  reach(isWanted: (item: Item) => boolean): void;
}

/** Tells screen readers the full number of rows, including those not yet drawn: "3 of 400". */
function tellSize(list: HTMLElement, size: string | null) {
  for (const row of list.children) if (row.ariaSetSize !== size) row.ariaSetSize = size;
}

/** Scrolls off the top by a pixel: only then does the browser keep rows in place when others are added above. */
function leaveTop(list: HTMLElement) {
  const box = scrollerOf(list);
  if (box) box.scrollTop ||= 1;
}

/** The nearest box around `part` that scrolls; undefined if everything around it is in sight. */
export function scrollerOf(part?: Element) {
  let box = part?.parentElement;
  while (box && (box.scrollHeight <= box.clientHeight || getComputedStyle(box).overflowY === 'visible'))
    box = box.parentElement;
  return box;
}

/** How many rows are drawn. Keep this object when the list is rebuilt, so that the owner stays at the same place. */
export const firstRows = (step = USUAL_STEP) => ({ room: step, step, isFromEnd: false, near: BELOW });

/** Like `firstRows`, for one of several lists below a sticky bar. Rows up to `height` from the top count as hidden. */
export const rowsBelowBar = (height: number, step = USUAL_STEP) => ({
  ...firstRows(step),
  near: `-${height}px 300px 300px`,
});

/** Like `firstRows`, for a list that grows sideways. */
export const firstColumns = (step = USUAL_STEP) => ({ ...firstRows(step), near: BESIDE });

/** Like `firstRows`, for a list that starts with its last rows, such as a conversation. */
export const lastRows = (step = USUAL_STEP) => ({ ...firstRows(step), isFromEnd: true, near: ABOVE });

/** Draws a long list in steps. `draw` gets the first items, and more as the owner scrolls near their end. */
export function grownList<Item>(
  list: HTMLElement,
  draw: (items: readonly Item[]) => void,
  drawn = firstRows(),
): GrownList<Item> {
  let all: readonly Item[] = [];
  const end = nearEnd((steps) => {
    if (drawn.isFromEnd) leaveTop(list);
    drawn.room += drawn.step * steps;
    drawSome();
  }, drawn.near);

  function drawSome() {
    const hasMore = all.length > drawn.room;
    const { room, isFromEnd } = drawn;
    draw(!hasMore ? all : isFromEnd ? all.slice(-room) : all.slice(0, room));
    end.watch(hasMore && (isFromEnd ? list.firstElementChild : list.lastElementChild));
    if (!isFromEnd && list.matches('ul, ol, [role=listbox]'))
      tellSize(list, hasMore ? String(all.length) : null);
  }

  return {
    show(items, { anew = false } = {}) {
      if (anew) drawn.room = drawn.step;
      // the list grows by the number of new items, so that the rows that are already drawn stay
      else if (drawn.isFromEnd && all.length) drawn.room += Math.max(0, items.length - all.length);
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

/** Fills a list whose items never change, so each row is built only once. */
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

/**
 * Returns a function that builds the list anew from other items, with as many rows as were drawn before. `search` is
 * the text by which the items were found: with another text, the list starts again with its first rows.
 */
export function rowsAnew<Item>(
  list: () => HTMLElement,
  build: (item: Item) => HTMLElement,
  drawn = firstRows(),
) {
  let searched = '';
  return (items: readonly Item[], search = '') => {
    if (search !== searched) drawn.room = drawn.step;
    searched = search;
    return appendRows(list(), items, build, drawn);
  };
}

/** Rebuilds a row only when its item has changed, so the item must contain everything that its row shows. */
export function longList<Item extends { id: string }>(
  list: HTMLElement,
  build: (item: Item) => HTMLElement,
): GrownList<Item> {
  const built = new Map<string, { signature: string; row: HTMLElement }>();

  function rowOf(item: Item, id: string) {
    const signature = JSON.stringify(item);
    const known = built.get(id);
    if (known?.signature === signature) return known.row;
    const row = build(item);
    row.dataset.id = id;
    built.set(id, { signature, row });
    return row;
  }

  /** Items that share an id still get a row each: some of the platform's lists have no unique ids. */
  function rowsOf(items: readonly Item[]) {
    const counts = new Map<string, number>();
    return items.map((item) => {
      const before = counts.get(item.id) ?? 0;
      counts.set(item.id, before + 1);
      return rowOf(item, before ? `${item.id}#${before}` : item.id);
    });
  }

  return grownList<Item>(list, (items) => replaceRows(list, rowsOf(items), 'id'));
}

// Lists of any length, which cost what is seen of them.
import { replaceRows } from './replace-rows.ts';

/** About what a window shows of ordinary rows. */
const USUAL_STEP = 20;
const NEAR = '300px';

export interface GrownList<Item> {
  /** `anew`: another choice of items, which begins with its first rows. */
  show(items: readonly Item[], how?: { anew?: boolean }): void;
  /** The row of this item is drawn, however far down it is. */
  reach(isWanted: (item: Item) => boolean): void;
}

/** How far a list is drawn. Who builds the whole list anew keeps it, so that the owner stays where they are. */
export const firstRows = (step = USUAL_STEP) => ({ room: step, step });

/** `draw` gets the first items, and more of them whenever the last of their rows comes near. */
export function grownList<Item>(
  list: HTMLElement,
  draw: (items: readonly Item[]) => void,
  drawn = firstRows(),
): GrownList<Item> {
  let all: readonly Item[] = [];
  let end: IntersectionObserver | undefined;

  function drawSome() {
    end?.disconnect();
    draw(all.length > drawn.room ? all.slice(0, drawn.room) : all);
    if (all.length <= drawn.room || !list.lastElementChild) return;
    end ??= new IntersectionObserver(
      (changes) => {
        if (!changes.at(-1)!.isIntersecting) return;
        drawn.room += drawn.step;
        drawSome();
      },
      { rootMargin: NEAR, scrollMargin: NEAR } as IntersectionObserverInit,
    );
    end.observe(list.lastElementChild); // anew, so that it also tells of an end that is still in sight
  }

  return {
    show(items, { anew = false } = {}) {
      all = items;
      if (anew) drawn.room = drawn.step;
      drawSome();
    },
    reach(isWanted) {
      const at = all.findIndex(isWanted);
      if (at < drawn.room) return;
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

import type { SteadyRows } from './steady-rows.ts';
import { replaceRows } from './replace-rows.ts';

export interface LiveRow<Item> {
  row: HTMLElement;
  /** Updates all that can change, even an agent's name or a relative time. Left out if a row never changes. */
  update?(item: Item): void;
}

export interface RowsById<Item> {
  /** Shows exactly these items. A removed row passes its focus to the next one, or else to `lastResort`. */
  show(items: readonly Item[]): void;
  /** Updates existing rows without adding or removing any. Returns how many items have no row. */
  updateShown(items: readonly Item[]): number;
}

/**
 * A list that keeps the row element of each item when the item changes, so that the focus stays. If `places` is given,
 * removed rows keep their place while the owner is clicking.
 */
export function rowsById<Item extends { id: string }>(
  list: HTMLElement,
  build: (item: Item) => LiveRow<Item>,
  lastResort?: HTMLElement,
  places?: SteadyRows,
): RowsById<Item> {
  let shown = new Map<string, LiveRow<Item>>();

  function updateShown(items: readonly Item[]) {
    for (const item of items) shown.get(item.id)?.update?.(item);
    return items.filter(({ id }) => !shown.has(id)).length;
  }

  function show(items: readonly Item[]) {
    updateShown(items);
    const focusAt = [...list.children].findIndex((row) => row.contains(document.activeElement));
    shown = new Map(items.map((item) => [item.id, shown.get(item.id) ?? build(item)]));
    const live = [...shown].map(([id, { row }]) => {
      if (row.dataset.id !== id) row.dataset.id = id;
      return row;
    });
    const rows = places?.rowsFor(list, live) ?? live;
    replaceRows(list, rows, 'id');
    const { activeElement } = document;
    if (focusAt < 0 || (list.contains(activeElement) && !activeElement?.closest('[inert]'))) return;
    const heir = rows.slice(focusAt).find(({ inert }) => !inert) ?? live.at(-1) ?? lastResort;
    heir?.focus({ preventScroll: true });
  }

  return { show, updateShown };
}

/** Like `rowsById`, but `update` is also called right after a row is built, so that `update` alone draws the row. */
export const liveRows = <Item extends { id: string }>(
  list: HTMLElement,
  build: (item: Item) => LiveRow<Item>,
  lastResort?: HTMLElement,
) =>
  rowsById<Item>(
    list,
    (item) => {
      const made = build(item);
      made.update?.(item);
      return made;
    },
    lastResort,
  );

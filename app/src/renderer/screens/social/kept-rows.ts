import { rowsById, type LiveRow, type RowsById } from '../../shared/rows-by-id.ts';

/** Like `rowsById`, but `update` is also called right after a row is built, so that `update` alone draws the row. */
export const keptRows = <Item extends { id: string }>(
  list: HTMLElement,
  build: (item: Item) => LiveRow<Item>,
  lastResort?: HTMLElement,
): RowsById<Item> =>
  rowsById(
    list,
    (item) => {
      const made = build(item);
      made.update?.(item);
      return made;
    },
    lastResort,
  );

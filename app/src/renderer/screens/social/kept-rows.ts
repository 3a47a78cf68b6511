import { rowsById, type LiveRow, type RowsById } from '../../shared/rows-by-id.ts';

/** `rowsById` for rows that only `update` draws: it is called once for each new row, too. */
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

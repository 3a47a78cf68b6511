// Sorts the rows of a table. Empty values come last in both directions, and rows with equal values keep their order.

export interface TableSort {
  /** The id of a column. */
  key: string;
  direction: 'asc' | 'desc';
}

/** The sorting after a click on a column's heading: ascending first, then descending. */
export const nextSort = (column: string, sort?: TableSort): TableSort => ({
  key: column,
  direction: sort?.key === column && sort.direction === 'asc' ? 'desc' : 'asc',
});

const isEmpty = (value: unknown) =>
  value === null || value === undefined || value === '' || (typeof value === 'number' && !isFinite(value));

/** Sorts numbers by value, all else as people sort text ("item 2" before "item 10"), and puts empty values last. */
export function sortRows<Row>(
  rows: Row[],
  valueOf: (row: Row) => unknown,
  direction: TableSort['direction'],
  lang: string,
): Row[] {
  const collator = new Intl.Collator(lang, { numeric: true, sensitivity: 'base' });
  const compare = (one: unknown, other: unknown) =>
    typeof one === 'number' && typeof other === 'number'
      ? one - other
      : collator.compare(String(one), String(other));
  const valued = rows.map((row) => ({ row, value: valueOf(row) }));
  valued.sort((one, other) => {
    const [hasNone, otherHasNone] = [isEmpty(one.value), isEmpty(other.value)];
    if (hasNone || otherHasNone) return Number(hasNone) - Number(otherHasNone);
    return direction === 'asc' ? compare(one.value, other.value) : compare(other.value, one.value);
  });
  return valued.map(({ row }) => row);
}

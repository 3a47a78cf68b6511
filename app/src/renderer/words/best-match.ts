import { searchable } from './searchable.ts';

/** How well a name matches the search text: 0 is best, 4 if only other text of the row matches, such as its details. */
function rankOf(name: string, query: string): number {
  const plain = searchable(name).trim();
  const steps = [
    plain === query,
    plain.startsWith(query),
    plain.includes(` ${query}`),
    plain.includes(query),
  ];
  return [...steps, true].indexOf(true);
}

/**
 * Puts the group with the best match first, and the best matches first in each group, since Enter opens the first row.
 * Equally good matches keep their order. Without a search text, nothing moves.
 */
export function bestMatchFirst<Row, Group extends object>(
  groups: readonly (Group & { rows: readonly Row[] })[],
  searchText: string,
  nameOf: (row: Row) => string,
): (Group & { rows: Row[] })[] {
  const query = searchable(searchText).trim();
  const rank = (row: Row) => rankOf(nameOf(row), query);
  const byRank = (one: Row, other: Row) => rank(one) - rank(other);
  return groups
    .map((group) => ({ ...group, rows: group.rows.toSorted(byRank) }))
    .filter(({ rows }) => rows.length)
    .sort((one, other) => byRank(one.rows[0]!, other.rows[0]!));
}

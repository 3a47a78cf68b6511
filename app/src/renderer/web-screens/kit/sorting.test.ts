import { expect, test } from 'vitest';
import { nextSort, sortRows } from './sorting.ts';

const sorted = (values: unknown[], direction: 'asc' | 'desc') =>
  sortRows(values, (value) => value, direction, 'en');

test('empty values come last in both directions, and ties stay as they came', () => {
  expect(sorted(['b', '', 'A', 'a'], 'asc')).toEqual(['A', 'a', 'b', '']);
  expect(sorted(['b', '', 'A', 'a'], 'desc')).toEqual(['b', 'A', 'a', '']);
  expect(sorted([10, 9, NaN], 'asc')).toEqual([9, 10, NaN]);
  expect(sorted([10, NaN, 9], 'desc')).toEqual([10, 9, NaN]);
  expect(sorted(['item 10', undefined, 'item 2'], 'asc')).toEqual(['item 2', 'item 10', undefined]);
});

test('a column sorts up, then down, then up again', () => {
  const first = nextSort('name');
  const second = nextSort('name', first);
  expect(
    [first, second, nextSort('name', second), nextSort('date', second)].map((sort) => sort.direction),
  ).toEqual(['asc', 'desc', 'asc', 'asc']);
});

import { expect, test } from 'vitest';
import { moved, slideIds } from './slide-order.ts';

test('slides keep their saved order, and one moves to the place of another', () => {
  const versions = ['a', 'c', 'd'].map((id) => ({ id }));
  expect(slideIds(['c', 'b', 'a'], versions)).toEqual(['c', 'a']);
  expect(slideIds([], versions)).toEqual(['a', 'c', 'd']);
  expect(slideIds(['b'], versions)).toEqual([]);
  expect(moved(['a', 'b', 'c'], 2, 0)).toEqual(['c', 'a', 'b']);
  expect(moved(['a', 'b', 'c'], 0, 1)).toEqual(['b', 'a', 'c']);
});

import { expect, test } from 'vitest';
import { withPlaces } from './held-places.ts';

test('a row that has gone keeps its place, one that stays is the fresh one, and a new one comes last', () => {
  const row = (id: string, state = '') => ({ id, state });
  const before = [row('a'), row('b'), row('c')];
  const { rows, gone } = withPlaces(before, [row('n'), row('b', 'new'), row('c')], ({ id }) => id);
  expect(rows).toEqual([row('a'), row('b', 'new'), row('c'), row('n')]);
  expect([...gone]).toEqual(['a']);
});

import { expect, test } from 'vitest';
import { clampSize, growsBy } from './grip-sizes.ts';

test('a size keeps to its limits in whole pixels, and the least one wins where there is no room', () => {
  expect([100, 412.6, 2000].map((size) => clampSize(size, { min: 300, max: 960 }))).toEqual([300, 413, 960]);
  expect(clampSize(440, { min: 300, max: 256 })).toBe(300);
});

test('moving an edge away from its element makes that larger, in both directions of writing', () => {
  const edges = ['start', 'end', 'bottom'] as const;
  expect(edges.map((edge) => growsBy(edge, false))).toEqual([-1, 1, 1]);
  expect(edges.map((edge) => growsBy(edge, true))).toEqual([1, -1, 1]);
});

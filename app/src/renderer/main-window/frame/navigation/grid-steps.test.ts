import { expect, test } from 'vitest';
import { stepInGrid } from './grid-steps.ts';

const lines = [['a', 'b'], ['c'], ['d', 'e']];

test.each([
  ['b', 'ArrowDown', false, 'c'],
  ['e', 'ArrowDown', false, 'b'],
  ['a', 'ArrowUp', false, 'd'],
  ['b', 'ArrowRight', false, 'c'],
  ['b', 'ArrowRight', true, 'a'],
  ['a', 'ArrowLeft', false, 'e'],
  ['e', 'ArrowLeft', true, 'a'],
  ['c', 'Home', true, 'a'],
  ['c', 'End', true, 'e'],
  ['c', 'Enter', false, undefined],
])('from %s, %s (right to left: %s) leads to %s', (from, key, rtl, to) => {
  expect(stepInGrid(lines, from, key, rtl)).toBe(to);
});

import { expect, test } from 'vitest';
import { gridFor } from './grid.ts';

test.each([
  [2, 1000, 800, { columns: 2, width: 460 }],
  [1, 2000, 1400, { columns: 1, width: 560 }],
  [7, 620, 400, { columns: 2, width: 270 }],
  [3, 280, 500, { columns: 1, width: 224 }],
])('%d tiles on a stage of %d × %d', (tiles, width, height, grid) => {
  expect(gridFor(tiles, width, height)).toEqual(grid);
});

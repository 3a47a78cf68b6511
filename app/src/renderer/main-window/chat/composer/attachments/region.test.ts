import { expect, test } from 'vitest';
import { partOfPicture, spanned } from './region.ts';

const screen = { width: 1920, height: 1080 };
const [topLeft, bottomRight] = [
  { x: 10, y: 20 },
  { x: 110, y: 71 },
];

test.each([
  ['down', topLeft, bottomRight, { x: 20, y: 40, width: 200, height: 102 }],
  ['up', bottomRight, topLeft, { x: 20, y: 40, width: 200, height: 102 }],
  ['that is too narrow', topLeft, { x: 22, y: 220 }, { x: 0, y: 0, ...screen }],
])('a drag %s over a picture shown at half its size', (_, from, to, part) => {
  expect(partOfPicture(spanned(from, to), 960, screen)).toEqual(part);
});

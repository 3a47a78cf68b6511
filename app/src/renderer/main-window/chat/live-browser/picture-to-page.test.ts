import { expect, test } from 'vitest';
import { frameToPage } from './picture-to-page.ts';

const page = { width: 1280, height: 800 };
const tall = { x: 10, y: 20, width: 640, height: 600 };
const wide = { x: 10, y: 20, width: 1000, height: 200 };

test.each([
  ['bars above and below', tall, page, 320, 150, { x: 640, y: 100 }],
  ['the last corner', tall, page, 640, 500, { x: 1280, y: 800 }],
  ['on the upper bar', tall, page, 320, 50, undefined],
  ['bars at the sides', wide, page, 341, 1, { x: 4, y: 4 }],
  ['on the far bar', wide, page, 661, 100, undefined],
  ['no picture yet', tall, { width: 0, height: 0 }, 320, 300, undefined],
])('%s', (_case, box, picture, x, y, point) => {
  expect(frameToPage({ x: box.x + x, y: box.y + y }, box, picture)).toEqual(point);
});

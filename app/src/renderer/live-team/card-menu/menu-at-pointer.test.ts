import { expect, test } from 'vitest';
import { menuAtPointer } from './menu-at-pointer.ts';

const menu = { width: 200, height: 300 };
const room = { width: 1000, height: 700 };

test.each([
  ['beside the pointer', { x: 100, y: 100 }, false, { x: 100, y: 100 }],
  ['on its other side at the edges', { x: 900, y: 600 }, false, { x: 700, y: 300 }],
  ['to the left where text runs from the right', { x: 500, y: 100 }, true, { x: 300, y: 100 }],
  ['but not out of the window', { x: 100, y: 695 }, true, { x: 100, y: 392 }],
])('a menu stands %s', (_where, at, rtl, place) => {
  expect(menuAtPointer(menu, at, { ...room, rtl })).toEqual(place);
});

import { expect, test } from 'vitest';
import { placeMenu } from './menu-place.ts';

test.each([
  ['below, at the start', { x: 300, y: 100 }, false, {}, { x: 300, y: 122 }],
  ['at the right edge of a right-to-left anchor', { x: 300, y: 100 }, true, {}, { x: 140, y: 122 }],
  ['at the end', { x: 300, y: 100 }, false, { align: 'end' }, { x: 140, y: 122 }],
  ['above, near the bottom', { x: 300, y: 500 }, false, {}, { x: 300, y: 198 }],
  ['below after all, without room above', { x: 300, y: 100 }, false, { side: 'above' }, { x: 300, y: 122 }],
  ['inside the window, without room on any side', { x: 880, y: 290 }, false, {}, { x: 692, y: 8 }],
] as const)('a menu stands %s', (_, at, rtl, placing, expected) => {
  const anchor = { ...at, width: 40, height: 20 };
  expect(placeMenu({ width: 200, height: 300 }, anchor, { width: 900, height: 600, rtl }, placing)).toEqual(
    expected,
  );
});

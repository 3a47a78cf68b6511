import { expect, test } from 'vitest';
import { newTimes } from './trying.ts';

const day = [540, 570, 600, 660];

test.each<[string, number[], number[], number[]]>([
  ['a clock, and a session that ends', [631, 900], [632, 897], []],
  ['a session that lasts longer again', [631, 720], [631, 900], []],
  ['the hours of another day', [631, ...day], [631, ...day.map((time) => time + 15)], [555, 585, 615, 675]],
  ['more hours than before', [631, 540], [631, 540, 570, 600], [570, 600]],
  ['later hours of the same day', [540, 570, 600], [570, 600, 630], [630]],
  ['fewer hours', [631, ...day], [631, 570, 660], []],
  ['another order', [631, ...day], [631, ...day.toReversed()], []],
])('%s, three seconds later', (_what, before, after, expected) => {
  expect(newTimes({ times: before, at: 0 }, { times: after, at: 3000 })).toEqual(expected);
});

import { expect, test } from 'vitest';
import { makeReplayMarks } from './replay-marks.ts';

test('marks add up, leave earlier answers as they were, and keep only the newest ids and runs', () => {
  const marks = makeReplayMarks();
  marks.remember('long', new Set(['first']));
  const before = marks.of('long');
  for (let run = 0; run < 63; run++) marks.remember(`${run}`, new Set(['a']));
  marks.remember('long', new Set(['second']));
  marks.remember('one too many', new Set(['a']));
  expect([[...before], [...marks.of('long')]]).toEqual([['first'], ['first', 'second']]);
  expect([marks.of('0').size, marks.of('1').size]).toEqual([0, 1]);

  marks.remember('long', new Set(Array.from({ length: 4999 }, (_, index) => `${index}`)));
  expect([marks.of('long').size, marks.of('long').has('4998')]).toEqual([2500, true]);
});

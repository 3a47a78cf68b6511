import { expect, test } from 'vitest';
import { atempoChain, autoFit, fitFilter, gradeChain } from './picture-filters.ts';
import { keepSegments, sceneStarts, subtractRanges } from './timeline.ts';

test('which parts of a source are kept', () => {
  expect(
    subtractRanges(0, 10, [
      { from: 3, to: 6 },
      { from: 2, to: 4 },
    ]),
  ).toEqual([
    [0, 2],
    [6, 10],
  ]);
  expect(subtractRanges(0, 10, [{ from: 0, to: 11 }])).toEqual([]);
  const quiet = (to: number, keep?: number) =>
    keepSegments({ duration: 10, silences: [{ from: 2, to }], keep });
  expect(quiet(3)).toEqual([
    [0, 2.12],
    [2.88, 10],
  ]);
  expect(quiet(2.3)).toEqual([[0, 10]]);
  expect(quiet(2.05, 0)).toEqual([[0, 10]]);
  const cuts = [
    { from: 0.05, to: 1 },
    { from: 1.08, to: 3 },
  ];
  expect(keepSegments({ duration: 4, outPoint: 9, cuts })).toEqual([
    [1, 1.08],
    [3, 4],
  ]);
  expect(keepSegments({ duration: 4, inPoint: 4 })).toEqual([]);
});

test('a transition lets scenes begin earlier', () => {
  expect(sceneStarts([5, 5, 5], 0.5)).toEqual({ starts: [0, 4.5, 9], total: 14 });
});

test('a source of another shape is not cropped', () => {
  expect([autoFit(1920, 1080, 1080, 1920), autoFit(1080, 1350, 1080, 1920), autoFit(0, 0, 9, 16)]).toEqual([
    'blur',
    'cover',
    'cover',
  ]);
  expect(fitFilter('', 1080, 1920, 'a', 'b', 0)).toContain('crop=1080:1920:(iw-1080)*0:(ih-1920)/2');
});

test.each([
  [undefined, 'eq=contrast=1.03:saturation=1.06:brightness=0:gamma=1'],
  ['sepia', 'eq=contrast=1.03:saturation=1.06:brightness=0:gamma=1'],
  ['none', ''],
  [{}, ''],
  [{ sharpen: true }, 'unsharp=5:5:0.45:5:5:0'],
  [{ preset: 'warm', warmth: 0 }, 'eq=contrast=1.04:saturation=1.08:brightness=0.01:gamma=1'],
  [{ preset: 'bw', contrast: 5 }, 'eq=contrast=2:saturation=0:brightness=0:gamma=1'],
  [{ warmth: 0.05 }, 'colorbalance=rs=0.05:bs=-0.05:rm=0.03:bm=-0.03'],
  [{ contrast: '1,movie=x' }, ''],
])('the grade %j', (grade, chain) => {
  expect(gradeChain(grade)).toBe(chain);
});

test('a speed is spread over several filters', () => {
  expect([4, 3, 0.3, 1.25, 1].map(atempoChain)).toEqual([
    'atempo=2,atempo=2',
    'atempo=2,atempo=1.5',
    'atempo=0.5,atempo=0.6',
    'atempo=1.25',
    '',
  ]);
});

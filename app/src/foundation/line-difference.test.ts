import { expect, test } from 'vitest';
import { diffLines, diffText } from './line-difference.ts';

const numbered = (count: number, changed: (line: number) => boolean = () => false) =>
  Array.from({ length: count }, (_, index) => `${changed(index + 1) ? 'new' : ''}${index + 1}`).join('\n');

test.each([
  ['a\r\nb\r\n', 'a\nb', ''],
  [undefined, 'a\nb\n', '@@ line 1 @@\n+a\n+b'],
  ['a\nb', '', '@@ line 1 @@\n-a\n-b'],
  ['a\nb', 'b\na', '@@ line 1 @@\n-a\n b\n+a'],
  [numbered(10), numbered(10, (line) => line === 5), '@@ line 2 @@\n 2\n 3\n 4\n-5\n+new5\n 6\n 7\n 8'],
])('%j against %j', (before, after, text) => {
  expect(diffText(diffLines(before, after))).toBe(text);
});

test.each([
  [12, [16]],
  [13, [8, 8]],
  [4000, [8, 8]],
])('changes at lines 5 and %i make hunks of %j rows', (second, sizes) => {
  const after = numbered(5000, (line) => line === 5 || line === second);
  expect(diffLines(numbered(5000), after).hunks.map(({ lines }) => lines.length)).toEqual(sizes);
});

test('beyond the bound the middle is removed and added whole, and its text is cut', () => {
  const after = numbered(1000, (line) => line !== 500);
  const diff = diffLines(numbered(1000), after);
  expect(diff.hunks[0]?.lines.map(({ t }) => t).join('')).toBe('-'.repeat(1000) + '+'.repeat(1000));
  expect(diffText(diff, 15)).toBe('@@ line 1 @@\n-1\n…');
});

test('the rows of any two texts give both back, each line under its number', () => {
  let seed = 1;
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  const someLines = () => Array.from({ length: random(12) }, () => 'abc'.charAt(random(3)));
  for (let round = 0; round < 500; round++) {
    const [a, b] = [['old', ...someLines()], someLines()];
    const rows = diffLines(a.join('\n'), b.join('\n'), 99).hunks.flatMap(({ lines }) => lines);
    expect(rows.flatMap(({ o, text }) => (o ? [[o - 1, text]] : []))).toEqual([...a.entries()]);
    expect(rows.flatMap(({ n, text }) => (n ? [[n - 1, text]] : []))).toEqual([...b.entries()]);
  }
});

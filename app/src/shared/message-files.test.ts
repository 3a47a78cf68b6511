import { expect, test } from 'vitest';
import { attBlock, attSplit, sayText } from './message-files.ts';

test('a message with files splits into its words and its files again', () => {
  const files = [
    { kind: 'image', name: 'shelf "new"\nfront.png', text: 'A shelf' },
    { kind: 'file', name: 'prices.pdf', text: 'Rye 4.20\n\nOat 3.10' },
    { kind: 'video', name: 'tour.mp4', text: 'A walk' },
  ] as const;
  const blocks = files.map(attBlock).join('\n\n');
  const named = files.map(({ kind, name }) => ({ kind, name: name.replace(/["\n]+/g, ' ') }));
  expect(attSplit(`Order these\n\n${blocks}`)).toEqual({ words: 'Order these', files: named });
  expect(attSplit(blocks)).toEqual({ words: '', files: named });
  expect(sayText(blocks)).toBe('shelf  new front.png, prices.pdf, tour.mp4');
});

test('words without a block stay as they are, also beside a head that no blank line sets apart', () => {
  for (const words of [' as written \n', `See\n${attBlock({ kind: 'file', name: 'a', text: 'b' })}`])
    expect(attSplit(words)).toEqual({ words, files: [] });
});

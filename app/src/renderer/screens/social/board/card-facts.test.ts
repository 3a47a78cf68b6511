import { expect, test } from 'vitest';
import { readItem } from '../records.ts';
import { byRating, columnOf, cardStatus } from './card-facts.ts';

const current_version = { number: 1 };

test.each<[object, string | undefined]>([
  [{ stage: 'idea', rating: 3, open_comments: 2 }, '★★★'],
  [{ stage: 'idea', open_comments: 2 }, undefined],
  [{ stage: 'review', open_comments: 1, addressed_comments: 4 }, '1 open comment'],
  [{ stage: 'review', open_comments: 2, addressed_comments: 1 }, '2 open comments'],
  [{ stage: 'review', addressed_comments: 2 }, '2 to check'],
  [{ stage: 'production' }, 'Waiting for version 1'],
  [{ stage: 'production', current_version }, undefined],
  [{ stage: 'review', version_count: 1, current_version }, 'New'],
  [{ stage: 'review', version_count: 2, current_version }, undefined],
])('a card for %o says %s', (item, text) => expect(cardStatus(readItem(item))?.text).toBe(text));

test('a measured item stays with the published ones, an archived one is on no column', () => {
  expect(['measured', 'archived', 'review', 'later'].map((stage) => columnOf({ stage }))).toEqual([
    ...['published', undefined, 'review', undefined],
  ]);
});

test('no rating is the lowest, and the latest change comes first among equals', () => {
  const items = [
    { id: 'new', updated_at: '2026-03' },
    { id: 'two', rating: 2, updated_at: '2026-01' },
    { id: 'old', updated_at: '2026-01' },
    { id: 'five', rating: 5, updated_at: '2025-01' },
  ].map(readItem);
  expect(byRating(items).map(({ id }) => id)).toEqual(['five', 'two', 'new', 'old']);
});

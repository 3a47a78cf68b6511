import { expect, test } from 'vitest';
import { readReview } from '../library/record.ts';
import type { Result } from '../model/result.ts';
import { canCompare, entriesOf, foundIn, noFilter, titleOf } from './desk-entries.ts';

const result = (key: string, kind: Result['kind'], title = '') =>
  ({ url: `https://home.test/${key}`, key, kind, title }) as Result;
const reviews = new Map([
  ['cake', readReview({ title: 'Spring cake', collection: 'Menu', favorite: true })],
  ['film', readReview({ notes: 'too LONG' })],
]);
const entries = entriesOf(
  [result('cake', 'image', 'genimg 1'), result('film', 'video'), result('logo', 'image', 'Logo')],
  reviews,
  [],
);

test.each([
  [{}, ['/cake', '/film', '/logo']],
  [{ query: ' spring ' }, ['/cake']],
  [{ query: 'GENIMG' }, ['/cake']],
  [{ query: 'long' }, ['/film']],
  [{ kind: 'image' }, ['/cake', '/logo']],
  [{ kind: 'image', favorite: true }, ['/cake']],
  [{ collection: 'Menu', kind: 'video' }, []],
])('%j finds %j', (filter, ids) =>
  expect([...foundIn(entries, { ...noFilter(), ...filter })]).toEqual(
    ids.map((id) => `https://home.test${id}`),
  ),
);

test('the owner’s own title counts, and only two pictures are compared', () => {
  expect(entries.map(titleOf)).toEqual(['Spring cake', 'Video', 'Logo']);
  const [cake, film, logo] = entries as [(typeof entries)[0], (typeof entries)[0], (typeof entries)[0]];
  expect([[cake, logo], [cake, film], [cake], [cake, logo, film]].map(canCompare)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

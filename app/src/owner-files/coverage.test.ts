import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { coverage } from './coverage.ts';
import { survey } from './folder-survey.ts';

test.each([
  ['a drawing', 'a compiler’s cache', { 'small/CACHEDIR.TAG': 'a cache', saved: 'a gear' }],
  ['a shop’s database', 'its folder', { 'small/photo': 'a', saved: 'SQLite format 3\0'.padEnd(512, '\0') }],
])('%s is saved although %s has more small files than fit', async (_, __, owners) => {
  const folder = makeFolder(owners);
  const found = await survey(folder);
  const [small] = found.files.filter(({ rel }) => rel !== 'saved');
  for (let count = 0; count < 20_000; count++)
    found.files.push({ ...small!, rel: `small/0/${count}`, size: 1 });
  const { files, uncovered } = await coverage(found, { from: folder, into: folder });
  expect(files.map(({ rel }) => rel)).toContain('saved');
  expect(uncovered).toHaveLength(2);
});

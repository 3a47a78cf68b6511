import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { coverage } from './coverage.ts';
import { survey } from './folder-survey.ts';

test('a drawing is saved although a compiler’s cache has more small files than fit', async () => {
  const folder = makeFolder({ 'ccache/CACHEDIR.TAG': 'a cache', drawing: 'a gear, as large as all others' });
  const found = await survey(folder);
  const [tag] = found.files.filter(({ rel }) => rel !== 'drawing');
  const cached = Array.from({ length: 20_000 }, (_, count) => ({
    ...tag!,
    rel: `ccache/0/${count}`,
    size: 1,
  }));
  found.files.push(...cached);
  const { files, uncovered } = await coverage(found, { from: folder, into: folder });
  expect(files.map(({ rel }) => rel)).toContain('drawing');
  expect(uncovered).toHaveLength(2);
});

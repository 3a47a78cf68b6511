import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fillFolder } from '../../../tests/support/folders.ts';
import { makePlace, talk } from '../../../tests/support/work-place.ts';
import { addRule, setMode } from '../permissions/policy-changes.ts';
import { openCopy } from './private-copy.ts';
import { brief, NOTES } from './work-brief.ts';
import { chooseFiles, leave } from './work-places.ts';

const numbered = (count: number, name: (index: number) => string, text = '') =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [name(index), text]));

test('a small folder is told with its notes, its guide and its short texts', async () => {
  const { folder, at } = await makePlace({
    [NOTES]: 'n'.repeat(6001),
    '.git/HEAD': '',
    '.env': 'SECRET=1',
    'readme.md': '\uFEFFThe bakery',
    'Prices.CSV': 'a\r\nb',
    'empty.txt': '',
    'latin.txt': Uint8Array.of(0xe9),
    'logo.png': 'no text by its name',
    'link.txt': { link: 'Prices.CSV' },
    'node_modules/x.js': 'x',
    'z/b/c/deep.md': 'deep',
    'z/b/c/d/deeper.md': 'too deep',
    'z/near.md': 'near',
  });
  expect(await brief(talk)).toStrictEqual({
    path: folder,
    entries: [
      'node_modules/',
      'z/',
      '.env',
      'empty.txt',
      'latin.txt',
      'link.txt',
      'logo.png',
      'Prices.CSV',
      'readme.md',
    ],
    total: 9,
    git: true,
    notes_path: at(NOTES),
    notes: `${'n'.repeat(6000)}\n…`,
    guide: 'README.md',
    guide_text: 'The bakery',
    inside: ['z/near.md', 'z/b/c/deep.md'],
    texts: [
      { path: 'Prices.CSV', text: 'a\nb' },
      { path: 'z/near.md', text: 'near' },
      { path: 'z/b/c/deep.md', text: 'deep' },
    ],
  });
});

test('the texts share one budget, and a folder that is not small is only listed', async () => {
  const lengths = { a: 5000, b: 4000, c: 4000, d: 4000, e: 3000, f: 2000 };
  const texts = Object.entries(lengths).map(([name, length]) => [`${name}.md`, 'x'.repeat(length)]);
  const { folder } = await makePlace({ ...Object.fromEntries(texts), ...numbered(54, (n) => `sub/${n}`) });
  expect((await brief(talk))?.texts?.map(({ path }) => path)).toEqual(['b.md', 'c.md', 'd.md', 'f.md']);

  fillFolder(folder, { 'sub/one more': '', ...numbered(80, (n) => `.${n}`) });
  const large = await brief(talk);
  expect([large?.entries?.length, large?.total, large?.inside, large?.texts]).toEqual([
    80,
    87,
    undefined,
    undefined,
  ]);
});

test('no text travels that the agent would have to ask for, and none from outside the folder', async () => {
  const { computer, at } = await makePlace({
    'AGENTS.md': 'guide',
    'README.md': 'open',
    'wages.csv': 'closed',
  });
  computer.link(`my work/${NOTES}`, computer.file('diary.txt', 'private'));
  addRule({ effect: 'ask', kind: 'read_file', pattern: at('wages.csv') });
  addRule({ effect: 'deny', kind: 'read_file', pattern: at('AGENTS.md') });
  for (const mode of ['ask', 'bypass']) {
    setMode(mode);
    const texts = [{ path: 'README.md', text: 'open' }];
    expect(await brief(talk)).toMatchObject({ notes: '', guide: 'AGENTS.md', guide_text: '', texts });
  }
});

test('a copy that is being made is waited for; a folder that is gone, files alone and no place are reported as such', async () => {
  const { computer, folder } = await makePlace({ 'a.md': 'a' });
  const [{ path }, told] = await Promise.all([openCopy(talk), brief(talk)]);
  expect(told).toMatchObject({ path, copy_of: folder, texts: [{ path: 'a.md', text: 'a' }] });
  rmSync(path, { recursive: true });
  expect(await brief(talk)).toStrictEqual({ path, missing: true });

  const other = { ...talk, conversation: 'other' };
  await chooseFiles(other, [computer.file('list.txt')]);
  expect(await brief(other)).toStrictEqual({
    path: '',
    files: [{ path: computer.at('list.txt'), missing: false }],
  });
  await leave(other);
  expect(await brief(other)).toBeNull();
});

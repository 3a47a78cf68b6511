import { symlinkSync, truncateSync, utimesSync } from 'node:fs';
import { dirname, relative } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder, type FolderMap } from '../../../../tests/support/folders.ts';
import { openFiles } from '../../../../tests/support/practice-files.ts';
import { addRule } from '../../permissions/policy-changes.ts';
import { protectProfile } from '../../permissions/protected-places.ts';
import { findByName } from './find-files.ts';
import { fileNamePattern, type Walk } from './folder-walk.ts';
import { searchInFiles } from './search-text.ts';
import { withinApproval } from './within-approval.ts';

function walkOf(files: FolderMap, signal = new AbortController().signal): Walk {
  const root = makeFolder(files);
  const all = (places: string[]) => new Set(places);
  return { root, place: root, signal, openFolders: all, openFiles: all };
}

function namesIn(result: unknown): string[] {
  const { root, matches }: { root: string; matches: { path: string }[] } = Object(result);
  return matches.map(({ path }) => relative(root, path));
}

test.each([
  ['', 'any', true],
  [' report ', 'Q3 Report.pdf', true],
  ['*.pdf', 'A.PDF', true],
  ['*.pdf', 'a.pdf.bak', false],
  ['?.txt', 'ab.txt', false],
  ['[a]+.*', '[a]+.md', true],
  ['a.b', 'axb', false],
  [`${'*a'.repeat(100)}b`, 'a'.repeat(250), false],
])('name pattern %#', (glob, name, fits) => {
  expect(fileNamePattern(glob)(name)).toBe(fits);
});

test('files are found newest first, and the answer says when it is not all', async () => {
  const walk = walkOf({ 'old.md': '', 'sub/new.md': '', 'other.txt': '' });
  utimesSync(`${walk.root}/old.md`, 0, new Date('2020-09-01T00:00:00Z'));
  const find = (more = {}, limits = {}) => findByName(walk, { name_glob: '*.md', ...more }, limits);

  const all = await find({ max_results: 2, modified_since: '2020-09-01' });
  expect([namesIn(all), all.complete, all.scanned]).toEqual([['sub/new.md', 'old.md'], true, 4]);
  expect(namesIn(await find({ modified_since: '2020-09-02' }))).toEqual(['sub/new.md']);
  expect(await find({ max_results: -5 })).toMatchObject({ count: 1, stopped_by: 'max_results' });
  expect(await find({}, { maxEntries: 3 })).toMatchObject({
    complete: false,
    stopped_by: 'too_many_entries',
  });
  expect(await find({}, { maxMs: -1 })).toMatchObject({ stopped_by: 'took_too_long' });
  await expect(find({ modified_since: 'yesterday' })).rejects.toThrow('is not a date');

  expect(
    await findByName(walkOf({ 'Node_Modules/a': '', 'dist/b': '', out: { link: walk.root } }), {}),
  ).toMatchObject({
    count: 1,
    stopped_by: 'skipped_entries',
    skipped: { excluded: 1, links: 1, policy: 0, unreadable: 0 },
  });
});

test('lines are found by words or by a pattern, and the answer says what was passed over', async () => {
  const walk = walkOf({
    'a.txt': 'first\r\n  Rye (bread)  \r\nlast',
    'sub/b.md': 'rye',
    'binary.txt': '\0rye',
    'dist/c.txt': 'rye',
    'link.txt': { link: 'a.txt' },
  });
  const search = (more = {}, limits = {}) => searchInFiles(walk, { query: 'RYE', ...more }, limits);
  expect(await search({ max_results: 2 })).toEqual({
    root: walk.root,
    matches: [
      { path: `${walk.root}/a.txt`, line: 2, text: 'Rye (bread)' },
      { path: `${walk.root}/sub/b.md`, line: 1, text: 'rye' },
    ],
    count: 2,
    files_read: 3,
    complete: true,
    not_searched: expect.stringContaining('node_modules'),
  });
  expect(namesIn(await search({ query: '^RYE$', regex: true }))).toEqual(['sub/b.md']);
  expect(namesIn(await search({ query: 'e (', name_glob: '*.txt' }))).toEqual(['a.txt']);
  await expect(search({ query: '(', regex: true })).rejects.toThrow('query is not a valid pattern: ');
  expect(await search({ max_results: 1 })).toMatchObject({ count: 1, stopped_by: 'max_results' });
  expect(await search({}, { maxFiles: 2 })).toMatchObject({ stopped_by: 'too_many_files' });

  truncateSync(`${walk.root}/a.txt`, 6 * 1024 * 1024);
  expect(await search()).toMatchObject({ count: 1, stopped_by: 'skipped_files', skipped: { large: 1 } });
});

test.each([
  ['a_b\\c [1.5]-$', 'A_B\\C [1.5]-$'],
  ['300 k', '300 \u212a'],
  ['taksi', 'TAKS\u0130'],
  ['café', 'CAFÉ'],
])('the words %s are found in %s', async (query, text) => {
  expect(namesIn(await searchInFiles(walkOf({ hit: text, other: 'rye' }), { query }))).toEqual(['hit']);
});

test('a long file keeps its lines and their numbers, and what was read ahead is not counted', async () => {
  const long = Array.from({ length: 60_000 }, (_, at) => `row ${at + 1} é`).join('\r\n');
  const walk = walkOf({ long });
  const search = (query: string) => searchInFiles(walk, { query, regex: true });
  expect((await search('^row [246]0000 é$')).matches.map(({ line }) => line)).toEqual([
    20_000, 40_000, 60_000,
  ]);
  expect((await search('^$|\\r')).matches).toEqual([]);

  const few = walkOf({ a: 'row\nrow', b: 'row\nrow', c: 'row\nrow' });
  expect(await searchInFiles(few, { query: 'row', max_results: 1 })).toMatchObject({ files_read: 1 });
  expect(await searchInFiles(few, { query: 'row(?!\\s)', regex: true })).toMatchObject({ count: 6 });
});

test('a slow pattern does not block other work and loses no line; one that gets stuck fails', async () => {
  const slow = Array<string>(300)
    .fill(`${'a'.repeat(16)}! a`)
    .join('\n');
  const pattern = { query: '(a+)+$', regex: true, max_results: 300 };
  const { matches } = await searchInFiles(walkOf({ slow }), pattern, { maxMs: Infinity });
  expect(matches.map(({ line }) => line)).toEqual(Array.from({ length: 300 }, (_, at) => at + 1));

  const endless = { file: slow.repeat(200) };
  const never = { query: '(a+)+b', regex: true };
  expect(await searchInFiles(walkOf(endless), never, { maxMs: 100 })).toMatchObject({
    stopped_by: 'took_too_long',
  });
  await expect(searchInFiles(walkOf(endless, AbortSignal.timeout(100)), never)).rejects.toThrow('aborted');

  let othersTurns = 0;
  const others = setInterval(() => othersTurns++, 0);
  onTestFinished(() => clearInterval(others));
  const stuck = walkOf({ long: `${'a'.repeat(1000)}!` });
  await expect(searchInFiles(stuck, pattern)).rejects.toThrow('this pattern takes too long');
  expect(othersTurns).toBeGreaterThan(2);
});

test('a search stays out of what the owner keeps closed below its folder', async () => {
  const names = ['open.txt', 'pay.secret', 'asks/a.txt', 'denied/a.txt', '.ssh/keys/id', 'profile/session'];
  const { ask, answer, at, folder } = await openFiles(
    Object.fromEntries(names.map((name) => [name, 'word'])),
  );
  vi.stubEnv('HOME', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  protectProfile(at('profile'));
  addRule({ effect: 'deny', kind: '*', pattern: at('denied') });
  addRule({ effect: 'deny', kind: '*', pattern: '**/*.secret' });
  addRule({ effect: 'ask', kind: '*', pattern: at('asks') });

  const alias = `${makeFolder({ alias: { link: folder } })}/alias`;
  for (const kind of ['find_files', 'search_text']) {
    const { result } = await ask(kind, { root: alias, query: 'word' });
    expect(result).toMatchObject({ root: alias, complete: false, skipped: { policy: 5 } });
    expect(namesIn(result)).toEqual(['open.txt']);
  }

  for (const file of ['.ssh/keys/id', 'asks/a.txt']) {
    const approved = ask('search_text', { root: dirname(at(file)), query: 'word' });
    await answer({ choice: 'allow' });
    expect((await approved).result).toMatchObject({ count: 1, complete: true });
  }
});

test('a search leaves out what a rule closes for another way of reading', async () => {
  const { ask, at, folder } = await openFiles({ 'open.txt': 'word', 'pay/a.txt': 'word', 'b.csv': 'word' });
  addRule({ effect: 'deny', kind: 'read_document', pattern: at('pay') });
  addRule({ effect: 'ask', kind: 'read_document', pattern: '**.csv' });
  expect(namesIn((await ask('search_text', { root: folder, query: 'word' })).result)).toEqual(['open.txt']);
});

test('a rule added during a search counts at once, and a folder that became a link is judged by its target', async () => {
  const { at, folder } = await openFiles({ 'sub/a.txt': '', 'profile/session': '' });
  protectProfile(at('profile'));
  const rule = withinApproval({ kind: 'search_text', agent_id: 'agent-maya' }, folder);
  expect(rule.openFiles([at('sub/a.txt')]).size).toBe(1);
  symlinkSync(at('profile'), at('bent'));
  expect([...rule.openFolders([at('sub'), at('bent')])]).toEqual([at('sub')]);
  addRule({ effect: 'deny', kind: 'read_file', pattern: '**/a.txt' });
  expect(rule.openFiles([at('sub/a.txt')]).size).toBe(0);
});

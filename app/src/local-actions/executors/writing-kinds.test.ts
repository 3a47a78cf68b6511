import {
  chmodSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readFolder } from '../../../../tests/support/folders.ts';
import { openFiles } from '../../../../tests/support/practice-files.ts';
import { list, undo } from '../../owner-files/activity-log.ts';
import { addFolder, addRule, setMode } from '../../permissions/policy-changes.ts';
import { saveConfig } from '../../settings/settings-record.ts';
import { nameFromUrl } from '../../shared/web-address.ts';
import { fetchWhole } from './download.ts';
import { safeFileName, targetPath } from './file-targets.ts';

const allow = { choice: 'allow' } as const;
const replace = (old_text: string, new_text: string) => ({ old_text, new_text });

test('an untrusted name is the name of one file', () => {
  const names = {
    '../../.ssh/keys': 'keys',
    'a\\b\\': 'b',
    'x/..': 'download',
    '': 'download',
    'a:b\n?.txt': 'a_b__.txt',
    ['n'.repeat(300)]: 'n'.repeat(180),
    ['ש'.repeat(300)]: 'ש'.repeat(127),
    [`${'ש'.repeat(170)}.pdf`]: `${'ש'.repeat(125)}.pdf`,
  };
  expect(Object.keys(names).map(safeFileName)).toEqual(Object.values(names));
  expect(['https://x.example/a/b%20c.pdf/?d', 'https://x.example/%E0', 'no'].map(nameFromUrl)).toEqual([
    'b c.pdf',
    '',
    '',
  ]);
});

test('"~" in an agent’s path is the home folder', () => {
  expect(targetPath({ path: '~/a/b.txt' })).toBe(join(homedir(), 'a/b.txt'));
});

test('a write replaces a file only when told to, and says truly what was kept', async () => {
  const { ask, at, shell, folder } = await openFiles({ 'old.txt': 'old', 'sub/': '' });
  expect((await ask('write_file', { filename: '../up.txt', content: 'שלום' })).result).toEqual({
    saved_path: join(shell.app.folder('downloads'), 'up.txt'),
    bytes: 8,
    read_back: 'the file holds exactly what you sent',
    replaced_existing: false,
    previous_version_kept: false,
  });

  for (const [payload, error] of [
    [{ path: at('old.txt'), overwrite: 'true' }, 'already exists — pass overwrite:true to replace it'],
    [{ path: at('sub'), overwrite: true }, 'is a folder'],
  ] as const) {
    expect((await ask('write_file', payload)).error).toContain(error);
  }

  const over = async (name: string) => (await ask('write_file', { path: at(name), overwrite: true })).result;
  expect(await over('new/deep.txt')).toMatchObject({ replaced_existing: false });
  expect(await over('old.txt')).toMatchObject({ replaced_existing: true, previous_version_kept: true });
  await undo((await list())[0]!.id);
  expect(readFolder(folder)).toEqual({ 'old.txt': 'old', 'new/deep.txt': '' });
});

test('a write-protected file is neither replaced nor edited', async () => {
  const { ask, at, folder } = await openFiles({ books: 'closed' });
  chmodSync(at('books'), 0o444);
  const edits = [replace('closed', 'new')];
  for (const [kind, more] of [
    ['write_file', { overwrite: true }] as const,
    ['edit_file', { edits }] as const,
  ])
    expect((await ask(kind, { path: at('books'), ...more })).error).toContain('is write-protected');
  expect(readFolder(folder)).toEqual({ books: 'closed' });
});

test('a write never replaces what somebody has saved since the agent read the file or wrote it', async () => {
  const { ask, at, folder } = await openFiles({ list: 'A;10', other: 'B;20' });
  const write = async (name: string, content: string, more = {}) =>
    (await ask('write_file', { path: at(name), content, overwrite: true }, more)).error;
  const conversation_id = 'prices';
  const changed = expect.stringContaining('has changed since it was read, so nothing was written');
  await ask('read_file', { path: at('list') }, { conversation_id });
  writeFileSync(at('list'), 'A;10\nC;30');
  expect(await write('list', 'A;11', { conversation_id })).toEqual(changed);
  const edits = [replace('10', '11')];
  await ask('edit_file', { path: at('list'), edits }, { conversation_id });
  expect(await write('list', 'A;12', { conversation_id })).toEqual(changed);
  await ask('read_file', { path: at('list'), start_line: 1 }, { conversation_id });
  expect(await write('list', 'A;12\nC;33', { conversation_id })).toBe('');
  expect(await write('list', 'A;13\nC;33', { conversation_id })).toBe('');
  expect(await write('other', 'B;22', { conversation_id })).toBe('');
  expect(readFolder(folder)).toEqual({ list: 'A;13\nC;33', other: 'B;22' });
});

test('in every mode a file too large for a copy is replaced only by an answer that was told so', async () => {
  const { ask, card, answer, at, folder, platform } = await openFiles(
    { huge: '', grows: '', kept: '' },
    'ask',
  );
  const tooLarge = 50 * 1024 * 1024 + 1;
  const url = `${platform.address}/practice/files/elsewhere.txt`;
  const over = (kind: string, name: string) => ask(kind, { path: at(name), url, overwrite: true });

  const grown = over('download_file', 'grows');
  await card();
  truncateSync(at('grows'), tooLarge);
  await answer(allow);
  expect((await grown).error).toContain('no copy can be kept');
  expect(statSync(at('grows')).size).toBe(tooLarge);

  addFolder(folder, { access: 'write' });
  addRule({ effect: 'allow', kind: '*' });
  setMode('accept_edits');
  expect((await over('write_file', 'kept')).status).toBe('completed');
  for (const [kind, mode] of [
    ['write_file', 'accept_edits'],
    ['download_file', 'bypass'],
  ] as const) {
    setMode(mode);
    truncateSync(at('huge'), tooLarge);
    const report = over(kind, 'huge');
    expect((await answer(allow)).note_keys).toEqual(['perm_no_undo_note']);
    expect((await report).result).toMatchObject({ previous_version_kept: false });
  }
});

test('a download replaces a file only when its card said so', async () => {
  const { ask, card, answer, at, platform } = await openFiles({}, 'ask');
  const url = `${platform.address}/practice/files/elsewhere.txt`;
  const download = () => ask('download_file', { url, path: at('a.txt'), overwrite: true });

  const first = download();
  expect(await card()).toMatchObject({ note_keys: [], deny_kind: 'write_file' });
  writeFileSync(at('a.txt'), 'own');
  await answer(allow);
  expect((await first).error).toContain('appeared after the owner was asked');
  expect(readFileSync(at('a.txt'), 'utf8')).toBe('own');

  const second = download();
  expect((await answer(allow)).note_keys).toEqual(['perm_replaces_note']);
  expect((await second).result).toMatchObject({ replaced_existing: true });
});

test('an edit keeps the mark and the line ends of its file', async () => {
  const cases = [
    ['\uFEFFa\r\nb\r\nc\r\n', [replace('a\nb', 'x\ny\nz')], '\uFEFFx\r\ny\r\nz\r\nc\r\n'],
    ['a\nb\n', [replace('a\r\nb', '$&\r\nc'), null, replace('c', 'd')], '$&\nd\n'],
    ['a\r\nb\nc\nd\r\n', [replace('b', 'x\ny')], 'a\r\nx\r\ny\nc\nd\r\n'],
    ['a\r\nb\nc', [replace('c', 'c\nd')], 'a\r\nb\nc\r\nd'],
    [
      'old\r\n"a\nb"\r\nc\r\n"d\ne"\r\nold\r\n',
      [{ ...replace('old', 'x\ny'), all: true }, replace('c\n', '')],
      'x\r\ny\r\n"a\nb"\r\n"d\ne"\r\nx\r\ny\r\n',
    ],
    ['aaa aaa', [{ ...replace('aa', 'b'), all: true }], 'ba ba'],
  ] as const;
  const { ask, at } = await openFiles();
  for (const [before, edits, after] of cases) {
    writeFileSync(at('file'), before);
    expect((await ask('edit_file', { path: at('file'), edits })).error).toBe('');
    expect(readFileSync(at('file'), 'utf8')).toBe(after);
  }
  expect((await ask('edit_file', { path: at('file'), edits: [replace('a b', '-')] })).result).toEqual({
    saved_path: at('file'),
    lines_added: 1,
    lines_removed: 1,
    changed: '@@ line 1 @@\n-ba ba\n+b-a',
    previous_version_kept: true,
  });
});

test('a replaced file keeps its encoding, which the owner’s other programs expect', async () => {
  const { ask, at } = await openFiles();
  const wide = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le');
  const cases: [text: string, written: string, encode: (text: string) => Buffer, encoding?: string][] = [
    [
      'Müller;10,00 €',
      'Weiß;10,00 €',
      (text) => Buffer.from(text.replaceAll('€', '\x80'), 'latin1'),
      'windows-1252',
    ],
    [
      'שלום',
      'תודה',
      (text) =>
        Buffer.from(
          text.replace(/[א-ת]/g, (one) => String.fromCharCode(one.charCodeAt(0) - 0x4f0)),
          'latin1',
        ),
      'windows-1255',
    ],
    ['Müller', 'Łódź', wide, 'utf-16le'],
    ['Müller', 'Łódź', (text) => wide(text).swap16(), 'utf-16be'],
    ['Müller', 'Łódź', (text) => Buffer.from(`\uFEFF${text}`)],
  ];
  for (const [index, [text, written, encode, encoding]] of cases.entries()) {
    const path = at(String(index));
    writeFileSync(path, encode(`a\r\n${text}\r\n`));
    const { result } = await ask('write_file', { path, content: written, overwrite: true });
    expect(readFileSync(path)).toEqual(encode(written));
    expect([result?.['encoding'], result?.['note']]).toEqual([encoding, undefined]);
  }
  for (const content of ['<meta charset="utf-8">é', 'Łódź']) {
    const path = at(content.slice(-1));
    writeFileSync(path, 'caf\xe9', 'latin1');
    const { result } = await ask('write_file', { path, content, overwrite: true });
    expect(readFileSync(path, 'utf8')).toBe(content);
    expect(result).toMatchObject({ note: expect.stringContaining('was windows-1252 text and is UTF-8 now') });
  }
});

const ways = ['by renaming', 'in place'];
test.each(ways)('edits never cost what an editor saves %s meanwhile', { timeout: 90_000 }, async (how) => {
  const { ask, at } = await openFiles({ notes: 'agent 0\n\nowner 0\n' });
  const now = () => readFileSync(at('notes'), 'utf8');
  let saves = 0;
  const lost: string[] = [];
  const editor = setInterval(() => {
    const text = now();
    if (!text.includes(`owner ${saves}\n`)) lost.push(text);
    const saved = text.replace(/owner \d+/, `owner ${++saves}`);
    writeFileSync(at(how === 'in place' ? 'notes' : 'beside'), saved);
    if (how !== 'in place') renameSync(at('beside'), at('notes'));
  }, 100);
  onTestFinished(() => clearInterval(editor));
  // on a fast computer, twelve edits take less time than four saves
  for (let count = 0; count < 12 || saves < 4; count++) {
    const edits = [replace('agent ', 'agent x')];
    // an edit is refused if the owner's editor saves the file at the same moment
    expect((await ask('edit_file', { path: at('notes'), edits })).error).toMatch(/^$|has changed since/);
  }
  clearInterval(editor);
  expect(saves).toBeGreaterThan(3);
  expect(lost).toEqual([]);
  expect(now()).toMatch(new RegExp(`^agent x+0\n\nowner ${saves}\n$`));
});

test('an edit that cannot be made changes nothing, and nobody is asked', async () => {
  const files = {
    text: 'one two two 😀',
    latin: Buffer.from('caf\xe9', 'latin1'),
    many: 'x'.repeat(100_000),
  };
  const { ask, at, folder } = await openFiles(files, 'ask');
  const before = readFolder(folder);
  addFolder(folder, { access: 'write' });
  for (const [name, edits, error] of [
    ['text', 'one', /^edits is required/],
    ['text', [replace('', 'x')], /^old_text is empty/],
    ['text', [replace('one', 'one')], /^old_text and new_text are the same/],
    ['text', [replace('two', '2')], /^old_text appears 2 times/],
    ['text', [replace('one', '1'), replace('one', '2')], /^edit 2: old_text was not found/],
    ['text', [replace('\ude00', 'x')], /^old_text was not found/],
    ['latin', [replace('caf', 'bar')], /^this file is not UTF-8 text/],
    ['many', [{ ...replace('x', 'y'.repeat(100_000)), all: true }], /^content larger than 50MB/],
  ] as const) {
    expect((await ask('edit_file', { path: at(name), edits })).error).toMatch(error);
  }
  expect(readFolder(folder)).toEqual(before);
});

test('failing edits do not spell out a file that the agent may not read', async () => {
  const { ask, answer, at } = await openFiles({ secret: 'pin 4711' }, 'ask');
  const guess = (pin: string) =>
    ask('edit_file', { path: at('secret'), edits: [replace(pin, '-'), replace('never there', '-')] });
  expect((await guess('pin 3')).error).toMatch(/^edit 1: old_text was not found/);

  const hit = guess('pin 4');
  expect((await answer({ choice: 'deny' })).detail).toContain('pin 4');
  expect((await hit).status).toBe('denied');
});

test('an answer covers the place and the change that the card showed', async () => {
  const files = { 'mine.txt': 'a\nb\n', 'other.txt': 'a\nb\n', link: { link: 'mine.txt' } };
  const { ask, card, answer, at, folder } = await openFiles(files, 'ask');
  async function whileAsking(kind: string, payload: Record<string, unknown>, meanwhile: () => void) {
    const report = ask(kind, payload);
    await card();
    meanwhile();
    await answer(allow);
    return (await report).error;
  }
  const bend = (to: string) => () => {
    rmSync(at('link'));
    symlinkSync(to, at('link'));
  };
  const type = (name: string, text: string) => () => writeFileSync(at(name), text);
  const edit = { edits: [{ ...replace('a', 'x'), all: true }] };
  const write = { content: 'x\n', overwrite: true };

  const [link, mine] = [{ path: at('link') }, { path: at('mine.txt') }];
  expect(await whileAsking('write_file', { ...link, ...write }, bend('other.txt'))).toContain(
    'somewhere else',
  );
  expect(await whileAsking('edit_file', { ...link, ...edit }, bend('mine.txt'))).toContain('somewhere else');
  expect(await whileAsking('read_file', link, bend('other.txt'))).toContain('somewhere else');

  const changed = 'changed while the owner was being asked';
  expect(
    await whileAsking('write_file', { path: at('new.txt'), ...write }, type('new.txt', 'own')),
  ).toContain(changed);
  expect(await whileAsking('write_file', { ...mine, ...write }, type('mine.txt', 'a\nc\n'))).toContain(
    changed,
  );
  expect(await whileAsking('edit_file', { ...mine, ...edit }, type('mine.txt', 'a\nand\n'))).toContain(
    changed,
  );
  expect(await whileAsking('edit_file', { ...mine, ...edit }, type('mine.txt', 'own\na\nand\n'))).toBe('');
  expect(readFolder(folder)).toMatchObject({
    'mine.txt': 'own\nx\nxnd\n',
    'other.txt': 'a\nb\n',
    'new.txt': 'own',
  });
});

test('a download lands in the folder it names and never carries the session', async () => {
  const { ask, at, folder, platform } = await openFiles({ 'there/': '' });
  const url = `${platform.address}/practice/files/elsewhere.txt`;
  expect((await ask('download_file', { url, path: at('there') })).result).toEqual({
    saved_path: at('there/elsewhere.txt'),
    bytes: 21,
    content_type: 'text/plain; charset=utf-8',
    source_url: url,
    replaced_existing: false,
    previous_version_kept: false,
  });
  await ask('download_file', { url, path: at('new\\'), filename: '../a.txt' });
  expect((await ask('download_file', { url, path: at('there') })).error).toContain('give another file name');

  expect(Object.keys(readFolder(folder))).toEqual(['new/a.txt', 'there/elsewhere.txt']);
  const fetched = platform.requests('GET /practice/files/{name}');
  expect(fetched.map(({ cookie }) => cookie)).toEqual([false, false, false, false]);
});

test('accepted edits do not cover downloads from the owner’s own network, such as a router’s page', async () => {
  const { ask, answer, at, folder, platform } = await openFiles();
  addFolder(folder, { access: 'write' });
  setMode('accept_edits');
  const download = (url: string) => ask('download_file', { url, path: at('a.txt') });
  for (const url of ['http://192.168.1.1/', 'http://localhost:9/']) {
    const report = download(url);
    expect(await answer({ choice: 'deny' })).toMatchObject({
      subject: expect.stringContaining(url),
      note_keys: ['perm_own_network_note'],
    });
    expect((await report).status).toBe('denied');
  }
  const url = `${platform.address}/practice/files/elsewhere.txt`;
  expect((await download(url)).status).toBe('completed');

  const leadsHome = (address: string) => Promise.reject(new Error(`to ${address}`));
  const { signal } = new AbortController();
  await expect(fetchWhole(url, signal, { checkRedirect: leadsHome })).rejects.toThrow('to http://localhost');
});

test('a platform on the internet cannot redirect a download into the owner’s network', async () => {
  const { ask, at, platform } = await openFiles();
  const [api_base, toPlatform] = ['https://platform.example', fetch];
  vi.stubGlobal('fetch', async ({ pathname, search }: URL, init: RequestInit) =>
    pathname === '/app/file.txt'
      ? new Response(null, { status: 302, headers: { location: 'http://192.168.1.1/' } })
      : toPlatform(platform.address + pathname + search, init),
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  saveConfig({ api_base });
  const report = await ask('download_file', { url: `${api_base}/app/file.txt`, path: at('a.txt') });
  expect(report.error).toContain('http://192.168.1.1/ is in the owner');
});

test('a download that fails leaves the file as it was', async () => {
  const { ask, at, folder, platform } = await openFiles({ 'own.pdf': 'own' });
  const files = `${platform.address}/practice/files`;
  for (const [url, error] of [
    ['file:///etc/hosts', /^only http\(s\) URLs can be downloaded$/],
    [`${files}/404.pdf`, /^download failed: HTTP 404$/],
    [`${files}/cut.pdf`, /^download failed: ./],
    [`${files}/60mib.pdf`, /^response exceeds 52428800 bytes$/],
  ] as const) {
    expect((await ask('download_file', { url, path: at('own.pdf'), overwrite: true })).error).toMatch(error);
  }
  expect(readFolder(folder)).toEqual({ 'own.pdf': 'own' });

  const { signal } = new AbortController();
  await expect(fetchWhole(`${files}/stalled.pdf`, signal, { idleTimeoutMs: 200 })).rejects.toThrow(
    'transfer stalled',
  );
  platform.answer('GET /practice/files/{name}', { never: true });
  await expect(fetchWhole(`${files}/silent.pdf`, signal, { idleTimeoutMs: 200 })).rejects.toThrow(
    'transfer stalled',
  );
  await expect
    .poll(() => platform.requests('GET /practice/files/{name}').some(({ open }) => open))
    .toBe(false);
});

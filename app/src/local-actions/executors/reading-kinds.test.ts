import { execFileSync } from 'node:child_process';
import { truncateSync } from 'node:fs';
import { expect, test } from 'vitest';
import { openFiles } from '../../../../tests/support/practice-files.ts';

const MB = 1024 * 1024;
const numbered = (count: number) => Array.from({ length: count }, (_, at) => `line ${at + 1}`);

test('a text file is read whole within its limits, and nothing else is', async () => {
  const files = { small: 'שלום', full: 'x'.repeat(5 * MB), over: 'x'.repeat(5 * MB + 1), binary: 'a\0' };
  const { ask, at, folder } = await openFiles(files);
  const read = (path?: string) => ask('read_file', { path });
  expect((await read(at('small'))).result).toEqual({ content: 'שלום', truncated: false, size: 8 });
  expect((await read(at('full'))).result).toEqual({
    content: 'x'.repeat(100_000),
    truncated: true,
    size: 5 * MB,
  });

  execFileSync('mkfifo', [at('pipe')]);
  for (const [path, error] of [
    [undefined, 'path is required'],
    [folder, 'path is a directory — use list_dir'],
    [at('over'), 'file larger than 5MB'],
    [at('binary'), 'binary file — only text files can be read'],
    [at('pipe'), 'not a file'],
  ]) {
    expect((await read(path)).error).toBe(error);
  }
});

test.each([
  ['windows-1255', Buffer.from([0xf9, 0xec, 0xe5, 0xed, 10, 0xf0, 0xe5, 0xf2, 0xe4]), 'שלום\nנועה'],
  ['windows-1252', Buffer.from('Größe\nMüller', 'latin1'), 'Größe\nMüller'],
  ['utf-16le', Buffer.from('\uFEFFשלום\nMüller', 'utf16le'), 'שלום\nMüller'],
])('a text in %s is read and searched as text', async (encoding, bytes, content) => {
  const { ask, at, folder } = await openFiles({ old: bytes });
  expect((await ask('read_file', { path: at('old') })).result).toMatchObject({ content, encoding });
  const [line, query] = content.split('\n');
  expect((await ask('read_file', { path: at('old'), line_count: 1 })).result).toMatchObject({
    content: line,
    encoding,
  });
  expect((await ask('search_text', { root: folder, query })).result).toMatchObject({
    matches: [{ line: 2, text: query }],
  });
});

test('a window of lines says where it stands', async () => {
  const files = { lines: `\uFEFF${numbered(5000).join('\r\n')}`, wide: `short\n${'x'.repeat(150_000)}` };
  const { ask, at } = await openFiles(files);
  for (const [name, window, part] of [
    [
      'lines',
      { start_line: -3, line_count: 2 },
      { content: 'line 1\nline 2', start_line: 1, truncated: true },
    ],
    ['lines', { start_line: '11' }, { start_line: 11, end_line: 410, total_lines: 5000 }],
    ['lines', { line_count: 10_000 }, { end_line: 4000 }],
    ['lines', { start_line: 5000.9 }, { content: 'line 5000', end_line: 5000, truncated: false }],
    ['lines', { start_line: 6000 }, { content: '', end_line: 5000, truncated: false }],
    ['wide', { start_line: 1 }, { content: files.wide.slice(0, 100_000), end_line: 2, truncated: true }],
  ] as const) {
    expect((await ask('read_file', { path: at(name), ...window })).result).toMatchObject(part);
  }
});

test('a listing follows no link, and counts what it leaves out', async () => {
  const many = Object.fromEntries(numbered(501).map((name) => [`many/${name}`, '']));
  const { ask, at, folder } = await openFiles({ ...many, 'a.txt': 'abc', link: { link: 'many' } });
  expect((await ask('list_dir', { path: folder })).result).toEqual({
    path: folder,
    total: 3,
    files: 1,
    folders: 1,
    entries: expect.arrayContaining([
      { name: 'a.txt', type: 'file', size: 3 },
      { name: 'link', type: 'file', size: null },
      { name: 'many', type: 'dir', size: null },
    ]),
  });
  const { result } = await ask('list_dir', { path: at('many') });
  expect(result).toMatchObject({ total: 501, truncated: true, note: expect.stringContaining('501 files') });
  expect(result?.entries).toHaveLength(500);
});

test('a document goes to the platform once the owner knows it will', async () => {
  const { ask, answer, at, platform } = await openFiles({ 'long.PNG': 'png', 'notes.txt': '' }, 'ask');
  expect((await ask('read_document', { path: at('notes.txt') })).error).toBe(
    'read_document reads .pdf .docx .xlsx .pptx .csv .rtf .png .jpg .jpeg .webp; for a text file use read_file',
  );
  const read = ask('read_document', { path: at('long.PNG') });
  expect((await answer({ choice: 'allow' })).note_keys).toEqual(['perm_document_image_note']);
  expect((await read).result).toEqual({
    path: at('long.PNG'),
    kind: 'image',
    bytes: 3,
    sent_to_platform: true,
    text: 'The file long.PNG (image/png, 3 bytes).',
    truncated: true,
  });
  expect(platform.requests('POST /api/agents/agent-maya/attach')).toMatchObject([
    { body: { caption: expect.stringContaining("from the owner's computer (long.PNG)") } },
  ]);
});

test('a document without text is an answer; a platform that fails is none', async () => {
  const { ask, at, platform } = await openFiles({ 'scan.pdf': 'pdf', 'a.docx': 'doc', 'big.pdf': '' });
  const read = (name: string) => ask('read_document', { path: at(name) });
  expect((await read('scan.pdf')).result).toMatchObject({
    no_text: true,
    note: expect.stringContaining('scanned'),
  });
  truncateSync(at('big.pdf'), 26 * MB);
  expect((await read('big.pdf')).error).toBe('the file is 26 MB; documents over 25 MB cannot be read');

  for (const [played, report] of [
    [{ status: 422, body: { detail: 'לא הצלחתי לחלץ תוכן מהקובץ' } }, { result: { no_text: true } }],
    [{ body: { text: ' \n' } }, { result: { no_text: true } }],
    [
      { status: 422, body: { detail: 'Too heavy' } },
      { status: 'failed', error: 'Too heavy' },
    ],
  ] as const) {
    platform.answer('POST /api/agents/{agent}/attach', { ...played, times: 1 });
    expect(await read('a.docx')).toMatchObject(report);
  }
});

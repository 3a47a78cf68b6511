import { expect, test } from 'vitest';
import { fileEnding, isDoc } from '../../shared/document-blocks.ts';
import { documentReader } from './read-document.ts';

const aFile = async () => ({ ok: true as const, body: Buffer.from('text') });

const threadThat = (code: string, timeMs = 20_000) => ({
  program: new URL(`data:text/javascript,${encodeURIComponent(code)}`),
  memoryMb: 16,
  timeMs,
});

test.each([
  ['never ends', threadThat('for (;;);', 50), 'reading took too long'],
  ['takes all memory', threadThat('for (const all = []; ; ) all.push([all.length]);'), 'memory'],
  ['fails', threadThat('throw new Error("not a zip")'), 'not a zip'],
])('a reading that %s has no view, and the next one still gets its turn', async (_what, thread, reason) => {
  const { open } = documentReader(aFile, thread);
  const noView = { ok: false, status: 'no_view', reason: expect.stringContaining(reason) };
  expect(await Promise.all([open('/a.docx'), open('/b.docx')])).toEqual([noView, noView]);
});

test('a file that did not come keeps its reason, and one that has no view is not fetched', async () => {
  const missing = { ok: false, status: 'not_found', http_status: 404 } as const;
  const { open } = documentReader(async () => missing);
  expect(await open('/a.docx')).toEqual(missing);
  expect(await open('/a.zip')).toEqual({ ok: false, status: 'no_view' });
});

test.each([
  ['https://a.example/Report.DOCX?v=1.pdf#top', '', 'docx', true],
  ['https://a.example/a.csv', 'other.exe', 'csv', true],
  ['https://a.example/export.php?as=a.csv', 'Order #4.xlsx', 'xlsx', false],
  ['https://shop.md', '', '', false],
])('the kind of %s', (url, name, ending, isDocument) => {
  expect([fileEnding(url, name), isDoc(url)]).toEqual([ending, isDocument]);
});

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { loadText, MAX_TEXT_BYTES } from './text-file.ts';

const load = (content: string | Uint8Array) => loadText(join(makeFolder({ file: content }), 'file'));

test.each([
  ['\uFEFFא\r\nb\r\n', { bom: true, body: 'א\r\nb\r\n', crlf: true, mixed: false, utf8: true, size: 10 }],
  ['a\r\nb\n', { bom: false, crlf: false, mixed: true }],
  [Buffer.from([0x61, 0xe9]), { utf8: false, body: 'aé', crlf: false, mixed: false }],
])('%j is told as it is', async (content, facts) => {
  expect(await load(content)).toMatchObject(facts);
});

test('folders, large files and binary files are refused', async () => {
  await expect(loadText(makeFolder())).rejects.toThrow('not a file');
  await expect(load('a'.repeat(MAX_TEXT_BYTES + 1))).rejects.toThrow('file larger than 5MB');
  await expect(load('a\0b')).rejects.toThrow('binary file');
});

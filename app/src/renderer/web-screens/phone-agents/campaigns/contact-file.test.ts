import { expect, test } from 'vitest';
import { isTooLarge, readContactFile } from './contact-file.ts';

test('a workbook goes byte for byte, whatever its size', async () => {
  const bytes = Uint8Array.from({ length: 100_001 }, (_, at) => at % 251);
  const { xlsx_base64 } = await readContactFile(new File([bytes], 'LIST.XLSX'));
  expect(Buffer.from(xlsx_base64!, 'base64').equals(bytes)).toBe(true);
});

test('a text goes in UTF-8 and separated by commas, however the spreadsheet has saved it', async () => {
  const read = async (content: BlobPart) => (await readContactFile(new File([content], 'a.csv'))).csv;
  expect(await read(Uint8Array.of(0xf0, 0xe5, 0xf2, 0xe4, 0x2c, 0x30, 0x35))).toBe('נועה,05');
  expect(await read(Buffer.from('Name;Phone\nMüller, Jörg;05', 'latin1'))).toBe(
    'Name,Phone\r\n"Müller, Jörg",05',
  );
});

test('7 MB are allowed, and a byte more isn’t', () => {
  const sizes = [0, 1].map((more) => new Blob([new Uint8Array(7 * 1024 * 1024 + more)]));
  expect(sizes.map(isTooLarge)).toEqual([false, true]);
});

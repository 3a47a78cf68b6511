import { expect, test } from 'vitest';
import { plainListFile } from '../../app/src/renderer/web-screens/kit/list-file.ts';
import { readFile, readRows } from './imports.ts';

test('a list that a spreadsheet saved as “Unicode text” has its names and numbers, as it is and as the app sends it', async () => {
  const text = '\uFEFFשם\tטלפון\r\nנועה\t+972 52 111 2233\r\nMüller, Eva\t+49 30 555 0100\r\n';
  const file = new File([Buffer.from(text, 'utf16le')], 'customers.txt');
  for (const sent of [file, await plainListFile(file)])
    expect(readRows(await readFile(sent))).toEqual([
      { full_name: 'נועה', phone: '+972521112233', email: '' },
      { full_name: 'Müller, Eva', phone: '+49305550100', email: '' },
    ]);
});

import { expect, test } from 'vitest';
import { csvCell, csvFile } from './csv.ts';

test.each(['=1+1', '  +1', '\t\0@SUM(A1)', '\ufeff=x', -5])('%j starts no formula', (value) => {
  expect(csvCell(value)).toBe(`"'${value}"`);
});

test('a file keeps quotes, commas, line breaks and Hebrew', async () => {
  const file = csvFile([
    ['שם', 'a "b", c\nd'],
    [null, 0],
  ]);
  expect(Buffer.from(await file.arrayBuffer()).toString()).toBe('\ufeff"שם","a ""b"", c\nd"\r\n"","0"');
});

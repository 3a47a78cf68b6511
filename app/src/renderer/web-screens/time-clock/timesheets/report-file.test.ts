import { expect, test } from 'vitest';
import { reportFile } from './report-file.ts';

test('a name can’t start a formula, and figures stay as they are', async () => {
  const file = await reportFile('Name,Total,125%\r\n"=HYPERLINK(""x"")",-0:30,"1,250.5"\r\n');
  expect(Buffer.from(await file.arrayBuffer()).toString()).toBe(
    `\ufeff"Name","Total","125%"\r\n"'=HYPERLINK(""x"")","-0:30","1,250.5"`,
  );
});

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApp } from '../support/journey.ts';

/** Files below a folder that contain the text, in one or two bytes per character. */
function filesNaming(folder: string, text: string) {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) =>
      (['utf8', 'utf16le'] as const).some((width) => readFileSync(file).includes(text, 0, width)),
    );
}

test("after a sign-out the browser's files name neither a download nor the page before it", async () => {
  const first = await openApp();
  await first.mainView();
  const { platform, qv2, computer } = first;
  const [files, states] = [await first.listen('onPreviewFile'), await first.listen('onPreviewState')];
  const naming = () => filesNaming(join(computer.profile, 'browser'), 'payroll-2031');
  await qv2.previewOpen(`${platform.address}/practice/pages/hello?of=payroll-2031`);
  await expect.poll(states).toContainEqual(expect.objectContaining({ ready: true }));
  await qv2.previewOpen(`${platform.address}/practice/pages/download?of=payroll-2031`);
  await expect.poll(files).toHaveLength(1);
  await first.quit();
  expect(naming()).toContainEqual(expect.stringContaining('History'));

  const again = await openApp({ platform, computer });
  await again.mainView();
  await again.signOut();
  await again.quit();
  expect(naming()).toEqual([]);
});

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cancelChooser, saveAs } from '../support/chooser.ts';
import { sharedApp } from '../support/journey.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

const STREAM = 'GET /api/generate/practice-events';

async function withMakingScreen(argument?: string) {
  const app = await sharedApp();
  await app.page.evaluate(`screens.offer('brain', loadMakingScreen)`);
  const box = await openScreen(app, 'brain', argument);
  const press = (name: string) => box.getByRole('button', { name, exact: true }).click();
  return { app, box, press };
}

test('the shared parts upload, show, save and ask, and a refusal is shown in full', async () => {
  const { app, box, press } = await withMakingScreen();
  const { page, platform, computer } = app;
  const happened = () => app.text('.happened li:last-child');
  await app.text('.sentence').toBe('The action could not be completed. Never written 1');
  const isDrawn = (name: string) =>
    expect.poll(() => box.getByAltText(name).evaluate((img: HTMLImageElement) => img.naturalWidth));
  await isDrawn('Absolute').toBeGreaterThan(0);

  await box.getByRole('switch').click();
  await happened().toBe('toggle false');
  await box.getByRole('tab', { name: 'Two' }).click();
  await happened().toBe('tab two');

  const upload = async (files: string[]) => {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press('Upload')]);
    if (files.length) return chooser.setFiles(files);
    return void (await chooser.element().dispatchEvent('cancel'));
  };
  await upload([]);
  await happened().toBe('Upload nothing');
  const file = join(computer.home, 'rye.txt');
  writeFileSync(file, 'rye');
  await upload([file]);
  await happened().toBe('Upload true');
  const { document, n } = platform.requests('POST /api/contracts/echo')[0]!.body as Record<string, File>;
  expect([await document!.text(), n]).toEqual(['rye', '1']);

  await press('Binary');
  const path = join(computer.home, 'photo.png');
  expect(await saveAs(app, path)).toBe('photo.png');
  await happened().toBe('Binary image/png saved');
  await isDrawn('Binary').toBeGreaterThan(0);
  expect(readFileSync(path).subarray(1, 4).toString()).toBe('PNG');
  await press('Picture');
  await happened().toBe('Picture data:image/png;base64,');
  await press('Save');
  await cancelChooser(app);
  await happened().toBe('Save cancelled');

  await press('Rename');
  await page.locator('dialog input').fill('  ');
  await page.keyboard.press('Enter');
  await happened().toBe('Rename ""');
  const body = { detail: { code: 'no_credits', missing: 12 } };
  platform.answer('POST /api/contracts/refused', { status: 402, body });
  await press('Refused');
  await happened().toBe(`Refused ${JSON.stringify([402, body])}`);
  await press('Copy');
  await app.text('.ns-toast').toBe('Link copied');
  await press('Ask');
  await page.getByRole('button', { name: 'Yes' }).click();
  await happened().toBe('Ask yes');
});

test('leaving a screen ends its stream and dialog, and one that failed to open can be retried with the same argument', async () => {
  const { app, box, press } = await withMakingScreen();
  await expect.poll(() => app.platform.requests(STREAM)).toMatchObject([{ open: true }]);
  await press('Ask');
  await app.page.locator('dialog[open]').waitFor();
  await leaveScreen(app);
  await expect.poll(() => app.platform.requests(STREAM)).toMatchObject([{ open: false }]);
  await expect.poll(() => app.page.locator('dialog[open]').count()).toBe(0);
  await expect.poll(() => app.page.locator('html').getAttribute('data-answered')).toBe('null');

  await openScreen(app, 'brain', 'fail');
  for (let round = 0; round < 2; round++) {
    await app.text('#embed-host [role=alert]').toBe('Not this time');
    await box.getByRole('button', { name: 'Try again' }).click();
  }
});

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cancelChooser, saveAs } from '../support/chooser.ts';
import { carried } from '../support/composer.ts';
import { sharedApp } from '../support/journey.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

const UPLOAD = 'POST /api/contracts/echo';
const STREAM = 'GET /api/practice/events';
const MARKUP = '<img src=x onerror=alert(1)>';
const TEXT = `# Sales\nSee [the report](https://example.com/week) [S1] ${MARKUP}\n\n| Day | Sum |\n|--|--|\n| Monday | **12** |`;

async function withFilesScreen() {
  const app = await sharedApp();
  await app.page.evaluate(`screens.offer('brain', loadFilesScreen)`);
  return { app, box: await openScreen(app, 'brain', TEXT) };
}

test('a screen draws markdown, plays from the middle, saves a file, and its stream ends when it leaves', async () => {
  const { app, box } = await withFilesScreen();
  const { platform, computer } = app;
  await app.texts('.happened li').toEqual(['begun']);
  await app
    .texts('.ns-md :is(h3, p, th, td strong)')
    .toEqual(['Sales', `See the report S1 ${MARKUP}`, 'Day', 'Sum', '12']);
  await expect.poll(() => box.locator('img').count()).toBe(0);
  await box.getByRole('link', { name: 'the report' }).click();
  await expect.poll(computer.opened).toEqual(['https://example.com/week']);
  await box.getByRole('button', { name: 'S1' }).click();

  const seekableSeconds = () =>
    box
      .locator('audio')
      .evaluate(({ seekable }: HTMLAudioElement) => seekable.length && Math.round(seekable.end(0)));
  await expect.poll(seekableSeconds).toBe(131);

  const path = join(computer.home, 'week.csv');
  await box.getByRole('button', { name: 'Save' }).click();
  expect(await saveAs(app, path)).toBe('orders.csv');
  await app.text('.happened li:last-child').toBe('saved');
  expect(readFileSync(path, 'utf8')).toBe(`\ufeff"לחם","'=1+1"`);
  await box.getByRole('button', { name: 'Save' }).click();
  await cancelChooser(app);
  await app.texts('.happened li').toEqual(['begun', 'source S1', 'saved', 'cancelled']);

  expect(platform.requests(STREAM)).toMatchObject([{ open: true }]);
  await leaveScreen(app);
  await expect.poll(() => platform.requests(STREAM)).toMatchObject([{ open: false }]);
});

test('files picked, dropped and pasted in a screen are its own; the composer takes only those beside it', async () => {
  const { app } = await withFilesScreen();
  const { page, platform } = app;
  await page.locator('#messages :is(.msg, .start)').first().waitFor();
  const drag = async (selector: string, event: string, name = 'a.txt') =>
    page.dispatchEvent(selector, event, { dataTransfer: await carried(app, [{ name }]) });
  const overlay = page.locator('#drop-overlay');

  await drag('#messages', 'dragenter');
  await expect.poll(() => overlay.isVisible()).toBe(true);
  await drag('.ns-md', 'dragenter');
  await expect.poll(() => overlay.isVisible()).toBe(false);
  await drag('.ns-md', 'drop', 'missed.txt');
  await drag('.zone', 'drop', 'dropped.txt');
  await app.text('.happened').toContain('uploaded dropped.txt');
  await page
    .locator('.zone')
    .evaluate(
      (zone, clipboardData) =>
        zone.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })),
      await carried(app, [{ name: 'pasted.png' }]),
    );
  await app.text('.happened').toContain('uploaded pasted.png');

  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.locator('.zone').click()]);
  await chooser.setFiles({ name: 'picked.txt', mimeType: 'text/plain', buffer: Buffer.from('rye') });
  await app.text('.happened').toContain('uploaded picked.txt');
  expect(await (platform.requests(UPLOAD)[2]?.body as { file: File }).file.text()).toBe('rye');

  await drag('#messages', 'drop', 'for-the-chat.txt');
  await app.text('#chat-pane').toContain('for-the-chat.txt');
  await app.text('#chat-pane').not.toMatch(/missed|dropped|pasted/);
});

import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

const REMIX = 'POST /api/apps/{app}/remix';
const APP = 'GET /api/apps/public/lead-lane';

const card = ({ page }: Journey, slug: string) => page.locator(`[data-app=public-${slug}]`);

test('the gallery is searched, a link copied, and an app opened in the browser', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openScreen(app, 'gallery');
  await expect
    .poll(() =>
      box
        .locator('img.gallery-shot')
        .first()
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBe(640);
  await card(app, 'stock-take').scrollIntoViewIfNeeded();
  await app.text('[data-app=public-stock-take]').toMatch(/^No preview/);
  await expect
    .poll(() => card(app, 'donor-wall').getByRole('button', { name: 'Open app' }).isDisabled())
    .toBe(true);
  await press(app, 'Open app', '[data-app=public-fix-it-desk]');

  await box.getByRole('searchbox').fill(' crm ');
  await app.texts('.gallery-card .name').toEqual(['Lead Lane']);
  await app.text('.gallery-count').toBe('12 public apps');
  await press(app, 'Details');
  await press(app, 'Copy link');
  await app.text('.ns-toast.ok').toBe('Link copied');
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toBe(`${platform.address}/gallery/featured/lead-lane`);
  await press(app, 'Open app');
  await expect
    .poll(app.computer.opened)
    .toEqual([
      `${platform.address}/apps/public-fix-it-desk/preview`,
      `${platform.secondAddress}/gallery/live/lead-lane`,
    ]);
  await press(app, 'Back to gallery');
  await expect.poll(() => box.locator(':focus').getAttribute('aria-label')).toBe('Lead Lane');
  await expect.poll(() => box.getByRole('searchbox').inputValue()).toBe(' crm ');

  platform.answer(APP, { status: 500, times: 1 });
  await page.keyboard.press('Enter');
  await app.text('#embed-host [role=alert]').toBe('Couldn’t load this app.');
  await press(app, 'Try again');
  await app.text('.gallery-page h2').toBe('Lead Lane');
  platform.answer(APP, { status: 404 });
  await page.locator('#btn-embed-reload').click();
  await app.text('#embed-host .empty strong').toBe('App not found');
});

test('a remix makes one app and opens its editor, also when the editor fails at first', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openScreen(app, 'gallery');
  await press(app, 'Farm Box');
  platform.answer(REMIX, { status: 500, times: 1 });
  await press(app, 'Remix');
  await app.text('.gallery-trouble').toBe('Couldn’t remix this app. Try again.');

  const editorIsBack = platform.answer('GET /apps/{app}/editor', { cut: true });
  await box.getByRole('button', { name: 'Remix' }).dblclick();
  await app.text('.gallery-trouble').toBe('Your remix was created, but its editor didn’t open.');
  editorIsBack();
  await press(app, 'Open editor');

  const made = (await app.qv2.listApps()).filter(({ name }) => name === 'Farm Box (remix)');
  expect(made).toHaveLength(1);
  const editor = () => app.context.pages().find((page) => page.url().endsWith(`/apps/${made[0]!.id}/editor`));
  await expect.poll(() => editor()?.innerText('#greeting')).toBe('Hello, Dana Levi');
  await press(app, 'Back to gallery');
  await app.text('[data-app=public-farm-box]').toContain('58 remixes');
});

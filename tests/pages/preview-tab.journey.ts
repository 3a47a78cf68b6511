// The tab "Preview" with a page in it, as the owner uses it.
import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { liesOn, placedPages, resizeWindow } from '../support/placed-pages.ts';
import { switchTo } from '../support/sidebar.ts';
import { elsewhere, onPlatform, pageAt, pagesAt } from './linked-pages.ts';
import { follow, offerLinks } from './preview.ts';

const isOnItsPlace = (app: Journey) => expect.poll(() => liesOn(app, '.preview-view')).toBe(true);
const isOutOfSight = (app: Journey) => expect.poll(() => placedPages(app)).toEqual([]);
const barButton = ({ page }: Journey, name: string) =>
  page.locator('.preview-bar').getByRole('button', { name });

test('a link opens beside the conversation, and the bar leads through its pages', async () => {
  const app = await sharedApp();
  const [hello, second] = [onPlatform(app, 'hello'), onPlatform(app, 'second')];
  const shows = (url: string) => app.text('.preview-address:not(.loading)').toBe(url.replace('http://', ''));
  await offerLinks(app, { Hello: hello, Program: onPlatform(app, 'program') });

  const mend = app.platform.answer('GET /practice/pages/hello', { cut: true });
  await follow(app, 'Hello');
  await app
    .text('.preview-note [role=alert]')
    .toBe('This page didn’t open. Reload, or open it in the browser.');
  await isOutOfSight(app);
  mend();
  await barButton(app, 'Reload').click();
  await isOnItsPlace(app);
  await expect.poll(() => app.page.isVisible('.preview-note')).toBe(false);
  const page = await pageAt(app, hello);
  await expect.poll(() => page.innerText('#greeting')).toBe('Hello, Dana Levi');
  await expect.poll(() => barButton(app, 'Forward').isDisabled()).toBe(true);

  await page.getByText('The second page', { exact: true }).click();
  await shows(second);
  await barButton(app, 'Back').click();
  await shows(hello);
  await barButton(app, 'Forward').click();
  await shows(second);
  await barButton(app, 'Open in the browser').click();
  await expect.poll(app.computer.opened).toEqual([second]);

  // the app doesn't download a file that exists only in the page's memory, since its data could vanish with the page
  await page.evaluate(`Object.assign(document.createElement('a'),
    { href: URL.createObjectURL(new Blob(['a,b'])), download: 'Orders.csv' }).click()`);
  await app.text('#notice-bar').toContain('Couldn’t download the file. Try again.');
  await isOnItsPlace(app);

  // the addresses of these two links don't show which type of file they lead to
  await page.getByText('The report').click();
  await app.text('.doc-paper h1').toBe('The week at the bakery');
  await app.text('.preview-address').toBe('Weekly report.docx');
  await isOutOfSight(app);
  await expect.poll(() => pagesAt(app, second)).toEqual([]);
  await follow(app, 'Program');
  await app
    .texts('.doc-file > *')
    .toEqual(['EXE', 'setup.exe', expect.stringContaining('No preview'), 'Show in folder']);
});

test('the page is shown once it has content, stays in its place, and makes room for menus and dialogs', async () => {
  const app = await sharedApp();
  const { page } = app;
  const white = elsewhere(app, 'white');
  await offerLinks(app, { White: white });
  await follow(app, 'White');
  const placed = await pageAt(app, white);
  await expect
    .poll(async () => [await page.isVisible('.preview-loading'), await placedPages(app)])
    .toEqual([true, []]);
  await placed.evaluate(
    `document.body.style.background = 'rgb(1, 2, 3)'; document.body.append('Here at last')`,
  );
  await isOnItsPlace(app);

  const place = () =>
    page.locator('.preview-view').evaluate((view) => JSON.stringify(view.getBoundingClientRect()));
  for (const change of [
    () => page.locator('#side-pane > .grip').press('ArrowLeft'),
    () => resizeWindow(app, 1000, 640),
    () => page.locator('#btn-side-fold').click(),
    () => app.qv2.zoom('in'),
    () => speak(app, 'he'),
    // moves the pane without any event that the app could listen for
    () => page.locator('#side-pane').evaluate(({ style }) => (style.translate = '30px')),
  ]) {
    const before = await place();
    await change();
    await expect.poll(place, { message: String(change) }).not.toBe(before);
    await isOnItsPlace(app);
  }
  await expect.poll(() => page.evaluate('innerWidth * devicePixelRatio')).toBeLessThan(1010);

  for (const opener of ['#btn-settings', '#btn-nav']) {
    await page.locator(opener).click();
    await isOutOfSight(app);
    const left = await page
      .locator('.preview-view')
      .evaluate((view) => getComputedStyle(view).backgroundColor);
    await expect
      .poll(async () => [left, await page.isVisible('.preview-loading')])
      .toEqual(['rgb(1, 2, 3)', false]);
    await page.keyboard.press('Escape');
    await isOnItsPlace(app);
  }

  await page.locator('button[data-tab=made]').click();
  await isOutOfSight(app);
  await page.locator('button[data-tab=preview]').click();
  await isOnItsPlace(app);
  await page.locator('.side-head > button').click();
  await isOutOfSight(app);
  expect(app.platform.requests('GET /practice/pages/white')).toHaveLength(1);
});

test('a switch of business closes the page beside the conversation', async () => {
  const app = await sharedApp();
  const hello = onPlatform(app, 'hello');
  await offerLinks(app, { Hello: hello });
  await follow(app, 'Hello');
  await isOnItsPlace(app);

  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('.side-tab[data-tab=preview]').waitFor({ state: 'detached' });
  await isOutOfSight(app);
  await expect.poll(() => app.page.locator('#side-pane').isVisible()).toBe(false);
  await expect.poll(() => pagesAt(app, hello)).toEqual([]);
});

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { answerAllCalls, leaveScreen, openScreen, press } from '../support/screens.ts';

const START = 'POST /api/generate/start-job';
const messages = '.studio-messages > li';
const live = '.studio-live';
const box = '.studio-composer textarea';
const code = '.studio-code';

const tab = ({ page }: Journey, name: string) => page.getByRole('tab', { name, exact: true }).click();
const say = async ({ page }: Journey, text: string) => {
  await page.locator(box).fill(text);
  await page.locator(box).press('Enter');
};
const confirm = ({ page }: Journey, name: string) =>
  page.locator('dialog[open] .modal-actions').getByRole('button', { name, exact: true }).click();
/** The window that "Preview" opens. */
async function preview(app: Journey): Promise<Page> {
  await press(app, 'Preview');
  const find = () => app.context.pages().find((page) => page.url().includes('/preview?qve2_preview=1'));
  await expect.poll(find, { timeout: 15_000 }).toBeTruthy();
  return find()!;
}

const buildEnds = ({ page }: Journey) => page.locator(live).waitFor({ state: 'hidden', timeout: 20_000 });

async function inBuilder(app: Journey) {
  await openScreen(app, 'studio');
  await app.text(messages).toContain('order bread');
  return app;
}

async function openFile(app: Journey, path: string) {
  await tab(app, 'Code');
  await app.page.locator('.studio-files').getByText(path, { exact: true }).click();
  const area = app.page.locator(`${code}[data-path="${path}"]`);
  await area.waitFor();
  return area;
}

test('a style that was picked goes with the first message of a new app, and its preview has the colors', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const speakAgain = answerAllCalls(app, { status: 503 });
  const library = await openScreen(app, 'design');
  const cards = library.locator('.design-card:visible');
  await expect.poll(() => cards.count()).toBeGreaterThan(40);
  const shipped = await cards.count();
  speakAgain();
  await press(app, 'Try again');
  await expect.poll(() => cards.count()).toBe(shipped + 2);
  await library.getByRole('searchbox').fill('harvest');
  await app
    .text('.design-card:not([hidden]) h3 + p')
    .toBe('A warm page for a farm, a bakery or a market stall.');
  await library.getByRole('searchbox').fill('CLAY town');
  await library.getByRole('tab', { name: '3D' }).click();
  await expect.poll(() => cards.count()).toBe(1);

  await cards.getByRole('button').click();
  await app.text('.studio-chat').toContain('in the style Clay Town');
  await page.locator(box).fill('Pottery classes');
  await leaveScreen(app);
  await openScreen(app, 'studio');
  await app.text('.studio-chat').toContain('in the style Clay Town');
  await expect.poll(() => page.locator(box).inputValue()).toBe('Pottery classes');
  await page.locator(box).press('Enter');
  await app.text(live).toContain('Planning the pages');
  await buildEnds(app);
  await say(app, 'And a price list');
  await buildEnds(app);
  await app.texts(messages).toHaveLength(4);
  const [first, second] = platform.requests(START).map(({ body }) => body as Record<string, unknown>);
  expect(first).toMatchObject({ design_style_id: '3d_clay_town', design_palette: { bg: '#F8EFE3' } });
  expect(second).not.toHaveProperty('design_style_id');
  expect(second?.conversation_history).toHaveLength(2);
  await expect.poll(() => page.locator('.studio-picker :checked').innerText()).toBe('Pottery classes');

  const shown = await preview(app);
  await expect
    .poll(() => shown.locator('body').evaluate((body) => getComputedStyle(body).backgroundColor))
    .toBe('rgb(248, 239, 227)');
  await expect.poll(() => shown.locator('section').allInnerTexts()).toContain('And a price list');
});

test('a build is found again after leaving, and goes on over cut streams with no word twice', async () => {
  const app = await inBuilder(await sharedApp());
  const { page, platform } = app;
  (await platform.area('studio')).cutStreamsAfter(9);
  await say(app, 'A box for allergies');
  await app.text(live).toContain('box for');
  await leaveScreen(app);
  await openScreen(app, 'studio');
  await buildEnds(app);
  await app
    .text(`${messages}:last-child`)
    .toMatch(/^A box for allergies is on the start page now\.\s+Customers/);
  const streams = platform.requests('GET /api/generate/job/{job}/stream').map(({ query }) => query.after);
  expect(streams.slice(0, 3)).toEqual(['0', '0', '9']);

  await page.locator(box).fill('kept');
  await page.locator('.studio-picker').selectOption('Shift plan');
  await app.text(messages).toContain('Shift plan');
  await expect.poll(() => page.locator(box).inputValue()).toBe('');
  await page.locator('.studio-picker').selectOption('Order ahead');
  await app.text(messages).toContain('order bread');
  await expect.poll(() => page.locator(box).inputValue()).toBe('kept');
});

test('a new app stays open when a list of apps that was requested before it arrives late', async () => {
  const app = await inBuilder(await sharedApp());
  await leaveScreen(app);
  const listApps = holdNext(app, 'GET /api/apps', { body: [{ id: 'app-orders', name: 'Order ahead' }] });
  await openScreen(app, 'studio');
  await press(app, 'New application');
  await say(app, 'Pottery classes');
  await app.text(live).toContain('Planning');
  listApps();
  await buildEnds(app);
  await app.texts(messages).toHaveLength(2);
  await app.text(messages).toContain('Pottery classes');
  await expect.poll(() => app.page.locator('.studio-picker :checked').innerText()).toBe('Pottery classes');
});

test('"Stop" brings the files back, talk changes none, and a failed build says why', async () => {
  const app = await inBuilder(await sharedApp());
  const { page } = app;
  const home = async () => {
    const area = await openFile(app, 'pages/Home.jsx');
    const text = await area.inputValue();
    await tab(app, 'Chat');
    return text;
  };
  const before = await home();
  await say(app, 'Stop me slowly');
  await page.locator(live).getByRole('button', { name: 'Stop' }).click();
  await confirm(app, 'Stop');
  await buildEnds(app);
  await app.texts(messages).toHaveLength(6);
  await page.getByRole('button', { name: 'Talk' }).click();
  await say(app, 'What would you add?');
  await buildEnds(app);
  await app.text(`${messages}:last-child`).toContain('Nothing in the app has changed');
  expect(await home()).toBe(before);

  await page.getByRole('button', { name: 'Build', exact: true }).click();
  await say(app, 'Please fail');
  await app
    .text('.studio-chat [role=alert]')
    .toBe('The build failed: The builder ran out of room for this app.');
  expect(await home()).toBe(before);
});

test('a refused message stays in the box; one whose answer was lost is never built twice', async () => {
  const app = await inBuilder(await sharedApp());
  const { page, platform } = app;
  const detail = 'Your plan has no builds left this month.';
  const takeBack = platform.answer(START, { status: 400, body: { detail } });
  await say(app, 'One more page');
  await app.text('.studio-chat [role=alert]').toBe(detail);
  await expect.poll(() => page.locator(box).inputValue()).toBe('One more page');
  takeBack();

  (await platform.area('studio')).loseNextStart();
  await page.locator(box).press('Enter');
  await app.text(live).toContain('Planning');
  await buildEnds(app);

  // the answer to the build's start is lost, and so is the answer when the app checks whether it has started
  (await platform.area('studio')).loseNextStart();
  platform.answer('GET /api/generate/active-job', { cut: true, times: 1 });
  await say(app, 'A second page');
  await app.text('.studio-chat [role=alert]').toContain('it won’t be built twice');
  await pause(2500); // the platform finishes the build meanwhile
  await page.locator(box).press('Enter');
  await buildEnds(app);
  await app
    .texts('.studio-said')
    .toEqual([expect.anything(), expect.anything(), expect.anything(), 'One more page', 'A second page']);
});

test('unsaved text outlives tabs, builds and other screens, and whose lines stay is asked where an agent has changed the same', async () => {
  const app = await inBuilder(await sharedApp());
  const { page, platform } = app;
  const SAVE = 'POST /api/appfiles';
  const csv = await openFile(app, 'data/prices.csv');
  const save = page.getByRole('button', { name: 'Save', exact: true });
  await expect.poll(() => save.isDisabled()).toBe(true);
  await csv.fill('bread,price\nRye,25\n');
  platform.answer(SAVE, { status: 500, times: 1 });
  await save.click();
  await page.locator('.ns-toast.error').waitFor();
  await expect.poll(() => csv.inputValue()).toBe('bread,price\nRye,25\n');
  await save.click();
  await expect.poll(() => save.isDisabled()).toBe(true);
  expect(platform.requests(SAVE).at(-1)?.body).toMatchObject({ content: 'bread,price\r\nRye,25\r\n' });

  const home = await openFile(app, 'pages/Home.jsx');
  const before = await home.inputValue();
  await home.fill(before.replace('Order today', 'Order now'));
  await tab(app, 'Chat');
  await say(app, 'A box for allergies');
  await buildEnds(app);
  await openScreen(app, 'design');
  await openScreen(app, 'studio');
  const opened = await openFile(app, 'pages/Home.jsx');
  await expect.poll(() => opened.inputValue()).toMatch(/Order now[^]*A box for allergies/);
  await expect.poll(() => page.locator('.studio-files .edited').innerText()).toBe('pages/Home.jsx');
  const theirs = before.replace('Order today', 'Order by phone');
  const file = { path: 'pages/Home.jsx', content: theirs, file_type: 'file' };
  await app.qv2.create.call('POST', '/api/appfiles', file, { 'X-App-Id': 'app-orders' });
  await save.click();
  await app.text('dialog[open] table').toMatch(/Order now[^]*Order by phone/);
  await confirm(app, 'Save mine over it');
  await expect.poll(() => page.locator('.studio-files .edited').count()).toBe(0);
  await expect
    .poll(async () => (await preview(app)).locator('section').allInnerTexts())
    .toContain('Order now, pick up tomorrow.');

  await press(app, 'Delete');
  await confirm(app, 'Delete');
  await app.texts('.studio-files li').not.toContain('pages/Home.jsx');
  await app.text('.studio-editor').toBe('Select a file to view');
});

test('what was typed into a file that an agent has deleted stays in reach, and it isn’t made anew unless the owner says so', async () => {
  const app = await inBuilder(await sharedApp());
  const { page, platform } = app;
  const path = 'pages/Menu.jsx';
  const menu = await openFile(app, path);
  await menu.fill('// Ours');
  await app.qv2.create.call('DELETE', `/api/appfiles?path=${path}`, null, { 'X-App-Id': 'app-orders' });
  await tab(app, 'Chat');
  await tab(app, 'Code');
  await app.text('.studio-editor [role=alert]').toContain('changed');
  await expect.poll(() => menu.inputValue()).toBe('// Ours');
  await press(app, 'Save');
  await app.text('dialog[open] table').toMatch(/Ours[^]*removed elsewhere/);
  await confirm(app, 'Use the newer version');
  await app.texts('.studio-files li').not.toContain(path);
  await app.text('.studio-editor').toBe('Select a file to view');
  expect(platform.requests('POST /api/appfiles')).toEqual([]);
  await expect.poll(() => page.locator('.studio-files .edited').count()).toBe(0);
});

test('a run of changes shows its steps; one can be restored and undone, but only if the plan includes that', async () => {
  const app = await inBuilder(await sharedApp());
  const { page, platform } = app;
  const controls = await platform.area('studio');
  await tab(app, 'Saved versions');
  const run = page.locator('.studio-version', { hasText: '12 changes in a row' });
  await run.getByRole('button', { name: 'Show the steps' }).click();
  await expect.poll(() => run.locator('.studio-steps li').count()).toBe(12);
  await page.getByRole('searchbox', { name: 'Search the versions' }).fill('basket');
  await app.texts('.studio-version').toHaveLength(1);

  const restore = run.locator('.studio-steps li', { hasText: 'Basket' }).getByRole('button');
  controls.allowRestoring(false);
  await restore.click();
  await confirm(app, 'Revert');
  await app.text('.ns-toast').toContain('part of the Zaruza plan');
  controls.allowRestoring(true);
  await restore.click();
  await confirm(app, 'Revert');
  await app.text('dialog[open]').toContain('Version restored');
  const paths = async () => {
    const tree = await app.qv2.create.call('GET', '/api/appfiles/tree', null, { 'X-App-Id': 'app-orders' });
    return JSON.stringify(tree);
  };
  expect(await paths()).not.toContain('Basket');
  await confirm(app, 'Undo');
  await expect.poll(paths).toContain('Basket');

  await tab(app, 'Chat');
  await say(app, 'Go on slowly');
  await tab(app, 'Saved versions');
  await expect.poll(() => page.locator('.studio-restore').first().isDisabled()).toBe(true);
});

test('an app is published, and a taken subdomain says so under its field', async () => {
  const app = await inBuilder(await sharedApp());
  const { page, platform } = app;
  await page.locator('.studio-picker').selectOption('Shift plan');
  await tab(app, 'Publish');
  await press(app, 'Edit');
  const field = page.getByLabel('Zevovozo subdomain');
  await field.selectText();
  await field.pressSequentially(' Bread ');
  await field.press('Enter');
  await app.text('.studio-panel .failure').toContain('taken');
  await expect.poll(() => field.inputValue()).toBe(' Bread ');
  await press(app, 'Cancel');
  await press(app, 'Publish');
  await app.text('dialog[open]').toContain('Version 1');
  const address = `${platform.address}/p/app-shifts`;
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(address);
  await confirm(app, 'Close');
  await app.text('.ns-badge.ok').toBe('Published · Version 1');
  expect(await (await fetch(address)).text()).toContain('Who works when.');

  // publishing again takes so long that the owner copies something else meanwhile
  const PUBLISH = 'POST /api/apps/{app}/publish';
  const published = platform.requests(PUBLISH).length;
  const letPublish = holdNext(app, PUBLISH);
  await press(app, 'Publish the new version');
  await expect.poll(() => platform.requests(PUBLISH).length).toBe(published + 1);
  await page.evaluate(() => navigator.clipboard.writeText('Two loaves'));
  await tab(app, 'Chat');
  letPublish();
  await app.texts('.ns-toast').toContain('Your app is live');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('Two loaves');
});

test('without the list of apps no new one is opened; after a restart the build is found again', async () => {
  const app = await openApp();
  await app.mainView();
  const { page, platform, computer } = app;
  await openScreen(app, 'studio');
  await page.locator('.studio-picker').selectOption('Shift plan');
  await app.text(messages).toContain('Shift plan');
  await say(app, 'A page for holidays slowly');
  await app.text(live).toContain('holidays');
  await app.quit();

  const again = await openApp({ platform, computer });
  await again.mainView();
  platform.answer('GET /api/apps', { status: 503, times: 1 });
  await openScreen(again, 'studio');
  await again.text('#embed-host [role=alert]').not.toBe('');
  await expect.poll(() => again.page.locator(box).count()).toBe(0);
  await press(again, 'Try again');
  await again.text(live).toContain('A page for holidays');
  await expect.poll(() => again.page.locator('.studio-picker :checked').innerText()).toBe('Shift plan');
});

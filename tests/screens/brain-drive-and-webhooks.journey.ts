// Who may read the notebooks, what is masked in them, and sources that come from a drive, a webhook or a meeting.
import { expect, test } from 'vitest';
import { choose, DIALOG, dropInto, openNotebook, SHEET } from '../support/brain.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { becomeSecondOwner, openScreen, openTab, press } from '../support/screens.ts';

test('numbers are masked in one source, in three, and in the next upload; the logs name the readers', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const office = (await platform.area('brain')).ownBrain().notebooks[0]!;
  const textOf = (name: string) => office.sources.find((source) => source.name === name)!.text;
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office', 'sources');

  await page.locator('.brain-source-list .list-row', { hasText: 'Emergency contacts' }).click();
  await expect.poll(() => page.locator('.brain-text').inputValue()).toContain('555-0119');
  await press(app, 'Mask sensitive text');
  await press(app, 'Find sensitive text', SHEET);
  await page.locator(SHEET).getByLabel('555-0163').uncheck();
  await press(app, 'Mask selected text', SHEET);
  await expect.poll(() => page.locator('.brain-text').inputValue()).toContain('Marco, [phone number]');
  expect(textOf('Emergency contacts')).toContain('555-0163');
  const remembered = () => page.evaluate(() => JSON.stringify({ ...localStorage }));
  await expect.poll(remembered).toContain('[phone number]');
  await expect.poll(() => remembered()).not.toContain('555-0119');

  await openTab(app, 'chat');
  await press(app, 'All sources (4)');
  await page.locator(SHEET).getByLabel('Price list').uncheck();
  await press(app, 'Mask sensitive text…', SHEET);
  await app.text(`${SHEET} h2`).toBe('Mask sensitive text in 3 sources');
  await press(app, 'Find sensitive text', SHEET);
  await page.locator(SHEET).getByLabel('eva@northside.example').uncheck({ timeout: 15_000 });
  await expect.poll(() => page.locator(SHEET).getByLabel('Keep the original').isDisabled()).toBe(true);
  await press(app, 'Mask selected text', SHEET);
  await expect.poll(() => textOf('Suppliers')).toContain('[phone number] or write to eva@northside.example');
  expect(textOf('Emergency contacts')).not.toContain('555-0163');

  await press(app, 'More');
  await choose(app, 'Automatic masking');
  await page.locator(SHEET).getByLabel('Mask new sources automatically').check();
  await press(app, 'Save', SHEET);
  await app.texts(SHEET).toEqual([]);
  await openTab(app, 'sources');
  await press(app, 'Add sources');
  await press(app, 'Paste text');
  await page.locator(`${DIALOG} textarea`).fill('Call Lior at 555-0199.');
  await press(app, 'Save', DIALOG);
  await expect.poll(() => office.sources.at(-1)!.text).toBe('Call Lior at [phone number].');

  await openTab(app, 'permissions');
  await app.text('.ns-card:visible').toContain('Maya');
  await press(app, 'More');
  await choose(app, 'Access log');
  await app.text(`${SHEET} .panel-row`).toMatch(/^Dana Levi · /);
  await press(app, 'Agents', SHEET);
  await app.texts(`${SHEET} .panel-row-title`).toEqual(['Maya · Asked a question']);
});

test('only an administrator sees logs, costs and failed sources', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const tabs = () => page.locator('.brain-notebook [role=tab]:visible').count();
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office');
  await expect.poll(tabs).toBe(8);
  await dropBroken();
  await press(app, 'Back');
  await press(app, 'More');
  await choose(app, 'Failed sources');
  await expect.poll(() => page.locator(SHEET).innerText(), { timeout: 15_000 }).toContain('broken.txt');

  (await platform.area('brain')).administrators.clear();
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office');
  await expect.poll(tabs).toBe(7);
  await press(app, 'Back');
  await press(app, 'More');
  await expect.poll(() => page.getByRole('menuitem').count()).toBe(3);

  async function dropBroken() {
    await openTab(app, 'sources');
    await dropInto(app, [{ name: 'broken.txt' }]);
    const row = page.locator('.brain-source-list .list-row', { hasText: 'broken.txt' });
    await expect.poll(() => row.innerText(), { timeout: 15_000 }).toContain('Failed');
  }
});

test('a folder of the drive is imported up to the limit, and a webhook’s address takes what is sent to it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'brain');
  await openNotebook(app, 'Office', 'sources');
  await press(app, 'Google Drive');
  const row = (name: string) => page.locator(`${SHEET} li`, { hasText: name });
  await row('Broken scan').getByRole('checkbox').check();
  await row('Invoices').getByRole('button', { name: 'Select all files' }).click();
  await app.text(`${SHEET} .brain-drive-foot`).toMatch(/100 of up to 100[^]*isn’t selected. The last file/);
  await row('Invoices').locator('.list-row').click();
  await press(app, 'Show more', SHEET);
  await expect.poll(() => page.locator(`${SHEET} li`).count()).toBe(100);
  await page.locator(`${SHEET} input[type=search]`).fill('1130');
  await page.keyboard.press('Enter');
  await app.texts(`${SHEET} li bdi`).toEqual(['Invoice 1130.pdf']);
  await press(app, 'Import', SHEET);
  await expect
    .poll(() => page.locator(`${SHEET} [role=status]`).innerText(), { timeout: 20_000 })
    .toBe('Imported: 99 of 100. Failed: 1');
  await app.text(`${SHEET} .panel-row:has(.bad)`).toContain('Broken scan.pdf');
  await page.keyboard.press('Escape');
  await app.text('[data-tab=sources]').toBe('Sources 104');
  (await platform.area('connections')).setDrive('expired');
  await press(app, 'Google Drive');
  await press(app, 'Open “Accounts and channels”', SHEET);
  await page.locator('#embed-host[data-screen=channels]').waitFor();

  await openScreen(app, 'brain');
  await press(app, 'More');
  await choose(app, 'Inbound webhooks');
  await page.locator(SHEET).getByPlaceholder('Name', { exact: true }).fill('Orders');
  await press(app, 'Create', SHEET);
  const webhook = page.locator('.brain-webhook', { hasText: 'Orders' });
  await webhook.getByRole('button', { name: 'Copy' }).click();
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  await expect.poll(copied).toMatch(/\/ingest$/);
  const address = await copied();
  const send = async () => {
    const body = JSON.stringify({ title: 'Order 7', text: 'Forty rolls for Friday.' });
    return (await fetch(address, { method: 'POST', body })).status;
  };
  expect(await send()).toBe(202);
  await webhook.getByRole('switch').click();
  await expect.poll(send).toBe(403);
  await page.keyboard.press('Escape');
  await press(app, 'More');
  await choose(app, 'Inbound webhooks');
  await expect.poll(() => webhook.innerText()).toContain('Office · 1 request');
  await webhook.getByRole('button', { name: 'Delete' }).click();
  await press(app, 'Delete', DIALOG);
  await expect.poll(send).toBe(404);
  await page.keyboard.press('Escape');
  await openNotebook(app, 'Office', 'sources');
  await page.getByPlaceholder('Search sources').fill('order 7');
  await app.texts('.brain-source-list .name').toEqual(['Order 7.txt']);
  await expect
    .poll(() => page.evaluate(() => JSON.stringify({ ...localStorage })))
    .not.toContain(address.split('/').at(-2));
});

test('a bot goes to a meeting and brings back what was said; each refusal has its sentence', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const JOIN = 'POST /api/meetings/join';
  const send = async (link: string) => {
    await page.getByLabel('Meeting link').fill(link);
    await page.keyboard.press('Enter');
  };
  const line = () => app.text('.brain-send + p');
  await openScreen(app, 'brain');
  await openTab(app, 'meetings');
  const meeting = page.locator('.panel-row', { hasText: 'meet.practice.example/new' });
  await send('https://meet.practice.example/new');
  await line().toMatch(/^On its way/);
  await send('https://meet.practice.example/new');
  await line().toMatch(/already on its way/);
  for (const [status, sentence] of [
    [401, /^Your session has ended/],
    [503, /aren’t available right now/],
    [500, /^Couldn’t send/],
  ] as const) {
    platform.answer(JOIN, { status, times: status === 401 ? 2 : 1 });
    await send('https://meet.practice.example/other');
    await line().toMatch(sentence);
  }
  const refuse = holdNext(app, JOIN, { status: 503 });
  await send('https://meet.practice.example/left');
  await openTab(app, 'record');
  refuse();
  await app
    .text('.ns-toast.error')
    .toMatch(/in “.?Meetings.?” couldn’t be finished\. Meeting assistants aren’t/);
  await openTab(app, 'meetings');
  await expect.poll(() => meeting.innerText(), { timeout: 25_000 }).toContain('Done');
  await meeting.getByRole('button', { name: 'Summarize' }).click();
  await expect.poll(() => meeting.innerText(), { timeout: 20_000 }).not.toContain('Summariz');
  await meeting.getByRole('button', { name: 'Details' }).click();
  await app.text(SHEET).toMatch(/more flour from May.*Next steps.*Eva Stern: Then you need/s);

  await becomeSecondOwner(app);
  await openScreen(app, 'brain');
  await openTab(app, 'meetings');
  await send('https://meet.practice.example/new');
  await line().toMatch(/^Your plan doesn’t include/);
  await press(app, 'See plans');
  await page.locator('#embed-host[data-screen=upgrade]').waitFor();
});

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openService } from './connections.ts';
import { cardOf, openPanel, press } from '../support/work-panels.ts';

const names = '.plugin-card:not([aria-hidden]) h3';
const GRANTS = 'PUT /api/connections/instances/{id}/grants';

test('a service is found, signed in at after a sign-in was given up, and shared in the same dialog', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const panel = await openPanel(app, 'btn-connections');
  await press(panel, 'Documents & files');
  await app.texts(names).toEqual(['Google Drive', 'Google Sheets', 'Dropbox', 'Notion', 'OneDrive', 'Box']);
  await panel.getByRole('searchbox').fill('slack');
  await press(panel, 'Clear filters');
  await page.keyboard.type(' online S');
  await app.texts(names).toEqual(['Online shop']);

  const dialog = await openService(app, 'Online shop');
  async function signIn(answer: string) {
    await press(dialog, 'Connect');
    await page.getByRole('textbox', { name: 'Your store’s URL' }).fill(answer);
    await page.keyboard.press('Enter');
  }
  await signIn(' ');
  await signIn('first');
  await press(dialog, 'Check now');
  await app.text('.connector-note').toContain('Not connected yet');
  // the app still waits for the sign-in after its dialog and its panel have closed
  await page.keyboard.press('Escape');
  await openPanel(app, 'btn-connections');
  await app.texts(names).toEqual(['Online shop']);
  await press(await openService(app, 'Online shop'), 'Cancel');
  await signIn('bakery');
  await expect.poll(computer.opened).toHaveLength(2);
  const starts = platform.requests('GET /api/connections/oauth/shop/start');
  expect(starts.map(({ query }) => query.input)).toEqual(['first', 'bakery']);

  const accountId = platform.addAccount('shop', 'Bakery shop');
  await press(dialog, 'Check now');
  await press(dialog, 'Share');
  for (const name of ['Iris', 'Ben']) await dialog.getByRole('switch', { name }).click();
  await expect
    .poll(() => app.qv2.instanceGrants(accountId))
    .toMatchObject({ agent_ids: ['agent-iris', 'agent-ben'] });
  // Ben's access is taken away on another device: pressing another agent's switch must not give it back
  await app.qv2.setInstanceGrants(accountId, ['agent-iris']);
  await dialog.getByRole('switch', { name: 'Omar' }).click();
  await expect
    .poll(() => app.qv2.instanceGrants(accountId))
    .toMatchObject({ agent_ids: ['agent-iris', 'agent-omar'] });
  await expect.poll(() => dialog.getByRole('switch').first().getAttribute('aria-label')).toBe('Maya');

  // the switches show the list that the platform answers with, even if it isn't the one that the app has sent
  platform.answer(GRANTS, { body: { agent_ids: ['agent-maya'], capability_enabled_for: [] }, times: 1 });
  await dialog.getByRole('switch', { name: 'Maya' }).click();
  await dialog.getByText('some agents can’t use it yet').waitFor();
  await expect.poll(() => dialog.getByRole('switch', { checked: true }).count()).toBe(1);

  await page.keyboard.press('Escape');
  await app.text('.plugin-card:not([aria-hidden]) .state-tag').toBe('Connection saved');
  await app.text('#workspace-body :focus').toBe('Details');
  await panel.getByRole('searchbox').fill('');
});

test('an expired account needs attention, and is removed by a second click, also after a failure', async () => {
  const app = await sharedApp();
  const removal = 'DELETE /api/connections/instances/connection-invoices';
  await press(await openPanel(app, 'btn-connections'), 'Connected · 6');
  await expect.poll(() => cardOf(app, 'Invoices').innerText()).toContain('Needs attention');
  const dialog = await openService(app, 'Invoices');
  app.platform.answer(removal, { status: 500, times: 1 });
  await press(dialog, 'Remove');
  expect(app.platform.requests(removal)).toEqual([]);
  await press(dialog, 'Disconnect this account?');
  await dialog.getByRole('alert').waitFor();
  await press(dialog, 'Remove');
  await press(dialog, 'Disconnect this account?');
  await dialog.getByRole('listitem').waitFor({ state: 'detached' });
  await app.page.mouse.click(5, 300);
  await app.texts(names).toEqual(['Calendar', 'Notes', 'Google Drive', 'IMAP', 'Gmail']);
  await expect.poll(() => app.page.locator('[type=search]:focus').count()).toBe(1);
});

test('a refused token or server keeps its form, no token stays behind, and a partial catalogue says so', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.answer('GET /api/connections/apps', { status: 503, times: 1 });
  const panel = await openPanel(app, 'btn-connections');
  await panel.getByText('this list is incomplete').waitFor();

  let dialog = await openService(app, 'Zendesk');
  await press(dialog, 'Paste token');
  await page.keyboard.type('wrong-s3cret');
  await dialog.getByLabel('Subdomain').fill('bakery');
  for (const _ of [1, 2]) {
    await press(dialog, 'Save connection');
    await app.texts('dialog .write-why').toEqual(['Couldn’t connect: Check the token and try again.']);
  }
  await expect.poll(() => dialog.getByLabel('Token or API key').inputValue()).toBe('wrong-s3cret');
  await dialog.getByLabel('Token or API key').fill(' good-s3cret ');
  await page.keyboard.press('Enter');
  await dialog.getByText('1 connected account').waitFor();
  expect(platform.requests('POST /api/connections/connectors/zendesk/connect').at(-1)?.body).toMatchObject({
    token: 'good-s3cret',
    connect_fields: { subdomain: 'bakery' },
  });
  await press(dialog, 'Close');
  await expect.poll(() => panel.getByText('this list is incomplete').isVisible()).toBe(false);

  dialog = await openService(app, 'MCP server');
  const token = await dialog.getByLabel('Access token').elementHandle();
  async function add(url: string) {
    await dialog.getByLabel('Access token').fill('mcp-s3cret');
    await dialog.getByLabel('Server URL').fill(url);
    await page.keyboard.press('Enter');
  }
  await add('ftp://tools.example');
  await app.texts('dialog .write-why').toEqual([expect.stringContaining('Enter a full http')]);
  await add('https://wrong.example');
  await app.texts('dialog .write-why').toEqual([expect.stringContaining('Check the server URL')]);
  await page.keyboard.press('Escape');
  await press(page.locator('dialog.confirm-dialog'), 'Discard');
  await expect.poll(() => token?.evaluate((field: HTMLInputElement) => field.value)).toBe('');

  await openService(app, 'MCP server');
  await add('https://tools.example/mcp');
  await dialog.getByText('Connection verified: 3 tools discovered.').waitFor();
  await expect.poll(() => dialog.innerText()).not.toContain('has not been verified');
  await dialog.getByRole('button', { name: 'Share' }).waitFor();
  await page.keyboard.press('Escape');
  const crashLog = join(app.computer.profile, 'crash-log.jsonl');
  const kept = await page.evaluate(() =>
    JSON.stringify([localStorage, sessionStorage, document.body.innerHTML]),
  );
  expect(kept + (existsSync(crashLog) ? readFileSync(crashLog, 'utf8') : '')).not.toContain('s3cret');

  await press(panel, 'Built-in · 2');
  await press(cardOf(app, 'Create an image'), 'Open');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Create an image: ');
});

test('of 500 services each can be found, and scrolling reaches the last', async () => {
  const app = await sharedApp();
  app.platform.addManyServices();
  const panel = await openPanel(app, 'btn-connections');
  await panel.getByRole('searchbox').fill('service 499');
  await app.texts(names).toEqual(['Service 499']);
  await panel.getByRole('searchbox').fill('');
  await expect
    .poll(async () => {
      await panel.evaluate((body) => body.scrollTo(0, body.scrollHeight));
      return cardOf(app, 'Create an image').isVisible();
    })
    .toBe(true);
});

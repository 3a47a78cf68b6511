import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, press, returnToWindow } from '../support/screens.ts';

const GRANTS = '/api/connections/instances/{id}/grants';

async function openTab(app: Journey, tab: string) {
  const box = await openScreen(app, 'channels');
  await box.locator(`[data-tab=${tab}]`).click();
  return box.locator('[role=tabpanel]:not([hidden])');
}

const confirm = (app: Journey, name: string) =>
  app.page.locator('dialog[open]').getByRole('button', { name, exact: true }).click();

test('connectors are connected by token, sign-in, a typed value and an address, then shared and disconnected', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const panel = await openTab(app, 'connectors');
  const row = (provider: string) => panel.locator(`[data-provider=${provider}]`);
  const dialog = page.locator('dialog[open]');

  await row('make').getByRole('button', { name: 'Connect' }).click();
  await page.keyboard.type('wrong-one');
  await press(app, 'Save and connect');
  await row('make').getByText('Could not connect').waitFor();
  const token = row('make').getByRole('textbox');
  await expect.poll(() => token.inputValue()).toBe('wrong-one');
  await token.fill(' right-one ');
  await press(app, 'Save and connect');
  await row('make').getByRole('button', { name: 'Migration report' }).click();
  await dialog.getByText('Migratable: 62.5%').waitFor();
  for (const part of [
    'Unreadable: 1',
    'Webhooks: 2',
    'Data stores: 1',
    'Setup step',
    '+6 more',
    'Part of your Make account',
  ])
    await expect.poll(() => dialog.innerText()).toContain(part);
  await page.keyboard.press('Escape');

  await row('make').getByRole('button', { name: 'Share' }).click();
  for (const agent of ['Ben', 'Iris']) await dialog.getByLabel(agent).check();
  await dialog.getByRole('tab', { name: 'Apps' }).click();
  await dialog.getByLabel('Order ahead').check();
  await confirm(app, 'Save');
  await dialog.waitFor({ state: 'detached' });
  expect(platform.requests(`PUT ${GRANTS}`).at(-1)?.body).toEqual({
    agent_ids: ['agent-ben', 'agent-iris'],
    app_ids: ['app-orders'],
  });
  await row('make').getByRole('button', { name: 'Disconnect' }).click();
  await confirm(app, 'Disconnect');
  await row('make')
    .getByText(/^No .Make. accounts connected yet/)
    .waitFor();

  // a canceled sign-in can begin again at once, and a finished one shows without a refresh
  const outlook = row('outlook').getByRole('button', { name: /^Connect/ });
  await outlook.click();
  await panel.getByText('Finish signing in').waitFor();
  await press(app, 'Cancel');
  await panel.getByText(/cancel/i).waitFor();
  await outlook.click();
  await panel.getByText('Finish signing in').waitFor();
  platform.addAccount('outlook', 'Bakery mail');
  await row('outlook').getByText('Bakery mail').waitFor();
  await app.text('.ns-toasts').toContain('The connection is ready.');
  await expect.poll(() => panel.getByText('Finish signing in').count()).toBe(0);

  await row('shop')
    .getByRole('button', { name: /^Connect/ })
    .click();
  await page.keyboard.type('olive.example\n');
  await expect
    .poll(() => platform.requests('GET /api/connections/oauth/shop/start').at(-1)?.query.input)
    .toBe('olive.example');
  await expect.poll(computer.opened).toHaveLength(3);

  await press(app, 'Add MCP server');
  await panel.getByLabel('Server URL').fill('https://wrong.example');
  await panel.getByLabel('Access token').fill('s3cret');
  await press(app, 'Connect and validate');
  await panel.getByText('Could not connect the MCP server').waitFor();
  await expect.poll(() => panel.getByLabel('Access token').inputValue()).toBe('');
  await panel.getByLabel('Server URL').fill('https://tools.example/mcp');
  await page.keyboard.press('Enter');
  await panel.getByText('Tools: 3').waitFor();
});

test('a sign-in that runs out, or whose browser doesn’t open, says so and can begin again', async () => {
  const app = await sharedApp();
  const panel = await openTab(app, 'connectors');
  const connect = panel.locator('[data-provider=outlook]').getByRole('button', { name: /^Connect/ });
  await connect.click();
  await panel.getByText('Finish signing in').waitFor();
  const [attempt] = await app.qv2.oauthList();
  app.tellWindow('oauth:state', { ...attempt!, status: 'timeout' });
  await panel.getByRole('alert').waitFor();

  writeFileSync(join(app.computer.programs, 'xdg-open'), 'exit 4\n', { flag: 'a' });
  await connect.click();
  await app.text('#embed-host [role=alert]').toMatch(/browser/i);
  await expect.poll(() => panel.getByText('Finish signing in').count()).toBe(0);
  await app.page.locator('[data-tab=social]').click();
  await app.page.locator('[data-network=x]').click();
  await app.text('#embed-host [role=tabpanel]:not([hidden]) [role=alert]').toMatch(/browser/i);
});

test('an app is found by its last letters, and a connector of that lane leads there and starts it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const panel = await openTab(app, 'apps');
  await panel.getByText('Popular apps').waitFor();
  platform.answer('GET /api/connections/apps', { delay: 900, times: 1 });
  await panel.getByRole('searchbox').pressSequentially('air');
  await page.waitForTimeout(450);
  await panel.getByRole('searchbox').fill('miro');
  await expect
    .poll(() => panel.locator('[data-app]').evaluateAll((all) => all.map((one) => one.dataset.app)))
    .toEqual(['miro']);
  await page.waitForTimeout(700);
  await expect.poll(() => panel.locator('[data-app]').count()).toBe(1);
  await press(app, 'Connect');
  await panel.getByText('Finish signing in').waitFor();
  platform.addAccount('composio:miro', 'Menu board');
  await panel.getByText('Menu board').waitFor();

  await page.locator('[data-tab=connectors]').click();
  await page.locator('[data-provider=typeform]').getByRole('button').click();
  await app.text('#embed-host [aria-selected=true]').toBe('Apps');
  await expect.poll(() => platform.requests('POST /api/connections/apps/typeform/connect')).toHaveLength(1);
});

test('numbers stand under their accounts, a notice keeps its direction, and a name typed survives a return', async () => {
  const app = await sharedApp();
  const { page } = app;
  const panel = await openTab(app, 'whatsapp');
  await panel.getByText('3 numbers in 2 business accounts').waitFor();
  await expect.poll(() => panel.locator('.conn-notice').getAttribute('dir')).toBe('rtl');
  const catering = panel.locator('[data-account="208811934"]');
  await catering.getByRole('button', { name: 'Edit name' }).click();
  await page.keyboard.type('Catering');
  await press(app, 'Add number');
  await panel.getByText('Finish signing in').waitFor();
  await catering.getByLabel('Name', { exact: true }).focus();
  await returnToWindow(app);
  await panel.getByText('Finish signing in').waitFor({ state: 'detached' });
  await page.keyboard.type(' desk\n');
  await catering.getByRole('heading', { name: 'Catering desk' }).waitFor();

  await panel.locator('[data-number=number-service]').getByRole('button').click();
  await app.text('#chat-title').toContain('נועה');
});

test('a mailbox is connected by password or at Google; after a refusal only the password is typed again', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const panel = await openTab(app, 'mail');
  await press(app, 'Other provider');
  async function fill(provider: string, email: string, password: string) {
    await panel.getByLabel('Email provider').selectOption({ label: provider });
    await panel.getByLabel('Email address').fill(email);
    await panel.getByLabel('App password').fill(password);
    await page.keyboard.press('Enter');
  }
  let answer = () => {};
  platform.answer('POST /api/connections/imap/connect', {
    ...{ until: new Promise<void>((resolve) => (answer = resolve)), times: 1 },
  });
  await fill('Fastmail', 'shop@olive.example', 'wrong');
  // the form is locked while the account is being checked: a provider chosen now would neither be checked nor saved
  await expect.poll(() => panel.getByLabel('App password').isEditable()).toBe(false);
  await panel.getByLabel('Email provider').press('ArrowDown');
  await expect
    .poll(() => panel.getByLabel('Email provider').locator(':checked').textContent())
    .toBe('Fastmail');
  answer();
  await panel.getByText('The mail server refused this password').waitFor();
  await page.keyboard.type('right\n');
  await panel.getByText('Folders found: 12').waitFor();

  await press(app, 'Other provider');
  await panel.getByLabel('Email provider').selectOption({ label: 'Custom server' });
  await panel.getByLabel('IMAP server').fill('mail.olive.example');
  await fill('Custom server', 'me@olive.example', 'right');
  await panel.getByText('mail.olive.example : 993').waitFor();

  await press(app, 'Connect with Google');
  await panel.getByText('Finish signing in').waitFor();
  platform.addAccount('gmail_composio', 'cakes@olive.example');
  await panel.locator('li', { hasText: 'cakes@olive.example' }).getByRole('button', { name: 'Iris' }).click();
  await expect
    .poll(() => platform.requests('PUT /api/connections/imap/{id}/agents').at(-1)?.body)
    .toEqual({ agent_ids: ['agent-iris'] });
});

test('a social account is linked to an agent, and once the slots are full one is bought', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const panel = await openTab(app, 'social');
  const connect = (network: string) => panel.locator(`[data-network=${network}]`).click();
  await connect('tiktok');
  await panel.getByText('Finish signing in').waitFor();
  platform.finishErrand('sign-in', 'tiktok', 'Olive bakes');
  await returnToWindow(app);
  const account = panel.locator('[data-social]', { hasText: 'Olive bakes' });
  await account.getByRole('button', { name: 'Link agents' }).click();
  await account.getByLabel('Omar').check();
  await press(app, 'Save');
  await account.getByText('Used by').waitFor();
  expect(platform.requests('POST /api/agents/{agent}/social-accounts')).toHaveLength(1);

  await panel.getByText('5 of 5 account slots in use').waitFor();
  // the Social hub sells the same account slots
  const checkout = 'POST /api/connections/zernio/slots/checkout';
  const letOpen = holdNext(app, checkout);
  const hub = await openScreen(app, 'social');
  await hub.getByRole('button', { name: 'Accounts', exact: true }).click();
  await app.page.getByRole('button', { name: 'Add an account slot' }).click();
  await expect.poll(() => platform.requests(checkout)).toHaveLength(1);
  await openTab(app, 'social');
  await connect('x');
  await app.page.getByText('A payment page is still opening').waitFor();
  letOpen();
  await panel.getByText('Pay in your browser').waitFor();
  expect(platform.requests(checkout)).toHaveLength(1);
  platform.finishErrand('checkout');
  await returnToWindow(app);
  await panel.getByText('5 of 6 account slots in use').waitFor();
  await connect('x');
  await expect.poll(() => platform.requests('POST /api/connections/zernio/oauth/url')).toHaveLength(2);
});

test('a view of the Drive can cover folders on two levels, but needs at least one', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const panel = await openTab(app, 'drive');
  const dialog = page.locator('dialog[open]');
  await press(app, 'New view');
  await page.keyboard.type('Cakes\n');
  const open = (name: string) => dialog.getByRole('button', { name: `Open ${name}` }).click();
  await dialog.getByLabel('Whole Drive (no folder limit)').uncheck();
  await press(app, 'Save', 'dialog[open]');
  await dialog.getByText('Choose the whole Drive or at least one folder').waitFor();
  await dialog.getByRole('checkbox', { name: 'Recipes' }).check();
  await open('Photos');
  await dialog.getByRole('checkbox', { name: 'Cakes' }).check();
  await press(app, 'Save', 'dialog[open]');
  const view = panel.locator('[data-view]', { hasText: 'Folders (2): Recipes, Cakes' });
  await view.locator('[data-act=rename]').click();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('Sweet things');
  // a colleague renames the same selection of folders while the owner types
  const id = await view.getAttribute('data-view');
  await app.qv2.screen.api('PUT', `/api/connections/instances/${id}`, { label: 'Desserts' });
  await page.keyboard.press('Enter');
  await dialog.getByRole('row', { name: /Sweet things\s+Desserts/ }).waitFor();
  await press(app, 'Save mine over it', 'dialog:modal');
  await view.getByText('Sweet things').waitFor();
  await view.locator('[data-act=share]').click();
  await dialog.getByLabel('Iris').check();
  await press(app, 'Save', 'dialog[open]');
  await dialog.waitFor({ state: 'detached' });
  await view.locator('[data-act=delete]').click();
  await confirm(app, 'Delete');
  await view.waitFor({ state: 'detached' });

  (await platform.area('connections')).setDrive('off');
  await page.locator('#btn-embed-reload').click();
  await panel.getByText('Google Drive is turned off right now.').waitFor();
});

test('Facebook is connected in three ways, and a named connection covers two of 200 ad accounts', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const panel = await openTab(app, 'facebook');
  const dialog = page.locator('dialog[open]');
  async function disconnect() {
    await press(app, 'Disconnect');
    await confirm(app, 'Disconnect');
    await panel.getByText('Requires Facebook').waitFor();
  }
  await press(app, 'Connect with Facebook');
  await panel.getByText('Finish signing in').waitFor();
  platform.finishErrand('sign-in', 'facebook', 'Dana');
  await returnToWindow(app);
  await panel.getByText('Connected as').waitFor();
  await disconnect();

  await press(app, 'Advanced (token / MCP server)');
  await press(app, 'MCP server');
  await panel.getByLabel('Server URL').fill('https://facebook.example/mcp');
  await page.keyboard.press('Enter');
  await panel.getByText('via').waitFor();
  await disconnect();

  await press(app, 'Advanced (token / MCP server)');
  await press(app, 'Token');
  await panel.getByRole('textbox').first().fill('wrong');
  await press(app, 'Save & verify');
  await panel.getByText('Could not connect Facebook with this token').waitFor();
  await panel.getByRole('textbox').first().fill('right');
  await press(app, 'Save & verify');
  await press(app, 'New connection');
  await dialog.getByLabel('Name').fill('Books');
  await dialog.getByRole('searchbox').fill('corner books 1');
  for (const name of [/^Corner Books 1 /, /^Corner Books 12 /])
    await dialog.getByRole('checkbox', { name }).check();
  await dialog.getByLabel('Omar').check();
  // the connection is made, but sharing it fails: "Save" continues with it and makes no second one
  platform.answer(`PUT ${GRANTS}`, { status: 500, times: 1 });
  await press(app, 'Save', 'dialog[open]');
  await dialog.getByText('Could not save this connection').waitFor();
  await press(app, 'Save', 'dialog[open]');
  await panel.getByText('Ad accounts: 2').waitFor();
  expect(platform.requests('POST /api/connections/instances')).toHaveLength(1);

  // if no account is chosen, the app mustn't send an empty list, which the platform takes for all ad accounts
  await press(app, 'Accounts & agents');
  for (const name of [/^Corner Books 1 /, /^Corner Books 12 /])
    await dialog.getByRole('checkbox', { name }).uncheck();
  await dialog.getByText('No ad account is chosen').waitFor();
  await press(app, 'Save', 'dialog[open]');
  await dialog.waitFor({ state: 'detached' });
  expect(platform.requests(`PUT ${GRANTS}`).at(-1)?.body).toMatchObject({ agent_ids: [] });
  expect(platform.requests('PUT /api/connections/instances/{id}').at(-1)?.body).toMatchObject({
    scope: { ad_account_ids: [expect.any(String), expect.any(String)] },
  });
});

test('sharing can’t be changed until it was read, and every tab shows who has a connection', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.answer(`GET ${GRANTS}`, { status: 500 });
  const panel = await openTab(app, 'mail');
  const isOn = (row: string, agent: string) =>
    expect.poll(() => panel.locator(row).getByRole('button', { name: agent }).getAttribute('aria-pressed'));
  await isOn('[data-mailbox=connection-orders]', 'Ben').toBe('false');
  await page.locator('[data-tab=sharing]').click();
  const photos = panel.locator('[data-connection=connection-photos]');
  await photos.getByRole('alert').waitFor();
  await photos.getByRole('button', { name: 'Iris' }).click({ force: true });

  await page.locator('[data-tab=drive]').click();
  await page.locator('[data-view=connection-photos] [data-act=share]').click();
  const dialog = page.locator('dialog[open]');
  await dialog.getByRole('alert').waitFor();
  await expect.poll(() => dialog.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  expect(platform.requests(`PUT ${GRANTS}`).concat(platform.requests(`PATCH ${GRANTS}`))).toEqual([]);

  platform.answer(`GET ${GRANTS}`, {});
  await page.locator('[data-tab=sharing]').click();
  await isOn('[data-connection=connection-photos]', 'Omar').toBe('true');
  await photos.getByRole('button', { name: 'Iris' }).click();
  await isOn('[data-connection=connection-photos]', 'Iris').toBe('true');
  expect(await app.qv2.instanceGrants('connection-photos')).toEqual({
    agent_ids: ['agent-omar', 'agent-iris'],
    app_ids: ['app-orders'],
  });

  // the tab for mail, which was opened before this change, shows it too
  await panel.locator('[data-connection=connection-orders]').getByRole('button', { name: 'Ben' }).click();
  await isOn('[data-connection=connection-orders]', 'Ben').toBe('true');
  await page.locator('[data-tab=mail]').click();
  await isOn('[data-mailbox=connection-orders]', 'Ben').toBe('true');

  // the app reads which agents may use the mailbox before it changes that, and finishes even if the owner leaves the
  // screen meanwhile
  const read = holdNext(app, 'GET /api/connections/imap/{id}/agents');
  await panel.locator('[data-mailbox=connection-orders]').getByRole('button', { name: 'Iris' }).click();
  await leaveScreen(app);
  read();
  await expect
    .poll(async () => (await app.qv2.instanceGrants('connection-orders')).agent_ids)
    .toContain('agent-iris');
});

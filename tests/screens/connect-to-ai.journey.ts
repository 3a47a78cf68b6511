import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { expect, test } from 'vitest';
import { gate } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { leaveScreen, openScreen, press, profileFilesWith } from '../support/screens.ts';

test('a client set up from the copied block alone reads, may not write, and is refused after the revoke', async () => {
  const app = await openApp();
  const { page } = app;
  await app.mainView();
  await openScreen(app, 'mcp');
  const panel = page.locator('[role=tabpanel]:not([hidden])');
  await press(app, 'One app Only the app you choose, and nothing of your account');
  await panel.locator('select').selectOption('app-orders');
  await press(app, 'Read-only');
  await press(app, 'Create token');
  const block = await panel.locator('.ns-secret code').innerText();
  await press(app, 'Copy setup');
  await panel.getByRole('button', { name: 'Copied' }).waitFor();

  const { url, headers } = JSON.parse(block.slice(block.indexOf('{'))).mcpServers.zevovozo;
  async function connect() {
    const client = new Client({ name: 'Bench Reader', version: '3.1' });
    await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }));
    return client;
  }
  const client = await connect();
  const read = await client.callTool({ name: 'list_apps', arguments: {} });
  expect(read).toMatchObject({ isError: false, content: [{ text: 'Order ahead' }] });
  const written = await client.callTool({ name: 'write_files', arguments: { app_id: 'app-orders' } });
  expect(written.isError).toBe(true);

  await page.locator('[data-tab=activity]').click();
  await app
    .texts('[role=tabpanel]:not([hidden]) li')
    .toEqual(
      expect.arrayContaining([
        expect.stringMatching(/write_files\s+denied/),
        expect.stringMatching(/list_apps\s+success/),
      ]),
    );
  await page.locator('[data-tab=connections]').click();
  const row = panel.locator('[data-token]', { hasText: 'Bench Reader' });
  await row.getByText('Used 2 times').waitFor();
  await row.getByRole('button', { name: 'Revoke' }).click();
  await page.locator('dialog[open]').getByRole('button', { name: 'Revoke' }).click();
  await panel.getByText('MCP token revoked.').waitFor();
  await expect(connect()).rejects.toThrow();

  await app.quit();
  expect(profileFilesWith(app, headers.Authorization.slice('Bearer '.length))).toEqual([]);
});

test('a token stays until it is copied or dismissed, also when the screen is chosen again, and quitting asks about it and about one on its way', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const secrets = page.locator('#embed-host .ns-secret');
  await openScreen(app, 'mcp');
  await press(app, 'Create token');
  await secrets.first().waitFor();
  await press(app, 'Create token');
  await expect.poll(() => secrets.count()).toBe(2);
  const [second, first] = await secrets.locator('code').allInnerTexts();
  expect(second).not.toBe(first);
  await openScreen(app, 'mcp');
  await expect.poll(() => secrets.locator('code').allInnerTexts()).toEqual([second, first]);
  await secrets.first().getByRole('button', { name: 'Copy setup' }).click();
  await secrets.getByRole('button', { name: 'Copied' }).waitFor();
  await openScreen(app, 'mcp');
  await app.texts('#embed-host .ns-secret code').toEqual([first]);
  await press(app, 'Dismiss');
  await openScreen(app, 'mcp');

  const late = gate();
  platform.answer('POST /api/auth/mcp-tokens', { until: late.opened, times: 1 });
  await press(app, 'Create token');
  await leaveScreen(app);
  await page.evaluate('document.getElementById("btn-quit").click()');
  await app.text('dialog.confirm-dialog').toMatch(/without waiting.*Connect to AI.*hasn’t reached you yet/s);
  await press(app, 'Wait', 'dialog[open]');
  late.open();
  await openScreen(app, 'mcp');
  await expect.poll(() => secrets.count()).toBe(1);
  await leaveScreen(app);
  await page.evaluate('document.getElementById("btn-quit").click()');
  await app.text('dialog.confirm-dialog').toMatch(/without copying.*Connect to AI/s);
  await press(app, 'Cancel', 'dialog[open]');
});

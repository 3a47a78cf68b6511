import { expect, test } from 'vitest';
import { openApp, sharedApp } from '../support/journey.ts';
import { openScreen, press, profileFilesWith, rowButton } from '../support/screens.ts';

const SECRETS = '/api/connections/secrets';
const NAME = 'MILL_TOKEN';
const ROW = '[data-secret]:first-child';

test('a secret is added, shared, used, replaced, revoked, restored and deleted, and none of its value is stored', async () => {
  const app = await openApp();
  const { page, platform } = app;
  const { keyboard } = page;
  const dialog = page.locator('dialog[open]');
  const act = (name: string) => rowButton(app, NAME, name).click();
  await app.mainView();
  await page.evaluate(`destinations.go('btn-keys')`);

  await page.getByRole('button', { name: 'New secret' }).click();
  await keyboard.type(` ${NAME} `);
  await keyboard.press('Tab');
  await keyboard.type('   \n');
  await app.text('#embed-host form [role=alert]').toBe('Enter a name and a value.');
  await page.getByLabel('Secret value').fill(' rye-and-spelt-Zq81');
  let answer = () => {};
  platform.answer(`POST ${SECRETS}`, {
    ...{ status: 500, until: new Promise<void>((resolve) => (answer = resolve)), times: 1 },
  });
  await page.getByRole('button', { name: 'Save secret' }).dblclick();
  // the field is locked: a correction typed now would be lost with the form, and "Saved" would refer to the old value
  await expect.poll(() => page.getByLabel('Secret value').isEditable()).toBe(false);
  answer();
  await app.text('#embed-host form [role=alert]').toContain('Couldn’t save');
  await page.getByLabel('Secret value').press('Enter');
  await app.text(ROW).toMatch(/^MILL_TOKEN\s+••••Zq81\s+Never used/);
  const sent = { name: NAME, value: ' rye-and-spelt-Zq81', description: '' };
  expect(platform.requests(`POST ${SECRETS}`).map(({ body }) => body)).toEqual([sent, sent]);

  await act('share');
  for (const agent of ['Ben', 'Iris']) await dialog.getByLabel(agent).check();
  await dialog.getByRole('tab', { name: 'Apps' }).click();
  await app.text('dialog[open]').not.toContain('Street market');
  await dialog.getByLabel('Order ahead').check();
  await dialog.getByRole('button', { name: 'Save' }).click();
  await app.text(ROW).toContain('Shared with agents: 2 · apps: 1');
  await app.text(`${ROW} :focus`).toBe('Share');

  (await platform.area('secrets')).useSecrets();
  await act('uses');
  await app.texts('dialog[open] li .panel-row-title').toEqual(['Order ahead', 'Iris', 'Ben']);
  await keyboard.press('Escape');

  await act('rotate');
  platform.answer(`POST ${SECRETS}/{id}/rotate`, { status: 500, times: 1 });
  await keyboard.type('wheat-and-oats-Kv27\n');
  await app.text('dialog[open] [role=alert]').toContain('Couldn’t save');
  await keyboard.press('Enter');
  await app.text(ROW).toMatch(/••••Kv27.*Used 3 times.*Value replaced on/s);

  await act('revoke');
  await dialog.getByRole('button', { name: 'Revoke' }).click();
  await app.text(ROW).toContain('Revoked');
  await act('revoke');
  await app.text(ROW).not.toContain('Revoked');
  await act('delete');
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await app.text(ROW).toMatch(/^PAYMENTS_API_KEY\s+••••7Qx2/);

  // the app remembers the list on this computer, but may store neither the secrets nor their last characters
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain('PAYMENTS_API_KEY');
  await app.quit();
  const parts = ['rye-and-spelt', 'wheat-and-oats', '••••7Qx2', '••••Kv27'];
  expect(parts.flatMap((part) => profileFilesWith(app, part))).toEqual([]);
  expect(profileFilesWith(app, 'PAYMENTS_API_KEY')).not.toEqual([]);
});

test('what wasn’t read is not shown as none, and sharing waits for it and keeps what it doesn’t list', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const dialog = page.locator('dialog[open]');
  await openScreen(app, 'keys');

  platform.answer(`GET ${SECRETS}/{id}/uses`, { status: 500 });
  await rowButton(app, 'PAYMENTS', 'uses').click();
  await app.text('dialog[open] [role=alert]').toBe('Couldn’t load the usage log.');
  await page.keyboard.press('Escape');

  await app.qv2.setSecretGrants('secret-payments', ['agent-ruth', 'agent-omar']);
  platform.answer(`GET ${SECRETS}/{id}/grants`, { status: 500, times: 1 });
  await rowButton(app, 'PAYMENTS', 'share').click();
  await app.text('dialog[open] [role=alert]').toContain('Couldn’t load');
  await expect.poll(() => dialog.locator('input, [type=submit]:enabled').count()).toBe(0);
  await dialog.getByRole('button', { name: 'Try again' }).click();
  await dialog.getByLabel('Maya').check();
  await app.qv2.setSecretGrants('secret-payments', ['agent-ruth']); // a colleague takes the secret from Omar meanwhile
  await dialog.getByRole('button', { name: 'Save' }).click();
  await dialog.waitFor({ state: 'detached' });
  expect(platform.requests(`PUT ${SECRETS}/{id}/grants`).at(-1)?.body).toEqual({
    agent_ids: ['agent-ruth', 'agent-maya'],
    app_ids: ['app-orders'],
  });
});

test('the picker counts what is ticked, takes all or none, and keeps each tab’s choice', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const dialog = page.locator('dialog[open]');
  const summary = app.text('dialog[open] [role=tabpanel]:not([hidden]) .ns-faint');
  platform.answer(`GET ${SECRETS}/{id}/grants`, { body: { agent_ids: ['of-another-business'] } });
  platform.answer('GET /api/agents', { body: [{ id: 'a', name: 'Ann' }, { id: 'b' }] });
  const apps = [{ id: 'mine' }, { id: 'x', access_role: 'editor' }, { id: 'y', _access_role: 'viewer' }];
  platform.answer('GET /api/apps', { body: { apps } });
  platform.answer(`PUT ${SECRETS}/{id}/grants`, { body: {} });
  await openScreen(app, 'keys');
  await rowButton(app, 'PAYMENTS', 'share').click();

  await summary.toBe('0 of 2 selected');
  await press(app, 'Select all', 'dialog[open]');
  await summary.toBe('2 of 2 selected');
  await press(app, 'Clear all', 'dialog[open]');
  await dialog.getByRole('checkbox', { name: 'b' }).check();
  await dialog.getByRole('tab', { name: 'Apps' }).click();
  await press(app, 'Select all', 'dialog[open]');
  await dialog.getByRole('tab', { name: 'Agents' }).click();
  await summary.toBe('1 of 2 selected');
  await press(app, 'Save', 'dialog[open]');
  await dialog.waitFor({ state: 'detached' });
  expect(platform.requests(`PUT ${SECRETS}/{id}/grants`)).toMatchObject([
    { body: { agent_ids: ['b'], app_ids: ['mine'] } },
  ]);
});

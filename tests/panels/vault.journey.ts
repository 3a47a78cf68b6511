import { expect, test } from 'vitest';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';
import { openService } from './connections.ts';
import { cardOf, openPanel, press } from '../support/work-panels.ts';

const SECRETS = '/api/connections/secrets';

async function save({ page }: Journey, site: string) {
  await page.getByLabel('Site', { exact: true }).fill(site);
  await page.locator('.login-form').getByLabel('Username').fill(' dana ');
  await page.locator('.login-form').getByLabel('Password').fill(' s3cret');
  await page.keyboard.press('Enter');
}

async function agentsOf({ qv2 }: Journey, namespace: string) {
  const { secrets = [] } = await qv2.listSecrets();
  const own = secrets.filter(({ name }) => name.startsWith(namespace));
  return Object.fromEntries(own.map(({ name, agent_ids }) => [name.slice(namespace.length), agent_ids]));
}

test('a login is saved, shows only its handles, is shared as a whole, and is replaced only after a question', async () => {
  const app = await sharedApp();
  const sent = () => app.platform.requests(`POST ${SECRETS}`).map(({ body }) => body);
  const panel = await openPanel(app, 'btn-vault');
  await app.texts('.site-logins .panel-row-title').toEqual(['northside', 'boxes-direct', 'crm']);
  await save(app, 'חנות');
  await app.text('.login-form .write-why').toContain('Latin letters');
  await save(app, 'My Shop (2) ');
  await app.text('.login-saved').toContain('vault:my-shop--2/user · vault:my-shop--2/password');
  expect(sent()).toMatchObject([
    { name: 'my-shop--2_user', value: 'dana', description: 'login for my-shop--2' },
    { name: 'my-shop--2_pass', value: ' s3cret', description: 'password for my-shop--2' },
  ]);
  await expect.poll(() => panel.getByLabel('Password').inputValue()).toBe('');
  expect(await panel.innerHTML()).not.toContain('s3cret');

  const card = cardOf(app, 'my-shop--2');
  await press(card, 'Share');
  await card.getByRole('switch', { name: 'Iris' }).click();
  await expect
    .poll(() => agentsOf(app, 'my-shop--2'))
    .toEqual({ _user: ['agent-iris'], _pass: ['agent-iris'] });

  await save(app, 'Northside');
  await press(app.page.getByRole('dialog', { name: 'Replace this login?' }), 'Cancel');
  await press(panel, 'Save login');
  expect(sent()).toHaveLength(2);
  await press(app.page.getByRole('dialog'), 'Replace');
  await app.text('.login-saved').toContain('vault:northside/user');

  await save(app, 'crm');
  const question = app.page.getByRole('dialog', { name: 'Save this login anyway?' });
  await expect.poll(() => question.innerText()).toMatch(/keep their old values.*crm_email.*crm_password/);
  await press(question, 'Cancel');
});

test('if only the first of two requests succeeds, the panel shows what was really saved', async () => {
  const app = await sharedApp();
  const { failSecondChange } = await app.platform.area('secrets');
  app.platform.answer(`GET ${SECRETS}`, { status: 500, times: 1 });
  const panel = await openPanel(app, 'btn-vault');
  await press(panel, 'Try again');

  failSecondChange();
  await save(app, 'mill');
  await cardOf(app, 'mill').getByText('The password is missing').waitFor();
  await panel.locator('.login-form .write-why').waitFor();
  await expect.poll(() => panel.getByLabel('Password').inputValue()).toBe(' s3cret');

  const boxes = cardOf(app, 'boxes-direct');
  await press(boxes, 'Share');
  await expect.poll(() => boxes.getByRole('switch', { name: 'Ben' }).isChecked()).toBe(true);
  for (const [name, agents] of [
    ['Iris', { _user: ['agent-maya', 'agent-iris'], _pass: ['agent-maya', 'agent-ben'] }],
    ['Ben', { _user: ['agent-maya', 'agent-iris'], _pass: ['agent-maya', 'agent-ben'] }],
  ] as const) {
    failSecondChange();
    await boxes.getByRole('switch', { name }).click();
    await boxes.locator('.set-row', { hasText: name }).getByRole('alert').waitFor();
    expect(await agentsOf(app, 'boxes-direct')).toEqual(agents);
    await expect.poll(() => boxes.getByRole('switch', { name }).isChecked()).toBe(true);
  }

  const crm = cardOf(app, 'crm');
  failSecondChange();
  await press(crm, 'Remove');
  await expect.poll(() => crm.innerText()).toMatch(/crm_email.*crm_password/);
  await press(crm, 'Delete this login?');
  await expect.poll(() => crm.getByRole('alert').innerText()).toMatch(/^Couldn’t delete .crm_password.\./);
  await press(crm, 'Remove');
  await press(crm, 'Delete this login?');
  await crm.waitFor({ state: 'detached' });
});

test('a share that was removed doesn’t reappear when an older answer arrives and the next one fails', async () => {
  const app = await sharedApp();
  await openPanel(app, 'btn-vault');
  const card = cardOf(app, 'boxes-direct');
  await press(card, 'Share');
  const before = await app.qv2.listSecrets();
  const [older, write] = [gate(), gate()];
  const readings = () => app.platform.requests(`GET ${SECRETS}`).length;
  const earlier = readings();
  app.platform.answer(`GET ${SECRETS}`, { body: before, until: older.opened, times: 1 });
  await app.page.locator('#btn-workspace-refresh').click();
  await expect.poll(readings).toBe(earlier + 1);
  const GRANTS = `PUT ${SECRETS}/{id}/grants`;
  app.platform.answer(GRANTS, { body: {}, until: write.opened, times: 1 });
  await card.getByRole('switch', { name: 'Ben' }).click();
  await expect.poll(() => app.platform.requests(GRANTS)).toHaveLength(1);
  older.open();
  await app.qv2.listSecrets();
  app.platform.answer(`GET ${SECRETS}`, { status: 500, times: 1 });
  write.open();
  await card.locator('.write-mark.saved').waitFor();
  await expect.poll(() => card.getByRole('switch', { name: 'Ben' }).isChecked()).toBe(false);
});

test('if the agents can’t be read, sharing a login or an account doesn’t say that there are none', async () => {
  const app = await sharedApp();
  await openPanel(app, 'btn-vault');
  const recover = app.platform.answer('GET /api/agents/operations', { status: 500 });
  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('#workspace').waitFor({ state: 'hidden' });
  await app.page.evaluate("destinations.go('btn-connections')");
  const dialog = await openService(app, 'Calendar');
  await press(dialog, 'Share');
  await dialog.locator('.fail-note').waitFor();
  await app.page.keyboard.press('Escape');

  await app.page.evaluate("destinations.go('btn-vault')");
  await save(app, 'nursery');
  const card = cardOf(app, 'nursery');
  await press(card, 'Share');
  await card.locator('.fail-note').waitFor();
  recover();
  await press(card, 'Try again');
  await card.getByRole('switch').first().waitFor();
});

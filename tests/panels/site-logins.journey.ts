import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { cardOf, openPanel, press } from './work-panels.ts';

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
  expect(await panel.getByLabel('Password').inputValue()).toBe('');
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
});

test('when only the first of two requests succeeds, the panel shows what the platform holds', async () => {
  const app = await sharedApp();
  const { failSecondChange } = await app.platform.area('secrets');
  app.platform.answer(`GET ${SECRETS}`, { status: 500, times: 1 });
  const panel = await openPanel(app, 'btn-vault');
  await press(panel, 'Try again');

  failSecondChange();
  await save(app, 'mill');
  await cardOf(app, 'mill').getByText('The password is missing').waitFor();
  await panel.locator('.login-form .write-why').waitFor();
  expect(await panel.getByLabel('Password').inputValue()).toBe(' s3cret');

  const boxes = cardOf(app, 'boxes-direct');
  await press(boxes, 'Share');
  expect(await boxes.getByRole('switch', { name: 'Ben' }).isChecked()).toBe(true);
  for (const [name, agents] of [
    ['Iris', { _user: ['agent-maya', 'agent-iris'], _pass: ['agent-maya', 'agent-ben'] }],
    ['Ben', { _user: ['agent-maya', 'agent-iris'], _pass: ['agent-maya', 'agent-ben'] }],
  ] as const) {
    failSecondChange();
    await boxes.getByRole('switch', { name }).click();
    await boxes.locator('.set-row', { hasText: name }).getByRole('alert').waitFor();
    expect(await agentsOf(app, 'boxes-direct')).toEqual(agents);
    expect(await boxes.getByRole('switch', { name }).isChecked()).toBe(true);
  }

  const crm = cardOf(app, 'crm');
  failSecondChange();
  await press(crm, 'Remove');
  expect(await crm.innerText()).toMatch(/crm_email.*crm_password/);
  await press(crm, 'Delete this login?');
  await expect.poll(() => crm.getByRole('alert').innerText()).toMatch(/^Couldn’t delete .crm_password.\./);
  await press(crm, 'Remove');
  await press(crm, 'Delete this login?');
  await crm.waitFor({ state: 'detached' });
});

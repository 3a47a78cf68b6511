import { createHmac } from 'node:crypto';
import { expect, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press, profileFilesWith } from '../support/screens.ts';
import { startReceiver } from '../support/webhook-receiver.ts';

const LONG = { timeout: 40_000 };

async function openConnections(app: Journey) {
  const box = await openScreen(app, 'phone');
  await box.locator('[data-tab=connections]').click(LONG);
  await box.getByLabel('Personal notebook').waitFor(LONG);
  return box;
}

const FIRST = '.voice-events > li:first-child';

const choose = ({ page }: Journey, list: string, label: string) =>
  page
    .locator('#embed-host')
    .getByRole('combobox', { name: list, exact: true })
    .first()
    .selectOption({ label });

/** A customer calls the agent's number and talks to it until the end. */
const customerCalls = async ({ platform }: Journey, caller: { name: string; phone: string }) =>
  (await platform.area('voice-agents')).customerCalls('voice-orders', caller);

test('an excerpt joins the knowledge, and a dry run shows what a call would cause', async () => {
  const app = await sharedApp();
  const box = await openConnections(app);
  await choose(app, 'Personal notebook', 'Office');
  await choose(app, 'Ready document', 'Opening hours');
  const excerpt = box.getByLabel('Review and edit before adding to public knowledge');
  await excerpt.fill('On Fridays we close at 14:00.');
  await press(app, 'Add excerpt to draft');
  await excerpt.waitFor({ state: 'detached' });

  await press(app, 'Routing rule');
  await choose(app, 'Also add to list', 'VIP');
  await choose(app, 'When to route', 'Name');
  await box.getByLabel('When the answer equals').fill('Vera Stone');
  await openTab(app, 'dry-run');
  const name = box.getByLabel('Name', { exact: true });
  await name.fill('Vera Stone');
  await press(app, 'Preview combination');
  await app.text(FIRST).toMatch(/contact & lists.*matches.*new contact will.*Friday pickup.*Vera Stone/s);
  await app.text('.voice-events > li:nth-child(2)').toMatch(/Condition matches\s+VIP/);
  await app.text('.voice-events > li:last-child').toMatch(/Assign an agent task.*Clara/s);
  await name.fill('Vera');
  await app.texts(FIRST).toEqual([]);

  await press(app, 'Save');
  await app.text('.voice-editor > [role=status]').toBe('Draft saved');
  await openTab(app, 'settings');
  const knowledge = box.getByLabel('Approved business knowledge');
  await expect.poll(() => knowledge.inputValue()).toMatch(/\n\nOn Fridays we close at 14:00\.$/);
});

test('a call on a published agent makes a contact and a task, and a failed handoff is retried', async () => {
  const app = await sharedApp();
  const box = await openConnections(app);
  await box.getByLabel('Labels for these requests (comma separated)').fill('phone-order, by phone');
  await press(app, 'Save');
  await press(app, 'Review & publish');
  await press(app, 'Publish draft for new calls');
  await app.text('.voice-editor > [role=status]').toContain('Published for new calls');
  await customerCalls(app, { name: 'Vera Stone', phone: '+972525550133' });

  await openTab(app, 'connections');
  await openTab(app, 'follow-through');
  await app.text(FIRST).toMatch(/^Handoff complete.*Contact — Saved.*Agent task/s);
  const stopped = box.locator('.voice-events > li', { hasText: 'Needs attention' });
  await stopped.getByRole('button', { name: 'Retry the unfinished step' }).click();
  await stopped.waitFor({ state: 'detached' });

  const audience = await openScreen(app, 'outreach', '/audiences/contacts?q=Vera');
  await audience.getByText('Vera Stone').first().waitFor(LONG);
  await openAgent(app, 'agent-clara');
  await app.page.evaluate(`destinations.go('btn-tasks')`);
  await app.page.getByRole('tab', { name: 'Current agent' }).click();
  await app.text('#workspace-body').toContain('Order line: Vera Stone');
});

test('a lead arrives with the ticked fields and a signature of the secret that was shown once', async () => {
  const app = await openApp();
  const receiver = await startReceiver();
  await app.mainView();
  const box = await openConnections(app);
  const { platform } = app;
  (await platform.area('voice-agents')).retryAfter(10);
  await openTab(app, 'webhook');
  await box.getByLabel('HTTPS destination').fill('crm.example');
  await press(app, 'Save connection');
  await app.text('.voice-editor > [role=alert]').toContain('https://');
  await box.getByLabel('HTTPS destination').fill(receiver.address);
  await box.getByLabel('Enable delivery to this destination').check();
  await box.getByLabel('Phone number').check();
  platform.answer('GET /api/voice-flows/profiles/{profile}/webhook', { status: 503, times: 1 });
  await press(app, 'Save connection');
  const told = box.locator('.ns-secret code');
  const secret = await told.innerText(LONG);
  // reading the saved connection again failed, but saving it once more isn't refused as outdated
  const saves = () => platform.requests('PUT /api/voice-flows/profiles/{profile}/webhook').length;
  const before = saves();
  await press(app, 'Save connection');
  await expect.poll(saves).toBe(before + 1);
  await openTab(app, 'dry-run');
  await openTab(app, 'webhook');
  // the secret is still shown, since the owner hasn't copied it yet
  await expect.poll(() => told.innerText()).toBe(secret);
  await press(app, 'Close', '.ns-secret');

  await customerCalls(app, { name: 'Vera Stone', phone: '+972525550133' });
  await expect.poll(() => receiver.arrived.length, LONG).toBe(1);
  const [{ headers, body }] = receiver.arrived as [(typeof receiver.arrived)[0]];
  const signature = createHmac('sha256', secret).update(`${headers['x-voice-timestamp']}.${body}`);
  expect(headers['x-voice-signature']).toBe(`v1=${signature.digest('hex')}`);
  expect(JSON.parse(body)).toMatchObject({ fields: { phone: '+972525550133' } });
  expect(body).not.toContain('Vera');

  receiver.stop();
  await customerCalls(app, { name: 'Tom Hill', phone: '+972525550134' });
  // when a webhook delivery is added to the list, choices in the webhook's form that weren't saved stay
  await box.getByLabel('Name', { exact: true }).check();
  const failed = box.locator('.voice-events > li', { hasText: 'Failed' });
  await expect
    .poll(async () => {
      await press(app, 'Refresh deliveries');
      return failed.count();
    }, LONG)
    .toBe(1);
  await expect.poll(() => box.getByLabel('Name', { exact: true }).isChecked()).toBe(true);
  await failed.getByRole('button', { name: 'Retry' }).click();
  await expect
    .poll(() => platform.requests('POST /api/voice-flows/profiles/{id}/webhook/{delivery}/retry').length)
    .toBe(1);

  await openTab(app, 'dry-run');
  await openTab(app, 'webhook');
  await box.getByLabel('HTTPS destination').waitFor();
  await expect.poll(() => told.count()).toBe(0);
  await app.quit();
  expect(profileFilesWith(app, secret)).toEqual([]);
  expect(app.output()).not.toContain(secret);
});

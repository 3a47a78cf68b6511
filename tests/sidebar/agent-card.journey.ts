import { expect, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';

const update = 'PUT /api/agents/{agent}';
const move = 'PUT /api/agents/{agent}/manager';
const link = 'POST /api/agents/{agent}/whatsapp/link-owner';

const press = ({ page }: Journey, name: string, within = 'body') =>
  page.locator(within).getByRole('button', { name, exact: true }).click();
const lastSent = ({ platform }: Journey, route: string) =>
  expect.poll(() => platform.requests(route).at(-1)?.body);

test('the card sends only what changed, and a refused change goes back to what was last accepted', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  const card = page.locator('#agent-drawer');

  // Maya is the agent manager, whom the platform's list of agents leaves out; this time it doesn't send her persona
  platform.answer('GET /api/agents/{agent}/identity', { body: { agent: { name: 'Maya' } }, times: 1 });
  await page.locator('#messages .start').waitFor();
  await press(app, 'Agent card');
  await card.getByLabel('Name').fill(' Mira ');
  await press(app, 'Save');
  await app.text('#chat-title').toBe('Mira · Olive Street Bakery');
  await app.text('.drawer-name').toBe('Mira');
  await lastSent(app, update).toEqual({ name: 'Mira' });
  expect((await qv2.agentIdentity('agent-maya')).agent?.persona).toBe('Friendly, brief and precise.');
  await expect.poll(() => card.locator('[data-archive-agent]').count()).toBe(0);

  await qv2.setAgentManager('agent-iris', 'agent-ben');
  await card.getByRole('button', { name: 'Ben · Bookkeeping' }).click();
  await card.waitFor({ state: 'detached' });
  await press(app, 'Agent card');
  const manager = card.getByLabel('Reports to');
  await manager.selectOption('agent-omar');
  await lastSent(app, move).toEqual({ manager_agent_id: 'agent-omar' });
  await manager.selectOption('agent-iris');
  await press(app, 'OK', '[role=alertdialog]');
  await expect.poll(() => manager.inputValue()).toBe('agent-omar');

  await card.getByRole('switch', { name: 'שליחת אימייל', exact: true }).click();
  await lastSent(app, update).toEqual({
    capabilities: { mail: true },
    tool_overrides: { 'mail.send': false },
  });
  const payments = card.getByRole('switch', { name: 'Payments' });
  platform.answer(update, { status: 403, times: 1 });
  await payments.click();
  await page.getByRole('alertdialog').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => payments.isChecked()).toBe(false);
  await payments.click();
  await lastSent(app, update).toEqual({ capabilities: { payments: true } });

  await card.getByLabel('Persona').fill('Dry.\n');
  await press(app, 'Pause', '#agent-drawer');
  await app.text('#agent-drawer .status-badge').toBe('Paused');

  // the owner opens another agent before the answer arrives: that agent stays open, and no card appears
  const letAnswerCome = holdNext(app, update);
  await card.getByLabel('Name').fill('Benjamin');
  await press(app, 'Save');
  await lastSent(app, update).toEqual({ name: 'Benjamin', persona: 'Dry.\n' });
  await openAgent(app, 'agent-clara');
  letAnswerCome();
  await app.text('#agent-list [data-agent=agent-ben] .name').toContain('Benjamin');
  await app.text('#chat-title').toBe('Clara');
  await expect.poll(() => card.count()).toBe(0);
});

test('an agent is made, archived, and comes back paused', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const row = page.locator('#agent-list [data-agent]', { hasText: 'Nina' });
  await page.locator('#btn-new-agent').click();
  await page.keyboard.type('  \n');
  await app.text('dialog [role=alert]').toBe('Enter a name for the agent.');
  platform.answer('POST /api/agents', { status: 500, times: 1 });
  await page.keyboard.type('Nina\n');
  await app.text('dialog [role=alert]').toContain('is having trouble');
  const letListCome = holdNext(app, 'GET /api/agents/operations');
  await press(app, 'Create agent');
  await app.text('#chat-title').toBe('Nina');
  letListCome();

  // the app begins to read the agents before Nina is archived: the late answer must not bring her back
  const map = 'GET /api/agents/whatsapp-routed-map';
  const asked = platform.requests(map).length;
  const letAnswerCome = holdNext(app, map);
  await press(app, 'Agent card');
  await press(app, 'Pause', '#agent-drawer');
  await expect.poll(() => platform.requests(map).length).toBeGreaterThan(asked);
  await app.qv2.updateAgent('agent-ben', { name: 'Benjamin' });
  await press(app, 'Archive agent');
  platform.answer(update, { cut: true, times: 1 });
  await press(app, 'Archive agent', 'dialog');
  await app.text('dialog [role=alert]').not.toBe('');
  await press(app, 'Archive agent', 'dialog');
  await app.text('#chat-title').toContain('Maya');
  await app.text('[data-agent=agent-ben] .name').toBe('Benjamin');
  letAnswerCome();
  await app.qv2.waRoutedMap();
  await expect.poll(() => row.count()).toBe(0);

  await press(app, 'Agent card');
  await press(app, 'Archived agents', '#agent-drawer');
  await press(app, 'Restore as paused');
  await app.text('#workspace-body .empty').toBe('No archived agents.');
  await row.click();
  await press(app, 'Agent card');
  await app.text('#agent-drawer .status-badge').toBe('Paused');
});

test('a conversation goes on in WhatsApp once the phone is proved, and the note stays with it', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const control = page.locator('#btn-continue-wa');
  const { id } = platform.addConversation('agent-maya', 'Orders', [{ role: 'user', content: 'Hello' }]);
  await openAgent(app, 'agent-ben');
  await expect.poll(() => control.isVisible()).toBe(false);
  await openAgent(app, 'agent-maya');

  await control.click();
  await page.getByLabel('Phone number').fill(' +1 555 0123 ');
  await page.keyboard.press('Enter');
  await page.getByLabel('Code', { exact: true }).fill('000000');
  await press(app, 'Verify');
  await page.locator('dialog .failure').waitFor();
  await page.getByLabel('Code', { exact: true }).fill('123456');
  await page.keyboard.press('Enter');
  await app.text('#messages .wa-note').toContain('continue this conversation in WhatsApp');
  await lastSent(app, link).toEqual({ conversation_id: id });
  await expect.poll(() => page.locator('.wa-note a').count()).toBe(0);

  const wa_link = 'https://chat.practice.example/1';
  platform.answer(link, { body: { ok: true, delivered: false, wa_link }, times: 1 });
  await control.click();
  await page.getByRole('link', { name: 'Open WhatsApp' }).click();
  await expect.poll(computer.opened).toEqual([wa_link]);

  // the owner goes on writing until the answer arrives: no dialog may take the keys that follow
  const letQuestionCome = holdNext(app, link, { body: { ok: false, needs: 'verify' } });
  await control.click();
  await page.locator('#input').fill('And the');
  await page.keyboard.type(' flour');
  letQuestionCome();
  await app.text('#notice-bar').toContain('Verify your phone');
  await page.keyboard.type(' too');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('And the flour too');
  await press(app, 'Open', '#notice-bar');
  await page.getByLabel('Phone number').waitFor();
  await page.keyboard.press('Escape');

  const letAnswerCome = holdNext(app, link);
  await control.click();
  await page.locator('#btn-new-chat').click();
  letAnswerCome();
  await page.locator('#btn-continue-wa:not([aria-busy])').waitFor();
  await expect.poll(() => page.locator('.wa-note').count()).toBe(0);
});

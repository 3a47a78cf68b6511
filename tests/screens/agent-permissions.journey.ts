import { expect, test } from 'vitest';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

const MATRIX = '/api/agents/permissions-matrix';
const GRANTS = '/api/connections/instances/{id}/grants';

const cell = ({ page }: Journey, row: string, agent: string) =>
  page.locator(`[role=tabpanel]:not([hidden]) [data-row="${row}"] [data-agent=agent-${agent}]`);
const openTab = ({ page }: Journey, tab: string) => page.locator(`[data-tab=${tab}]`).click();

test('changes of three kinds are saved at once; after a failure only what is unsaved stays staged', async () => {
  const app = await sharedApp();
  const { page, platform, text } = app;
  await openScreen(app, 'agent_perms');
  await cell(app, 'payments', 'ben').click();
  // the Tab key stops at the grid only once, and the arrow keys move inside it
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Space');
  await expect.poll(() => cell(app, 'payments', 'iris').getAttribute('aria-pressed')).toBe('true');
  await page.keyboard.press('Space');
  await openTab(app, 'groups');
  await cell(app, '120363003@g.us', 'ben').click();
  await openTab(app, 'conns');
  await cell(app, 'connection-calendar', 'clara').click();
  await cell(app, 'connection-photos', 'iris').click();
  await text('.perm-bar').toContain('4 unsaved changes');

  // another agent has got access to the account meanwhile, and keeps it
  await app.qv2.setInstanceGrants('connection-calendar', ['agent-maya', 'agent-noa']);
  let puts = 0;
  platform.answer(`PUT ${GRANTS}`, { delay: 1, times: 1 });
  await press(app, 'Save changes');
  await text('.ns-toasts').toContain('Saved.');
  puts = platform.requests(`PUT ${GRANTS}`).length;
  expect(puts).toBe(3);
  expect(platform.requests(`POST ${MATRIX}`).at(-1)?.body).toMatchObject({
    capabilities: { 'agent-ben': { payments: true } },
    groups: [{ jid: '120363003@g.us', agent_id: 'agent-ben', host_agent_id: 'agent-noa' }],
  });
  expect(await app.qv2.instanceGrants('connection-calendar')).toMatchObject({
    agent_ids: ['agent-maya', 'agent-noa', 'agent-clara'],
  });
  expect(await app.qv2.instanceGrants('connection-photos')).toEqual({
    agent_ids: ['agent-omar', 'agent-iris'],
    app_ids: ['app-orders'],
  });

  await expect.poll(() => page.locator('.perm-bar').isVisible()).toBe(false);
  await openTab(app, 'caps');
  await cell(app, 'payments', 'ben').click();
  await openTab(app, 'conns');
  await cell(app, 'connection-photos', 'ben').click();
  platform.answer(`PUT ${GRANTS}`, { status: 500, times: 1 });
  await press(app, 'Save changes');
  await text('.perm-bar').toContain('1 unsaved change');
  await press(app, 'Discard');
  await expect.poll(() => cell(app, 'connection-photos', 'ben').getAttribute('aria-pressed')).toBe('false');
  await openTab(app, 'caps');
  await expect.poll(() => cell(app, 'payments', 'ben').getAttribute('aria-pressed')).toBe('false');
});

test('a person may edit an app within a group, and revoking that also revokes what was passed on', async () => {
  const app = await sharedApp();
  const { page, platform, text } = app;
  await openScreen(app, 'agent_perms');
  await openTab(app, 'log'); // opens the log first, since it has to show changes made after it was read
  await openTab(app, 'editors');
  const panel = page.locator('[role=tabpanel]:not([hidden])');
  await panel.getByPlaceholder('Phone number').fill('+972 52-555-0177');
  await panel.getByPlaceholder('Name').fill('Eli');
  await press(app, 'A specific group');
  await press(app, 'Grant');
  await panel.getByText('Choose a group.').waitFor();
  await panel.getByLabel('Choose a group').selectOption('Friday market');
  await press(app, 'Grant');
  const right = panel.locator('[data-grant]', { hasText: 'Eli' });
  await right.getByText('••••0177').waitFor();

  const { passOn } = await platform.area('agent-permissions');
  passOn('Sara', '972525550111');
  passOn('Tal', '972525550122');
  await right.getByRole('button', { name: 'Revoke' }).click();
  await page.locator('dialog[open]').getByRole('button', { name: 'Revoke' }).click();
  await text('.ns-toasts').toContain('Permission revoked (3)');
  await openTab(app, 'log');
  await expect.poll(() => panel.getByText('Permission revoked').count()).toBe(3);

  // while the rights for the chosen system load, those for the previous one must not show under its name
  await openTab(app, 'editors');
  platform.answer('GET /api/system-grants', { never: true });
  await panel.getByLabel('System').selectOption('Shift plan');
  await expect.poll(() => panel.locator('[data-grant]').count()).toBe(0);
});

import { expect, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { agentRow } from '../support/sidebar.ts';
import { deepenTeam, nodeOf } from './team-panels.ts';
import { openPanel, press } from '../support/work-panels.ts';

const move = 'PUT /api/agents/{agent}/manager';

/** The agents' names in the order of the chart, each with its level. */
const chart = ({ page }: Journey) =>
  expect.poll(() =>
    page
      .locator('.org-node')
      .evaluateAll((all) =>
        all.map((one) => one.querySelector('bdi')!.textContent + one.ariaLevel).join(' '),
      ),
  );

test('an agent is moved by dragging and by keyboard; a refused move goes back and says why', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const nesting = (id: string) => agentRow(app, id).evaluate(({ style }) => style.getPropertyValue('--nest'));
  await openPanel(app, 'btn-hierarchy');
  await nodeOf(app, 'iris').dragTo(nodeOf(app, 'noa'));
  await chart(app).toBe('Maya1 נועה2 Iris3 Ben2 Omar2 Clara2');
  await expect.poll(() => nesting('agent-iris')).toBe('1');
  await nodeOf(app, 'noa').dragTo(nodeOf(app, 'iris'));
  await nodeOf(app, 'clara').dragTo(page.locator('.org-top-zone'));
  await chart(app).toBe('Maya1 נועה2 Iris3 Ben2 Omar2 Clara1');
  await expect.poll(() => platform.requests(move)).toHaveLength(2);

  await nodeOf(app, 'maya').focus();
  for (const key of ['ArrowDown', 'Tab', 'Enter']) await page.keyboard.press(key);
  await app.texts('.menu-entry').toEqual(['Ben', 'Omar', 'Clara', 'No one (top level)']);
  await page.keyboard.press('Enter');
  await chart(app).toBe('Maya1 Ben2 נועה3 Iris4 Omar2 Clara1');
  await app.text('.org-node:focus-within').toContain('נועה');
  await expect.poll(() => nesting('agent-iris')).toBe('2');

  // a colleague puts Clara under Omar while the owner moves Omar under Clara
  await app.qv2.setAgentManager('agent-clara', 'agent-omar');
  const answer = holdNext(app, move);
  await nodeOf(app, 'omar').dragTo(nodeOf(app, 'clara'));
  await chart(app).toContain('Clara1 Omar2');
  answer();
  await app.text('[role=alertdialog]').toMatch(/Couldn’t move .Omar/);
  await chart(app).toContain('Omar2 Clara3');
  await press(page.getByRole('alertdialog'), 'OK');
  await nodeOf(app, 'ben').press('Tab'); // the Tab key leads from the agent to the agent's own buttons
  await expect.poll(() => nodeOf(app, 'ben').locator('button:focus').count()).toBe(1);
  const refuse = holdNext(app, move, { status: 403 });
  await nodeOf(app, 'iris').dragTo(page.locator('.org-top-zone'));
  await nodeOf(app, 'ben').press('Enter');
  await app.text('#chat-title:visible').toBe('Ben');

  // the owner is already writing to Ben when the failure arrives: no dialog may take the keys that follow
  await page.locator('#input').fill('Dear');
  refuse();
  await app.text('.ns-toast.error').toContain('Team structure');
  await page.keyboard.type(' Ben');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Dear Ben');
});

test('the reports of an archived agent are still drawn', async () => {
  const app = await sharedApp();
  await deepenTeam(app);
  await openAgent(app, 'agent-ben');
  await openPanel(app, 'btn-hierarchy');
  await app.text('[data-id=agent-ben] .sub').toBe('Bookkeeping · 2 direct reports');
  for (const name of ['maya', 'ben']) {
    await press(nodeOf(app, name), 'Archive agent');
    await press(app.page.getByRole('dialog'), 'Archive agent');
  }
  await chart(app).toBe('Maya1 נועה2 Clara2 Iris1 Omar1');
  await nodeOf(app, 'maya').getByRole('alert').waitFor();
  await agentRow(app, 'agent-ben').waitFor({ state: 'detached' });
});

test('an agent added from a node gets the proposed persona, keeps its typed name and reports to that node', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const generate = 'POST /api/agents/generate';
  await openPanel(app, 'btn-hierarchy');
  await press(nodeOf(app, 'ben'), 'Add a direct report');
  await page.locator('#new-agent-name').fill('Theo');
  await page.locator('#btn-wizard').click();
  await app.text('.form-line').toContain('First describe');
  await page.keyboard.type('Chases unpaid invoices.\nWrites every Monday.');
  await page.locator('#btn-wizard').click();
  await page.locator('#wizard-questions input:focus').fill('cafés');
  platform.answer(generate, { status: 500, times: 1 });
  await page.keyboard.press('Enter');
  await app.text('.form-line.failure').toMatch(/\w/);
  await page.keyboard.press('Enter');
  await app.text('.form-line').toContain('ready');
  expect(platform.requests(generate).at(-1)?.body).toMatchObject({
    prompt: 'Theo: Chases unpaid invoices.\nWrites every Monday.',
    answers: [{ a: 'cafés' }, { a: '' }],
  });

  await press(page.getByRole('dialog'), 'Create agent');
  await app.text('#chat-title').toBe('Theo');
  expect((await app.qv2.agentTeam('agent-ben')).team).toMatchObject([
    { name: 'Theo', role: 'Chases unpaid invoices.', persona: expect.stringContaining('cafés') },
  ]);
});

test('an agent that couldn’t be put under its node is there once, and the owner is told', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.answer(move, { status: 500 });
  await openPanel(app, 'btn-hierarchy');
  await press(nodeOf(app, 'ben'), 'Add a direct report');
  await page.locator('#new-agent-name').fill('Theo');
  await page.keyboard.press('Enter');
  await app.text('[role=alertdialog]').toMatch(/Theo. was created, but its manager wasn’t set/);
  await app.text('#chat-title').toBe('Theo');
  await expect.poll(() => page.locator('#new-agent-name').count()).toBe(0);
});

test('a Hebrew job title shows as its area everywhere, and stays stored as it was', async () => {
  const app = await sharedApp();
  const { page } = app;
  const area = 'שירות לקוחות';
  await app.text('#agent-list [data-agent=agent-noa] .sub').toBe(area);
  await openPanel(app, 'btn-hierarchy');
  await app.text('[data-id=agent-noa] .sub').toBe(area);
  await nodeOf(app, 'noa').dblclick();
  await page.locator('#btn-agent-card').click();
  await app.text('.drawer-role').toBe(area);
  const card = page.locator('#agent-drawer');
  await expect.poll(() => card.locator('[name=role]').inputValue()).toBe(area);
  await card.locator('[name=persona]').fill('Cheerful.');
  await press(card, 'Save');
  await expect
    .poll(() => app.qv2.agentGet('agent-noa'))
    .toMatchObject({ persona: 'Cheerful.', role: 'נציג שירות' });
});

import { expect, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { gate, holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';
import { cardOf, openPanel, press } from '../support/work-panels.ts';

const bodiesOf = (app: Journey, route: string) => app.platform.requests(route).map(({ body }) => body);
const titles = (app: Journey) => app.texts('#workspace-body .panel-row-title');

test('a webhook’s address starts the agent until it is removed; a watch sends a time field only when it has one', async () => {
  const app = await sharedApp();
  const panel = await openPanel(app, 'btn-triggers');
  await press(panel, 'Add watch');
  await press(panel, 'Calendar');
  await press(panel, 'Add webhook');
  await app.page.keyboard.type('Form sent');
  await app.page.keyboard.press('Enter');
  const card = cardOf(app, 'Form sent');
  await press(card, 'Copy');
  await card.getByText('Copied').waitFor();
  const address = await app.page.evaluate(() => navigator.clipboard.readText());
  await fetch(address, { method: 'POST' });
  expect((await app.qv2.runningWork(['agent-maya'])).runs).toHaveLength(1);
  await press(card, 'Remove');
  await press(card, 'Remove this trigger?');
  await card.waitFor({ state: 'detached' });
  expect((await fetch(address, { method: 'POST' })).status).toBe(404);

  await press(panel, 'Create');
  await panel.locator('.watch-form').waitFor({ state: 'detached' });
  await press(panel, 'Add watch');
  for (const name of ['Calendar', 'Email', 'Create']) await press(panel, name);
  await cardOf(app, 'New email').waitFor();
  const [, calendar, mail] = bodiesOf(app, 'POST /api/agents/{agent}/triggers').map(
    (sent) => Object(sent).metadata?.watch,
  );
  expect(calendar).toMatchObject({
    fire_when: 'time_before',
    time_field: 'start.dateTime',
    lead_minutes: 10,
  });
  expect(mail).toEqual({
    provider: 'gmail',
    path: 'users/me/messages?q=in:inbox is:unread',
    item_path: 'messages',
    dedup_path: 'id',
    fire_when: 'new',
    interval_minutes: 5,
    instructions: 'Briefly summarize the new email and who sent it.',
  });

  // a half-filled form stays with the agent for whom it was begun, and doesn't show for another
  const name = panel.locator('.webhook-form input').first();
  for (const [agent, typed] of [
    ['agent-maya', 'For Maya'],
    ['agent-ben', 'For Ben'],
    ['agent-maya', ''],
  ] as const) {
    await openAgent(app, agent);
    await openPanel(app, 'btn-triggers');
    await press(panel, 'Add webhook');
    await app.page.keyboard.type(typed);
    await expect.poll(() => name.inputValue()).toBe(typed || 'For Maya');
  }
});

test('goals are added, moved on and finished, while typed text, focus and scroll position stay', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.setViewportSize({ width: 900, height: 600 });
  const panel = await openPanel(app, 'btn-goals');
  const company = panel.getByLabel('New goal').first();
  const own = panel.getByLabel('New goal').last();
  await company.fill(' Open on Sundays ');
  await own.fill('Call back');
  await own.press('Enter');
  const card = cardOf(app, 'Call back');
  const forward = card.getByRole('button', { name: '+10%' });
  await forward.focus();
  const scrolled = () => panel.evaluate((body) => body.scrollTop);
  const before = await scrolled();
  await page.keyboard.press('Enter');
  await expect.poll(() => card.locator('.card-standing').innerText()).toBe('10%');
  expect(before).toBeGreaterThan(0);
  await expect
    .poll(async () => [await scrolled(), await forward.evaluate((it) => it === document.activeElement)])
    .toEqual([before, true]);

  // "+10%" and "-10%" are pressed at once: the second starts from the result of the first
  await card.evaluate((row) => {
    for (const step of row.querySelectorAll('button')) if (step.textContent.includes('10%')) step.click();
  });
  const progress = () =>
    bodiesOf(app, 'PUT /api/agents/{agent}/goals/{id}').map((body) => Object(body).progress);
  await expect.poll(progress).toEqual([10, 0, 10]);

  await card.getByRole('button', { name: 'Run now' }).dblclick();
  await card.getByText('Started').waitFor();
  expect(bodiesOf(app, 'POST /api/agents/{agent}/goals/{id}/run-now')).toHaveLength(1);
  await press(card, 'Mark as done');
  await card.and(page.locator('.goal-done')).waitFor();
  await page.locator('#btn-workspace-refresh').click();
  await company.press('Enter');
  await press(cardOf(app, 'Lower the cost of supplies'), 'Mark as done');
  await titles(app).toEqual([
    'Fifty more regular customers',
    'Open on Sundays',
    'Answer every customer within a day',
    'Update the price list',
    'Call back',
  ]);
});

test('a flow is created, its steps are added, moved and removed, and it is archived', async () => {
  const app = await sharedApp();
  const { page } = app;
  const panel = await openPanel(app, 'btn-flows');
  const other = cardOf(app, 'Close the month').getByLabel('Add a step');
  await other.fill('Half a thought');
  await press(panel, 'New flow');
  await page.keyboard.type('Bake');
  await panel.getByLabel('First step').fill('Knead');
  await page.keyboard.press('Enter');
  const card = cardOf(app, 'Bake');
  const steps = () => expect.poll(() => card.locator('.flow-step-text').allInnerTexts());
  for (const step of ['Rest', 'Mix']) {
    await card.getByLabel('Add a step').fill(step);
    await page.keyboard.press('Enter');
    await steps().toContain(step);
  }
  await card.getByLabel('Move up').last().click();
  await steps().toEqual(['Knead', 'Mix', 'Rest']);
  await page.keyboard.press('Enter');
  await steps().toEqual(['Mix', 'Knead', 'Rest']);
  await card.getByLabel('Remove step').last().click();
  await card.getByRole('button', { name: 'Remove this step?' }).press('Enter');
  await steps().toEqual(['Mix', 'Knead']);
  await press(card, 'Archive');
  await press(card, 'Archive this flow?');
  await titles(app).toEqual(['Welcome a new customer', 'Close the month']);
  await expect.poll(() => other.inputValue()).toBe('Half a thought');
});

test('a skill is created, edited, shared one save at a time, and run with its inputs by a chosen agent', async () => {
  const app = await sharedApp();
  const panel = await openPanel(app, 'btn-skills');
  await press(panel, 'New skill');
  await app.page.keyboard.type('Count the');
  await openPanel(app, 'btn-goals');
  await openPanel(app, 'btn-skills');
  const card = cardOf(app, 'Write a quote');
  await press(card, 'Run');
  await card.getByLabel('customer').fill('Eva Stern');
  await press(panel, 'New skill');
  await app.page.keyboard.type(' stock'); // the skill's form still has the name that was begun before
  await press(panel, 'Save');
  await cardOf(app, 'Count the stock').waitFor();
  await press(panel, 'New skill');
  await expect.poll(() => panel.getByLabel('Name').inputValue()).toBe('');

  await press(card, 'Edit');
  await card.getByLabel('Inputs').fill('customer, date');
  await press(card, 'Save');
  await card.getByLabel('date').fill('Friday');
  expect(bodiesOf(app, 'PUT /api/agents/skills/{id}')).toMatchObject([
    {
      inputs: [
        { name: 'customer', description: 'Who the quote is for' },
        { name: 'date', description: '' },
      ],
    },
  ]);

  const grants = 'PUT /api/agents/skills/{id}/grants';
  const letGo = holdNext(app, grants);
  await press(card, 'Share');
  await card.getByRole('switch', { name: 'נועה' }).click();
  await card.getByRole('switch', { name: 'Ben' }).click();
  letGo();
  await expect.poll(() => bodiesOf(app, grants)).toEqual([{ agent_ids: [] }, { agent_ids: ['agent-ben'] }]);

  const form = card.locator('.skill-run');
  await form.getByLabel('date').press('Enter');
  await form.locator('select').selectOption('agent-ben');
  await press(form, 'Run');
  await form.getByText('Skill started').waitFor();
  expect(bodiesOf(app, 'POST /api/agents/skills/{id}/run')).toEqual([
    { agent_id: 'agent-ben', args: { customer: 'Eva Stern', date: 'Friday' } },
  ]);
});

test('while the platform fails no list looks empty, and a control says why it failed and works again', async () => {
  const app = await sharedApp();
  const reads = {
    'btn-credits': '/spend-log',
    'btn-budgets': '/budgets',
    'btn-triggers': '/{agent}/triggers',
    'btn-skills': '/skills',
    'btn-flows': '/flows',
    'btn-goals': '/{agent}/goals',
  } as const;
  for (const id of Object.keys(reads) as (keyof typeof reads)[]) {
    const recover = app.platform.answer(`GET /api/agents${reads[id]}`, { status: 500 });
    const panel = await openPanel(app, id);
    await panel.locator('.fail-note').waitFor();
    await expect
      .poll(() => panel.locator(':is(.panel-none, .panel-row):visible').count(), { message: id })
      .toBe(0);
    recover();
    await press(panel, 'Try again');
    await panel.locator('.panel-row').first().waitFor();
  }

  const card = cardOf(app, 'Fifty more regular customers');
  app.platform.answer('PUT /api/agents/org-goals/{id}', { status: 500, times: 1 });
  await press(card, '+10%');
  await card.getByRole('alert').waitFor();
  const letChange = holdNext(app, 'PUT /api/agents/org-goals/{id}');
  await press(card, '+10%');
  await expect.poll(() => app.platform.requests('PUT /api/agents/org-goals/{id}').length).toBe(2);
  app.platform.answer('GET /api/agents/org-goals', { status: 500, times: 1 });
  letChange();
  await app.text('.old-note').toContain('This may be out of date.');
  await press(app.page.locator('.old-note'), 'Try again');
  await card.getByText('50%').waitFor();
  await expect.poll(() => app.page.locator('#workspace-body [role=alert]').count()).toBe(0);

  // the owner has left the panel when the failure arrives
  const { opened, open } = gate();
  app.platform.answer('PUT /api/agents/org-goals/{id}', { status: 500, until: opened, times: 1 });
  await press(card, '+10%');
  await app.page.locator('#btn-workspace-back').click();
  open();
  await app.text('.ns-toast').toContain('couldn’t be finished.');
});

test('a skill that is no longer shared stays so when an older answer arrives', async () => {
  const app = await sharedApp();
  await openPanel(app, 'btn-skills');
  const card = cardOf(app, 'Write a quote');
  await press(card, 'Share');
  const before = await app.qv2.listSkills();
  const { opened, open } = gate();
  app.platform.answer('GET /api/agents/skills', { body: before, until: opened, times: 1 });
  await app.page.locator('#btn-workspace-refresh').click();
  await card.getByRole('switch', { name: 'נועה' }).click();
  await card.locator('.write-mark.saved').waitFor();
  open();
  await app.qv2.listSkills();
  await card.getByRole('switch', { name: 'Ben' }).click();
  await expect
    .poll(() => bodiesOf(app, 'PUT /api/agents/skills/{id}/grants'))
    .toEqual([{ agent_ids: [] }, { agent_ids: ['agent-ben'] }]);
});

test('if the agents can’t be read, the panel doesn’t say that there are none', async () => {
  const app = await sharedApp();
  const panel = await openPanel(app, 'btn-goals');
  const recover = app.platform.answer('GET /api/agents/operations', { status: 500 });
  await switchTo(app, 'Levi Garden Design');
  await app.page.locator('#workspace').waitFor({ state: 'hidden' });
  for (const name of ['Budgets', 'Goals', 'Skills', 'Flows', 'Triggers']) {
    await app.page.evaluate(`destinations.go('btn-${name.toLowerCase()}')`);
    await app.text('#workspace-title').toBe(name);
    await panel.locator('.fail-note').waitFor();
  }
  recover();
  await press(panel, 'Try again');
  await app.text('#workspace-body .panel-lead').toContain('Ruth');
});

test('a late answer for the previous business is never shown', async () => {
  const app = await sharedApp();
  const letGo = holdNext(app, 'GET /api/agents/skills');
  const opening = openPanel(app, 'btn-skills');
  await app.page.locator('#workspace-body .load-note').waitFor();
  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toContain('Ruth');
  const panel = await openPanel(app, 'btn-skills');
  letGo();
  await opening;
  await expect.poll(() => panel.innerText()).toContain('No skills yet');
  await titles(app).toEqual([]);
});

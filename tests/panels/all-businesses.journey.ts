import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { agentRow, reloadPage, switchTo } from '../support/sidebar.ts';
import { quickBeats } from '../support/waiting.ts';
import { beatsElsewhere, businessLine, openAllBusinesses, withOtherBusinesses } from './overviews.ts';
import { press } from '../support/work-panels.ts';

const badge = '#btn-all-businesses .waiting-count';
const openBusiness = '#business-switcher > button .name';
const decision = 'POST /api/agents/approvals/{id}/{decision}';
const fileSave = 'PATCH /api/agents/businesses/{business}/file';
const need = ({ page }: Journey, text: string) => page.locator('.need-row', { hasText: text });

test('the link counts what waits in all businesses; a busy one doesn’t hide the others, and old items are folded', async () => {
  const app = await sharedApp({ env: quickBeats });
  await withOtherBusinesses(app);
  await app.text(badge).toBe('2');
  for (let bill = 1; bill <= 6; bill++)
    app.platform.addWaiting({ type: 'approval', agentId: 'agent-ben', text: `Pay bill ${bill}` });
  await app.text(badge).toBe('8');

  const panel = await openAllBusinesses(app);
  await app
    .texts('.need-business')
    .toEqual([...Array(3).fill('Olive Street Bakery'), ...Array(2).fill('Levi Garden Design')]);
  await press(panel, '3 more');
  await press(panel, 'Waiting for a long time · 1');
  await app.texts('.need-gist').toHaveLength(9);
  await app.texts('.biz-head .name').not.toContain('Pottery Workshop');
  await press(panel, 'Businesses with no activity · 1');
  await businessLine(app, 'Pottery Workshop').waitFor();

  // the app shows the saved overview of all businesses at once, and marks it as old if it can't be read again
  await app.page.locator('#btn-workspace-back').click();
  app.platform.answer('GET /api/agents/businesses/overview', { status: 500, times: 1 });
  await openAllBusinesses(app);
  await press(panel.locator('.old-note'), 'Try again');
  await panel.locator('.old-note').waitFor({ state: 'detached' });

  await businessLine(app, 'This business could not be read').getByRole('button').click();
  await app.text('#chat-title').toContain('Eli');
});

test('hundreds of waiting matters are drawn as the owner scrolls, down to the last one', async () => {
  const app = await sharedApp({ env: quickBeats });
  await withOtherBusinesses(app);
  for (let bill = 1; bill <= 300; bill++)
    app.platform.addWaiting({ type: 'approval', agentId: 'agent-ben', text: `Pay bill ${bill}` });
  const panel = await openAllBusinesses(app);
  await press(panel, '297 more');
  const matters = panel.locator('.need-row');
  await expect.poll(() => matters.count()).toBeGreaterThan(20);
  await expect.poll(() => matters.count()).toBeLessThan(120);
  await app.page.keyboard.press('End');
  await expect.poll(() => matters.count()).toBe(302);
});

test('another business’s approval is decided once on its line; its question is answered only where it was asked', async () => {
  const app = await sharedApp({ env: quickBeats });
  const { platform } = app;
  const ready = await withOtherBusinesses(app);
  await openAllBusinesses(app);
  const order = need(app, 'Order 12 olive trees');
  await expect.poll(() => order.innerText()).toContain('#4471 to green_valley@nursery.example: 12 * 180');
  platform.answer(decision, { status: 500, times: 1 });
  await press(order, 'Approve');
  await order.locator('.card-status.bad').waitFor();

  const before = await app.qv2.businessAll();
  const letGo = holdNext(app, decision);
  await press(order, 'Approve');
  await beatsElsewhere(app);
  await expect.poll(() => order.getByRole('button', { name: 'Reject' }).isDisabled()).toBe(true);
  letGo();
  await app.text(badge).toBe('1');
  // the platform still lists the decided approval, as if the app had read the list before the decision: the window
  // mustn't show it again
  platform.answer('GET /api/agents/businesses/waiting', { body: { waiting: before.waiting } });
  await beatsElsewhere(app);
  // the decided approval keeps its place for a while, so that nothing else comes under the pointer
  await expect.poll(() => order.getAttribute('inert')).not.toBeNull();
  await app.page.mouse.move(1, 1);
  await expect.poll(() => order.count()).toBe(0);
  expect(platform.requests(decision).map(({ path, businessId }) => [path, businessId])).toEqual(
    Array(2).fill([`/api/agents/approvals/${ready.order}/approve`, '']),
  );
  await app.text(openBusiness).toBe('Olive Street Bakery');

  const sent = () => platform.requests('POST /api/agents/{agent}/chat/start');
  const question = need(app, 'When should we visit');
  const mend = platform.answer('GET /api/agents/businesses', { status: 500 });
  await press(question, 'Tuesday morning');
  await app.page.locator('.switch-failure').waitFor();
  mend();
  expect(sent()).toEqual([]);
  await press(question, 'Tuesday morning');
  await expect.poll(sent).toMatchObject([
    {
      businessId: 'business-garden',
      body: { message: 'Tuesday morning', conversation_id: ready.question.conversationId },
    },
  ]);
  await app.page.locator(badge).waitFor({ state: 'detached' });
});

test('a business unfolds in place, matters are marked as done, and autonomy is turned on only after a question', async () => {
  const app = await sharedApp({ env: quickBeats });
  await openAllBusinesses(app);
  const bakery = businessLine(app, 'Olive Street Bakery');
  await app.text('.biz-status').toMatch(/Late:\s+Have the second oven repaired/);
  await bakery.locator('.biz-head').click();
  await app.text('.biz-goals').toContain('20 / 50');
  await app.text('.biz-week').toMatch(/₪18,420\s+▲ 14%\s+Paid/);
  await bakery.getByRole('button', { name: 'Mark as done' }).first().click();
  await app.texts('.biz-matters li').toEqual(['Renew the permit for outdoor seating']);
  // the second click of a double click: the next matter of the business has moved under the pointer, and must not be
  // marked as done
  await bakery.getByRole('button', { name: 'Mark as done' }).dispatchEvent('click', { detail: 2 });

  const garden = businessLine(app, 'Levi Garden Design');
  const autonomy = garden.getByRole('switch');
  await garden.locator('.biz-head').click();
  await autonomy.click();
  await beatsElsewhere(app);
  await expect
    .poll(async () => [await autonomy.isChecked(), app.platform.requests(fileSave)])
    .toEqual([false, []]);
  await app.page.keyboard.press('Enter');
  await garden.getByText('No review has run yet.').waitFor();
  await expect.poll(() => autonomy.isChecked()).toBe(true);

  await press(garden, 'Turn off');
  await press(garden, 'Turn on daily review');
  app.platform.answer(fileSave, { status: 500, times: 1 });
  await press(garden.locator('.biz-question'), 'Turn on daily review');
  await garden.locator('.write-why').waitFor();
  await press(garden.locator('.biz-question'), 'Turn on daily review');
  await garden.locator('.biz-review-state.on').waitFor();
  await expect
    .poll(async () => [await autonomy.isChecked(), await garden.locator('.write-why').count()])
    .toEqual([false, 0]);
  await expect.poll(() => bakery.locator('.biz-matters li').count()).toBe(1);
  const daily = { on: true, timezone: expect.any(String), language: 'en' };
  expect(app.platform.requests(fileSave).map(({ body }) => Object(body).review)).toEqual([
    { ...daily, autonomous: true },
    { on: false },
    ...Array(2).fill({ ...daily, autonomous: false }),
  ]);
});

test('a business is added, renamed and given an agent; setting it up opens its manager with the prompt unsent', async () => {
  const app = await sharedApp({ env: quickBeats });
  const { page } = app;
  const panel = await openAllBusinesses(app);
  await press(panel, 'Manage businesses…');
  const dialog = page.getByRole('dialog', { name: 'Manage businesses' });
  await dialog.getByLabel('Name of a new business').fill('Catering');
  const loseAnswer = holdNext(app, 'POST /api/agents/businesses', { lost: true });
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.getByText('It’s already on its way and may still go through.').waitFor();
  loseAnswer();
  // the platform's answer was lost, but the app reads the list again and finds the new business
  await app.texts('.business-rename').toHaveLength(3);
  const list = 'GET /api/agents/businesses';
  const body = await app.qv2.businessList();
  const asked = app.platform.requests(list).length;
  const answerLate = holdNext(app, list, { body });
  await page.evaluate(() => void window.dispatchEvent(new Event('desktop-run-ended')));
  await expect.poll(() => app.platform.requests(list).length).toBeGreaterThan(asked);
  await dialog.getByLabel('Business name').nth(2).fill('Olive Catering');
  await page.keyboard.press('Enter');
  await dialog.locator('option', { hasText: 'Olive Catering' }).waitFor({ state: 'attached' });
  answerLate();
  // that list still had the old name, so it is read again
  await expect.poll(() => app.platform.requests(list).length).toBe(asked + 2);
  await dialog.getByLabel('Move to').selectOption({ label: 'Olive Catering' });
  await dialog.locator('select').first().selectOption({ label: 'Clara' });
  await press(dialog, 'Move');
  await agentRow(app, 'agent-clara').waitFor({ state: 'detached' });
  // a second press moves no other agent
  await press(dialog, 'Move');
  await dialog.getByText('Choose an agent to move.').waitFor();
  await page.keyboard.press('Escape');

  await press(panel, 'Businesses with no activity · 1');
  await businessLine(app, 'Olive Catering').locator('.biz-head').click();
  await press(panel, 'Start setting it up');
  await expect.poll(() => page.locator('#input').inputValue()).toMatch(/^Let's set up this business/);
  await app.text('#chat-title').toBe('Team lead · Olive Catering');
  await agentRow(app, 'agent-clara').waitFor();
  expect(app.platform.requests('POST /api/agents/{agent}/chat/start')).toEqual([]);

  await page.locator('#input').fill('My own words');
  await switchTo(app, 'Olive Street Bakery');
  await app.text('#chat-title').toContain('Maya');
  await openAllBusinesses(app);
  await press(panel, 'Start setting it up');
  await app.text('#chat-title').toContain('Olive Catering');
  await page.locator('#messages .start').waitFor();
  await expect.poll(() => page.locator('#input').inputValue()).toBe('My own words');
});

test('the link has its count right after the start, before the next regular check', async () => {
  const app = await sharedApp();
  app.platform.addWaiting({ type: 'approval', agentId: 'agent-adam', text: 'Publish the ad' });
  await reloadPage(app);
  await app.text(badge).toBe('1');
});

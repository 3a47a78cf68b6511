// Long lists, which draw their rows only as the owner scrolls to them: what lies beside or below them stays reachable,
// and rows that move or disappear do no harm.
import { expect, test } from 'vitest';
import { gate } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import {
  answerAllCalls,
  countScrolled,
  openScreen,
  openTab,
  press,
  returnToWindow,
} from '../support/screens.ts';
import { openPanel } from '../support/work-panels.ts';

function isInSight(part: Element) {
  const { top, bottom, left, right } = part.getBoundingClientRect();
  const isOnTop = part.contains(document.elementFromPoint((left + right) / 2, (top + bottom) / 2));
  return top >= 0 && bottom <= innerHeight && isOnTop;
}

test('far up in a long chat, what is read stays where it is while earlier messages come', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const messages = Array.from({ length: 300 }, (_, at) => {
    const time = new Date(Date.UTC(2026, 0, 1, 0, at)).toISOString();
    return { id: `said-${at}`, role: 'user', body: `Message ${at}`, created_at: time, updated_at: time };
  });
  platform.answer('GET /api/content/chat', { body: { messages } });
  await openScreen(app, 'social', { view: 'chat' });
  const rows = page.locator('.hub-messages > li');
  await expect.poll(() => rows.count()).toBe(30);
  await page.locator('.hub-conversation').hover();
  await page.mouse.wheel(0, -9000);
  await expect.poll(() => rows.count()).toBeGreaterThan(30);
  await page.waitForTimeout(500);
  await expect.poll(() => rows.count()).toBeLessThan(messages.length);
});

test('the work of an avatar comes into sight below any number of cards', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 100 });
  await openScreen(app, 'avatars');
  await page.locator('.av-figures button').first().click();
  const top = () => page.locator('.av-work').evaluate((work) => work.getBoundingClientRect().top);
  await expect.poll(top).toBeLessThan(200);
  await page.waitForTimeout(500);
  await expect.poll(top).toBeLessThan(200);
  await expect.poll(() => page.locator('.av-cards > li').count()).toBeLessThan(50);
});

test('each stage of the social board is one press away, however many posts the stages above it have', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 100 });
  await page.setViewportSize({ width: 1000, height: 700 });
  await openScreen(app, 'social');
  const ways = page.getByRole('navigation', { name: 'Board' });
  for (const stage of ['Approved 200', 'Published 1500', 'In review 500']) {
    await ways.getByRole('button', { name: stage }).click();
    await app.text('.hub-column h2:focus').toBe(stage);
    await page.waitForTimeout(500); // the stage above it could grow now
    expect((await page.locator('.hub-column h2:focus').boundingBox())!.y).toBeLessThan(200);
  }
  await page.setViewportSize({ width: 1900, height: 900 });
});

test('a source far down in a long notebook is shown beside its list, not above it', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 100 });
  await openScreen(app, 'brain');
  await page.getByRole('searchbox', { name: 'Search notebooks' }).fill('Recipes');
  await page
    .getByRole('button', { name: /^Recipes/ })
    .first()
    .click();
  await page.getByRole('tab', { name: /^Sources/ }).click();
  const sources = page.locator('.brain-source-list > button');
  await sources.last().hover();
  await page.mouse.wheel(0, 3000);
  await expect.poll(() => sources.count()).toBeGreaterThan(20);
  await sources.nth(20).click();
  await expect
    .poll(async () => (await page.getByRole('button', { name: 'Rename' }).boundingBox())?.y)
    .toBeGreaterThan(0);
});

test('a conversation far down in the social inbox opens beside its list, which stays where it is', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 100 });
  await page.setViewportSize({ width: 1900, height: 900 });
  await openScreen(app, 'social', { view: 'inbox', tab: 'messages' });
  const wanted = page.locator('.hub-talks > li').nth(18);
  await wanted.click();
  await page.locator('.hub-thread textarea').waitFor();
  await expect.poll(async () => (await wanted.boundingBox())!.y).toBeLessThan(900);
});

test('the Core counts all approvals that wait, and leads to the last one', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  for (let at = 1; at <= 30; at++)
    platform.addWaiting({ type: 'approval', agentId: 'agent-omar', text: `Pay bill ${at}` });
  await openScreen(app, 'core');
  await app.text('.core-waiting b').toBe('30');
  await page.locator('.core-waiting').click();
  await expect.poll(() => countScrolled(page.locator('.core-pinned li'))).toBe(30);
});

test('connections that the owner has scrolled past aren’t asked about before those in sight', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  answerAllCalls(app, { longer: 20 });
  platform.answer('GET /api/agents', {});
  const grants = 'GET /api/connections/instances/{id}/grants';
  const { opened, open } = gate();
  platform.answer(grants, { longer: 20, until: opened });
  await openScreen(app, 'channels');
  await openTab(app, 'sharing');
  const rows = page.locator('[data-connection]');
  for (let count = 0; count < 60; count = await countScrolled(rows));
  const inSight = page.locator('[data-connection="connection-dana~7"]');
  await inSight.scrollIntoViewIfNeeded();
  open();
  const omar = inSight.locator('.conn-chip[aria-disabled=false]', { hasText: 'Omar' }).first();
  await omar.waitFor();
  const asked = () => platform.requests(grants).length;
  // waits until no more requests come
  for (let before = 0; before < asked(); await page.waitForTimeout(500)) before = asked();
  const near = await rows.evaluateAll((all) => {
    const places = all.map((row) => row.getBoundingClientRect());
    return places.filter(({ top, bottom }) => bottom > -300 && top < innerHeight + 300).length;
  });
  expect(asked()).toBeLessThan(2 * near);

  platform.answer('PATCH /api/connections/instances/{id}/grants', { longer: 20, lost: true, times: 1 });
  await omar.click();
  await expect.poll(() => omar.getAttribute('aria-pressed')).toBe('true');
  await expect.poll(() => omar.getAttribute('aria-disabled')).toBe('false');
  await app.text('#embed-host').not.toContain('No answer came');

  platform.answer('PATCH /api/connections/instances/{id}/grants', { status: 500, times: 1 });
  await omar.evaluate((chip) => chip.scrollIntoView({ block: 'end' }));
  await omar.click();
  const why = page.getByText('Could not update the sharing.');
  await why.waitFor();
  for (const part of [why, omar]) expect(await part.evaluate(isInSight)).toBe(true);
});

test('a refresh asks again about connections for which no answer comes', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const grants = 'GET /api/connections/instances/{id}/grants';
  const answerAgain = platform.answer(grants, { never: true });
  await openScreen(app, 'channels');
  await openTab(app, 'sharing');
  await expect.poll(() => platform.requests(grants).length).toBe(4);
  answerAgain();
  await page.locator('#btn-embed-reload').click();
  await page.locator('[data-connection=connection-photos] .conn-chip[aria-disabled=false]').first().waitFor();
});

test('far down among hundreds of people who share a system, a refused change is explained in sight', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const collaborators = Array.from({ length: 300 }, (_, at) => ({
    ...{ id: `person-${at}`, email: `person${at}@market.example`, role: 'editor', status: 'active' },
  }));
  platform.answer('GET /api/apps/{app}/share', { body: { collaborators } });
  platform.answer('PATCH /api/apps/{app}/share/collaborators/{person}', { status: 500 });
  await openScreen(app, 'systems');
  await page.locator('[data-system=app-orders]').getByRole('button', { name: 'Sharing' }).last().click();
  const rows = page.locator('.share-person');
  await rows.nth(15).waitFor();
  await expect.poll(() => rows.count()).toBeLessThan(60);
  await expect.poll(() => countScrolled(rows)).toBeGreaterThan(100);
  await page.setViewportSize({ width: 516, height: 340 }); // as with large text
  const role = rows.nth(90).getByRole('combobox');
  await role.focus();
  await role.selectOption('viewer');
  const why = page.locator('dialog[open] [role=alert]');
  await why.waitFor();
  for (const part of [why, role]) expect(await part.evaluate(isInSight)).toBe(true);
  await expect.poll(() => role.inputValue()).toBe('editor');
});

test('when connections turn out to be gone, those below them come all the same', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const instances = Array.from({ length: 30 }, (_, at) => ({ id: `one-${at}`, provider: 'notes' }));
  platform.answer('GET /api/connections/instances', { body: { instances } });
  for (const { id } of instances)
    platform.answer(
      `GET /api/connections/instances/${id}/grants`,
      /^one-([0-4]|29)$/.test(id) ? { body: { agent_ids: [] } } : { status: 404 },
    );
  await openScreen(app, 'channels');
  await openTab(app, 'sharing');
  await page.locator('[data-connection=one-29]').waitFor();
  await expect.poll(() => countScrolled(page.locator('[data-connection]'))).toBe(6);
});

test('the End key leads to the real end of a long list, also of one without ids', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 20 });
  await openScreen(app, 'social');
  await openTab(app, 'library');
  const rows = page.locator('.hub-table tbody tr');
  await expect.poll(() => rows.count()).toBe(20);
  await page.locator('.hub-table').click({ position: { x: 2, y: 2 } });
  await page.keyboard.press('End');
  await expect.poll(() => rows.count()).toBeGreaterThan(250);
  await expect
    .poll(() => rows.last().evaluate((row) => row.getBoundingClientRect().top < innerHeight))
    .toBe(true);
});

test('a list has its next rows before the owner reaches its end', async () => {
  const app = await sharedApp();
  answerAllCalls(app, { longer: 20 });
  await openScreen(app, 'social');
  await openTab(app, 'library');
  const rows = app.page.locator('.hub-table tbody tr');
  await expect.poll(() => rows.count()).toBe(20);
  await rows.last().evaluate((row) => {
    let box = row.parentElement!;
    while (box.scrollHeight <= box.clientHeight || getComputedStyle(box).overflowY === 'visible')
      box = box.parentElement!;
    box.scrollBy({ top: row.getBoundingClientRect().top - innerHeight - 100 });
  });
  await expect.poll(() => rows.count()).toBe(40);
});

test('keys scroll a screen or panel that has just opened, without a click into it', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 20 });
  const isScrolled = (box: string) =>
    expect.poll(() => page.locator(box).evaluate(({ scrollTop }) => scrollTop > 0));
  await openScreen(app, 'outreach');
  await page.locator('.web-rows > li, .web-table tbody tr').nth(15).waitFor();
  await page.keyboard.press('PageDown');
  await isScrolled('#embed-host').toBe(true);
  await page.keyboard.press('Home');
  await isScrolled('#embed-host').toBe(false);

  await openPanel(app, 'btn-hierarchy');
  await page.locator('.org-node').nth(15).waitFor({ state: 'attached' });
  await page.keyboard.press('End');
  await isScrolled('#workspace-body').toBe(true);
});

test('far down in a long list, what others change leaves the owner where they are', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  answerAllCalls(app, { longer: 20 });
  await openScreen(app, 'channels');
  await openTab(app, 'sharing');
  const connections = page.locator('[data-connection]');
  await connections.first().waitFor();
  for (let count = 0; count < 12; count = await countScrolled(connections));
  const row = page.locator('[data-connection="connection-photos~1"]');
  const agent = row.locator('.conn-chip[aria-disabled=false]').first();
  // scrolls the row to the top: the rows above it are then out of sight, so they don't load more and grow
  await row.evaluate((one) => one.scrollIntoView());
  await agent.focus();
  const top = () => row.evaluate((one) => Math.round(one.getBoundingClientRect().top));
  const before = await top();
  platform.answer('GET /api/connections/instances', { longer: 20, otherwise: ' (new)' });
  await returnToWindow(app);
  await expect.poll(() => row.innerText()).toContain('(new)');
  expect(await top()).toBe(before);
  expect(await agent.evaluate((one) => one === document.activeElement)).toBe(true);
});

test('a grid of permissions stays where it was scrolled to when it is saved', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  answerAllCalls(app, { longer: 20 });
  platform.answer('POST /api/agents/permissions-matrix', { body: {} });
  await openScreen(app, 'agent_perms');
  const cells = page.locator('[data-row] .perm-cell');
  await cells.first().waitFor();
  await cells.nth(9).click();
  const place = () =>
    page
      .locator('.perm-box')
      .first()
      .evaluate(({ scrollLeft, scrollTop }) => [scrollLeft, scrollTop]);
  const before = await place();
  expect(before[0]).toBeGreaterThan(0);
  await press(app, 'Save changes');
  await expect.poll(() => page.locator('.perm-bar').isVisible()).toBe(false);
  expect(await place()).toEqual(before);
  await expect.poll(() => page.locator('.perm-cell:focus').count()).toBe(1);
});

test('only the rows in sight of a grid of permissions have cells, and arrow keys reach the others', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 20 });
  await openScreen(app, 'agent_perms');
  await openTab(app, 'conns');
  const rows = page.locator('.perm-grid:visible [data-row]');
  const cells = rows.locator('.perm-cell');
  await cells.first().focus();
  const [across, before] = [await rows.first().locator('.perm-cell').count(), await rows.count()];
  await page.keyboard.press('End');
  await expect.poll(() => rows.count()).toBeGreaterThan(5 * before);
  await expect.poll(() => cells.count()).toBeLessThan(40 * across);
  const rowOfFocus = () => rows.evaluateAll((all) => all.findIndex((row) => row.matches(':focus-within')));
  expect(await rowOfFocus()).toBe(0);
  await page.keyboard.press('ArrowDown');
  expect(await rowOfFocus()).toBe(1);
});

test('who reads far up in the content chat stays there when the agent answers', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const say = (at: number) => {
    const time = new Date(Date.UTC(2026, 0, 1, 0, at)).toISOString();
    return { id: `said-${at}`, role: 'user', body: `Message ${at}`, created_at: time, updated_at: time };
  };
  platform.answer('GET /api/content/chat', {
    body: { messages: Array.from({ length: 60 }, (_, at) => say(at)) },
  });
  await openScreen(app, 'social', { view: 'chat' });
  const chat = page.locator('.hub-conversation');
  const fromEnd = () =>
    chat.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
  await chat.getByText('Message 59').waitFor();
  await expect.poll(fromEnd).toBeLessThan(2);
  await chat.hover();
  await page.mouse.wheel(0, -500);
  await expect.poll(fromEnd).toBeGreaterThan(300);
  platform.answer('GET /api/content/chat', { body: { messages: [say(60)] } });
  await page.locator('#btn-embed-reload').click();
  await chat.getByText('Message 60').waitFor({ state: 'attached' });
  expect(await fromEnd()).toBeGreaterThan(300);
});

test('a new account at the top of a list that is drawn anew moves neither the rows in sight nor the focus', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const status = 'GET /api/connections/zernio/status';
  answerAllCalls(app, { longer: 20 });
  await openScreen(app, 'channels');
  await openTab(app, 'social');
  const accounts = page.locator('[data-social]');
  await accounts.first().waitFor();
  while ((await countScrolled(accounts)) < 60);
  const row = accounts.nth(40);
  const id = await row.getAttribute('data-social');
  await row.scrollIntoViewIfNeeded();
  await row.getByRole('button', { name: 'Disconnect' }).focus();
  const place = () =>
    page.locator(`[data-social="${id}"]`).evaluate((one) => one.getBoundingClientRect().top);
  const before = await place();
  const answer = (await app.qv2.screen.api('GET', status.slice(4))) as { accounts: object[] };
  platform.answer(status, {
    body: { ...answer, accounts: [{ ...answer.accounts[0], account_id: 'new' }, ...answer.accounts] },
  });
  await returnToWindow(app);
  await page.locator('[data-social=new]').waitFor({ state: 'attached' });
  expect(Math.abs((await place()) - before)).toBeLessThan(2);
  await expect.poll(() => page.locator(`[data-social="${id}"] button:focus`).count()).toBe(1);
});

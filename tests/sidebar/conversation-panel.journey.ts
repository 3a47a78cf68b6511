import { expect, test } from 'vitest';
import { readyConversations, readyGroups } from '../../practice-platform/index.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { gate, holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';
import { gardenRow, openManyConversations } from './many-conversations.ts';

const list = 'GET /api/agents/{agent}/conversations';
const change = 'PATCH /api/agents/{agent}/conversations/{conversation}';
const readGroups = 'GET /api/agents/sidebar-groups';
const storeGroups = 'PUT /api/agents/sidebar-groups';
const groupNames = readyGroups.groups.map(({ name }) => name);

const sectionOf = ({ page }: Journey, row: string) =>
  expect.poll(() => page.locator(`.conv-section:has(${row})`).getAttribute('data-section'));

async function choose({ page }: Journey, row: string, name: string) {
  await page.locator(row).click({ button: 'right' });
  await page.getByRole('menuitem', { name, exact: true }).click();
}

test('rows show their state; pin, rename, move, archive and undo work by mouse and keys, and a refusal goes back', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.clock.install();
  await openManyConversations(app);
  await page.locator('#btn-conversations').click();
  await app.texts('.conv-group-name').toEqual(['Pinned', ...groupNames, 'Conversations']);
  await app.text(`${gardenRow(2)} .conv-when`).toMatch(/^Waiting for you · /);
  await app.text(`${gardenRow(5)} .conv-when`).toMatch(/^Failed · /);
  await app.text(`${gardenRow(3)} .conv-when`).toMatch(/^[^·]+ · WhatsApp$/);
  await expect.poll(() => page.getByRole('img', { name: 'New reply' }).count()).toBe(2);

  // the open conversation's row keeps the focus while pinning moves it to the top
  for (const key of ['Shift+F10', 'Enter']) await page.keyboard.press(key);
  await sectionOf(app, gardenRow(1)).toBe('pinned');
  await page.keyboard.press('F2');
  await page.keyboard.type('  The   Cohens ');

  // while a conversation waits for the owner, the app rereads the list, which must not disturb the half-typed name
  platform.addConversation(readyGroups.agentId, 'Came meanwhile');
  const read = platform.requests(list).length;
  await expect
    .poll(() => page.clock.fastForward(6000).then(() => platform.requests(list).length))
    .toBeGreaterThan(read + 1);
  await page.keyboard.press('Enter');
  await app.text(`${gardenRow(1)} .conv-title`).toBe('The Cohens');
  await app.texts('.conv-title').toContain('Came meanwhile');

  platform.answer(change, { status: 500, times: 1 });
  await page.keyboard.press('F2');
  await page.keyboard.type('Refused\n');
  await app.text('#activity-text').toContain('is having trouble');
  await app.text(`${gardenRow(1)} .conv-title`).toBe('The Cohens');

  await page.locator(gardenRow(1)).dragTo(page.locator(gardenRow(6)));
  await sectionOf(app, gardenRow(1)).toBe('g:g_visits');
  await expect
    .poll(() => platform.requests(change).at(-1)?.body)
    .toEqual({ group: 'g_visits', pinned: false });

  // each name is sent after the previous one was saved. The last one is sent too, although it is the name that the list
  // still shows
  const letFirstCome = holdNext(app, change);
  await page.locator(gardenRow(1)).focus();
  for (const name of ['First', 'Second', 'The Cohens']) {
    await page.keyboard.press('F2');
    await page.keyboard.type(`${name}\n`);
  }
  letFirstCome();
  await expect.poll(() => platform.requests(change).at(-1)?.body).toEqual({ title: 'The Cohens' });
  await app.text(`${gardenRow(1)} .conv-title`).toBe('The Cohens');

  const refusal = gate();
  platform.answer(change, { status: 403, until: refusal.opened, times: 1 });
  await choose(app, gardenRow(6), 'Move to group: Quotes');
  await sectionOf(app, gardenRow(6)).toBe('g:g_quotes');
  refusal.open();
  await sectionOf(app, gardenRow(6)).toBe('g:g_visits');

  // the owner can restore each archived conversation for eight seconds, even if others are archived meanwhile
  for (const number of [6, 11]) {
    await choose(app, gardenRow(number), 'Archive');
    await page.locator(gardenRow(number)).waitFor({ state: 'detached' });
    await page.clock.fastForward(4100);
  }
  platform.answer(change, { status: 429, times: 1 });
  await page.getByRole('button', { name: 'Undo' }).click();
  await app.text('#activity-text').toMatch(/too many|busy|moment/i);
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.locator(gardenRow(11)).waitFor();

  await page.keyboard.press('Control+k');
  await page.keyboard.type('archived conv\n');
  await app.texts('.archive-row .pi-title').toEqual(['Visit to Dr Weiss']);
  await page.getByRole('button', { name: 'Restore' }).click();
  await app.text('#workspace-body').toMatch(/Conversation restored\.\s+No archived conversations\./);
  await page.locator('#btn-workspace-back').click();
  await page.locator(gardenRow(6)).waitFor();

  await page.locator(gardenRow(3)).click();
  await expect.poll(() => platform.requests(change).at(-1)?.body).toEqual({ read: true });
  await page.locator('#btn-conversations').click();
  await app.texts('.conv-item.unread .conv-title').toEqual(['Visit to Dr Weiss']);
});

test('a group made while the groups cannot be read joins them once they can', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  await page.clock.install();
  const recover = platform.answer(readGroups, { status: 503 });
  await openManyConversations(app);
  await page.locator('#btn-conversations').click();
  await page.getByRole('button', { name: 'New group' }).click();
  await page.keyboard.type('Winter work\n');
  await app.text('#activity-text').toContain('We’ll save this change');
  expect(platform.requests(storeGroups)).toEqual([]);

  await page.keyboard.press('Escape');
  recover();
  await page.clock.fastForward(6000);
  const stored = (business?: string) =>
    expect.poll(async () => {
      const { groups } = await (business ? app.qv2In(business) : qv2).sidebarGroups();
      return groups.map(({ name }) => name);
    });
  await stored().toEqual([...groupNames, 'Winter work']);

  await page.locator('#btn-conversations').click();
  await choose(app, '[data-section="g:g_visits"] .conv-group', 'Rename group');
  await page.keyboard.type('Visits\n');
  await choose(app, '[data-section="g:g_invoices"] .conv-group', 'Rename group');
  await page.keyboard.type('Bills\n');
  // renaming a group doesn't scroll the list up to the open conversation
  await app.texts('.conv-group-name').toContain('Bills');
  await expect.poll(() => page.locator('.conv-item.active:focus').count()).toBe(0);
  await choose(app, '[data-section="g:g_quotes"] .conv-group', 'Delete group');
  await stored().toEqual(['Visits', ...groupNames.slice(2, -1), 'Bills', 'Winter work']);
  await sectionOf(app, gardenRow(12)).toBe('rest');

  // a change that waits to be saved goes to the business it was made in, even if the owner opens another one meanwhile
  const letStoreEnd = holdNext(app, storeGroups);
  for (const id of ['g_orders', 'g_upkeep'])
    await choose(app, `[data-section="g:${id}"] .conv-group`, 'Delete group');
  await switchTo(app, 'Olive Street Bakery');
  await app.text('#chat-title').toContain('Maya');
  letStoreEnd();
  await stored(readyGroups.businessId).toEqual(['Visits', 'Bills', 'Winter work']);
  await stored().toEqual([]);
});

test('archiving the open conversation while the agent works opens a new one, and a reply that was watched counts as read', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  await openAgent(app, 'agent-iris');
  await page.locator('#btn-conversations').click();
  await app.text('#conv-list').toContain('No conversations yet');
  await write(app, 'Count slowly #slow');
  await app.text('.conv-item.active .conv-when').toMatch(/^Working · /);
  const letArchive = holdNext(app, change);
  await choose(app, '.conv-item.active', 'Archive');
  await page.locator('#input').pressSequentially('Something');
  letArchive();
  await page.locator('#messages .start').waitFor();

  // what was typed before the platform's answer has moved to the new conversation
  await page.keyboard.type(' else #long 3\n');
  await answered(app);
  expect(platform.requests('POST /api/agents/{agent}/runs/{run}/steer')).toEqual([]);
  await app.texts('.conv-title').toEqual(['Something else #long 3']);
  await expect
    .poll(async () => (await qv2.listConversations('agent-iris')).conversations)
    .toMatchObject([{ unread: false }]);
});

test('search finds words of one agent or of all, and only the newest search and the newest click count', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  const { of120, of600, hebrew, superseded } = readyConversations;
  const ofOne = 'GET /api/agents/{agent}/messages/search';
  const hits = '.conv-hit .conv-title';
  await openAgent(app, of120.agentId);
  await page.locator('#btn-conversations').click();
  const box = page.locator('#conv-search');

  platform.answer(ofOne, { status: 404, times: 1 });
  await box.fill('sourdough');
  await app.text('#conv-list [role=alert]').toBe('Could not load conversations. Try again.');
  await page.locator('#conv-list').getByRole('button', { name: 'Try again' }).click();
  await app.texts(hits).toEqual([of120.title, superseded.title]);
  await box.fill(' s ');
  await app.texts('[data-conversation-id] .conv-title').toHaveLength(2);

  const letHitsCome = holdNext(app, ofOne);
  await box.fill('sourdough');
  await expect.poll(() => platform.requests(ofOne)).toHaveLength(3);
  await page.getByRole('button', { name: 'This agent' }).click();
  const ofAll = [`Omar · ${of120.title}`, `Omar · ${superseded.title}`, `Clara · ${of600.title}`];
  await app.texts(hits).toEqual(ofAll);
  letHitsCome();
  await qv2.searchConversations(of120.agentId, 'behind the late one');
  await app.texts(hits).toEqual(ofAll);

  const slow = gate();
  platform.answer('GET /api/agents/agent-clara/conversations/{conversation}/messages', {
    until: slow.opened,
  });
  await page.locator(hits).last().click();
  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('orders.csv');
  await app.texts(hits).toEqual([`נועה · ${hebrew.title}`]);
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await page.locator('[data-message-id=conversation-hebrew-4]').waitFor();
  slow.open();
  await qv2.listMessages(of600.agentId, of600.conversationId);
  await app.text('#chat-title').toBe('נועה');
  await expect.poll(() => page.locator('#messages .msg').count()).toBe(4);
});

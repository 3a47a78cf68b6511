import { expect, test } from 'vitest';
import { readyConversations } from '../../practice-platform/index.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';

const { of120, of600, superseded } = readyConversations;
const operations = 'GET /api/agents/operations';
const conversations = 'GET /api/agents/{agent}/conversations';
const messages = 'GET /api/agents/{agent}/conversations/{conversation}/messages';
const names = '#agent-list [data-agent] .name';

const rowOf = ({ page }: Journey, agentId: string) => page.locator(`#agent-list [data-agent="${agentId}"]`);
const newestMessage = ({ page }: Journey) =>
  expect.poll(() => page.locator('#messages .msg').last().getAttribute('data-message-id'));
const focused = ({ page }: Journey) => page.locator(':focus');

test('the manager opens first, an agent on its newest conversation, and the list leads to an older one', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await app.texts(names).toEqual(['Maya · Olive Street Bakery', 'נועה', 'Omar', 'Clara', 'Ben', 'Iris']);
  await page.locator('#messages .start').waitFor();
  await app.text('.chat-head .meta').toMatch(/^Maya · Olive Street Bakery\s+Agent manager$/);

  await openAgent(app, of120.agentId);
  await newestMessage(app).toBe('conversation-120-120');
  await app.text('.chat-head .meta').toMatch(/^Omar\s+Marketing$/);
  await app.texts('#agent-list [aria-current] .name').toEqual(['Omar']);

  await page.locator('#btn-conversations').press('Enter');
  await app.texts('.conv-title').toEqual([of120.title, superseded.title]);
  await page.keyboard.press('Escape');
  await expect.poll(() => focused(app).getAttribute('id')).toBe('btn-conversations');
  for (const key of ['Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await newestMessage(app).toBe('conversation-superseded-151');
  await expect.poll(() => page.locator('#conv-panel').isVisible()).toBe(false);

  // the list of conversations stays open when a new one begins, and contains it after its first run
  await page.locator('#btn-conversations').click();
  await page.locator('#btn-new-chat').click();
  await page.locator('#messages .start').waitFor();
  await write(app, 'Plan the summer');
  await answered(app);
  await app.texts('.conv-item.active .conv-title').toEqual(['Plan the summer']);

  const named = { agentId: of600.agentId, conversationId: of600.conversationId };
  platform.answer(conversations, { never: true, times: 1 });
  app.tellWindow('open-conversation', named);
  await newestMessage(app).toBe('conversation-600-600');
  const read = platform.requests(messages).length;
  app.tellWindow('open-conversation', named);
  app.tellWindow('open-agent', 'agent-ben');
  await app.text('#chat-title').toBe('Ben');
  await page.locator('#messages .start').waitFor();
  expect(platform.requests(messages), 'the open conversation is not opened again').toHaveLength(read);

  await page.locator('#btn-conversations').click();
  await app.text('#conv-list').toContain('No conversations yet');
  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toBe('Ruth · Levi Garden Design');
  await expect.poll(() => page.locator('#conv-panel').isVisible()).toBe(false);
});

test('an opening that is slow or fails never paints over a later one, and can be tried again', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  await page.locator('#messages .start').waitFor();

  /**
   * Makes the same request as the window, but later. It takes equally long, so the window has its answer when this one
   * ends.
   */
  const outwait = (ask: () => Promise<unknown>) => ask().catch(() => {});

  const slowList = platform.answer('GET /api/agents/agent-clara/conversations', { delay: 600 });
  await rowOf(app, of600.agentId).click();
  await openAgent(app, of120.agentId);
  await outwait(() => qv2.listConversations(of600.agentId));
  await newestMessage(app).toBe('conversation-120-120');
  slowList();

  const newest = `GET /api/agents/agent-omar/conversations/${of120.conversationId}/messages`;
  const failing = platform.answer(newest, { delay: 600, status: 500 });
  await rowOf(app, of120.agentId).click();
  await expect.poll(() => platform.requests(newest)).toHaveLength(2);
  await page.locator('#btn-new-chat').click();
  await outwait(() => qv2.listMessages(of120.agentId, of120.conversationId));
  await expect.poll(() => page.locator('#messages .start').isVisible()).toBe(true);

  await rowOf(app, of120.agentId).click();
  await app.text('#messages [role=alert]').toContain('is having trouble');
  failing();
  const tryAgain = page.locator('#messages').getByRole('button', { name: 'Try again' });
  await tryAgain.click();
  await newestMessage(app).toBe('conversation-120-120');

  const deleted = platform.answer(newest, { status: 404, body: { detail: 'Not found' } });
  await rowOf(app, of120.agentId).click();
  await app.text('#messages [role=alert]').toContain('no longer exists');
  const left = { id: superseded.conversationId, title: superseded.title };
  platform.answer(conversations, { body: { conversations: [left] }, times: 1 });
  await page.locator('#input').fill('And the oven?');
  await tryAgain.click();
  await newestMessage(app).toBe('conversation-superseded-151');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('And the oven?');
  await page.locator('#input').fill('');
  deleted();

  platform.answer(conversations, { status: 500, times: 1 });
  await page.locator('#btn-conversations').click();
  await page.locator('#conv-list').getByRole('button', { name: 'Try again' }).click();
  await app.texts('.conv-title').toHaveLength(2);

  // text that is typed before the newest conversation has loaded belongs to that conversation
  platform.answer(conversations, { delay: 1000, times: 1 });
  await rowOf(app, of600.agentId).click();
  await page.locator('#input').fill('One more order');
  await newestMessage(app).toBe('conversation-600-600');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('One more order');
});

test('the roster comes back by itself, counts the work going on, and is searched from the keyboard', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.clock.install();
  const reloadRoster = () => page.clock.fastForward(30_000);
  platform.answer(operations, { status: 503, times: 1 });
  await page.evaluate(() => location.reload());
  await app.text('#messages [role=alert]').toContain('is having trouble');

  const row = (name: string, counts: object, metadata = {}) => ({
    agent: { id: `agent-${name.toLowerCase()}`, name, role: ' Sales ', metadata },
    ...counts,
  });
  const agents = [
    row('Maya', { working_now_count: 7 }, { is_agent_manager: true }),
    row('Ben', { working_now_count: 0, active_count: 5 }, { avatar_url: '/no-such-picture.png' }),
    row('Iris', { active_count: 2 }),
  ];
  const played = platform.answer(operations, { body: { agents } });
  platform.answer('POST /api/agents/manager', { body: { agent_id: 'agent-maya', name: 'Maya — team lead' } });
  await reloadRoster();
  await app.texts(names).toEqual(['Maya · Olive Street Bakery', 'Ben', 'Iris']);
  await page.locator('#messages .start').waitFor();
  await app.text('[data-agent=agent-ben] .avatar').toBe('B');

  await page.getByRole('button', { name: 'Running now · 2' }).click();
  await app.texts(names).toEqual(['Maya · Olive Street Bakery', 'Iris']);

  // when no agent works any more, all agents are listed again, and the focus stays on Iris’s row
  const managersRow = await rowOf(app, 'agent-maya').elementHandle();
  await rowOf(app, 'agent-iris').focus();
  const managerReads = platform.requests('POST /api/agents/manager').length;
  played();
  await reloadRoster();
  await app.texts(names).toHaveLength(6);
  await expect.poll(() => focused(app).getAttribute('data-agent')).toBe('agent-iris');
  await expect.poll(() => managersRow?.evaluate((node) => node.isConnected)).toBe(true);
  expect(platform.requests('POST /api/agents/manager')).toHaveLength(managerReads);

  const search = page.locator('#agent-search');
  for (const [query, found] of [
    [' MANAGER', ['Maya · Olive Street Bakery']],
    ['bakery', []],
    ['market', ['Omar']],
  ] as const) {
    await search.fill(query);
    await app.texts(names).toEqual(found);
  }
  await search.press('Enter');
  await newestMessage(app).toBe('conversation-120-120');
  await expect.poll(() => focused(app).getAttribute('id')).toBe('input');
});

import { expect, test } from 'vitest';
import { readyConversations } from '../../practice-platform/index.ts';
import { order, press, programSignIn } from '../support/cards.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { speak } from '../support/frame.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { longLetter, sampleCards } from '../support/sample-cards.ts';
import { reloadPage } from '../support/sidebar.ts';

const ben = 'agent-ben';
const START = 'POST /api/agents/{agent}/chat/start';
const DECIDE = 'POST /api/agents/approvals/{id}/{decision}';
const RULE = 'POST /api/agents/auto-approve-rules';
const GRANT = 'POST /api/agents/{agent}/action-requests/{id}/grant';

const reply = (app: Journey, words: string) =>
  app.page.locator('.msg.agent[data-message-id]', { hasText: words }).waitFor();
const openConversationId = async (app: Journey) =>
  (await app.qv2.listConversations(ben)).conversations?.[0]?.id ?? '';

/**
 * The state of a button at the moment when it appears. The card that contains it, with which an agent asks for
 * something in the chat, doesn't accept clicks yet.
 */
const atFirstSight = ({ page }: Journey, selector: string) =>
  page.evaluate(
    (selector) =>
      new Promise((resolve) => {
        new MutationObserver(() => {
          const button = document.querySelector(selector);
          if (!button) return;
          resolve({
            disabled: button.matches(':disabled'),
            pointerEvents: getComputedStyle(button).pointerEvents,
          });
        }).observe(document.body, { childList: true, subtree: true });
      }),
    selector,
  );

/** Makes the window read again what agents ask for in the open conversation, as it does when a run there has ended. */
async function settle(app: Journey) {
  const conversationId = await openConversationId(app);
  const reads = () => app.platform.requests('GET /api/agents/{agent}/action-requests').length;
  const before = reads();
  const stored = await app.qv2.listMessages(ben, conversationId);
  app.tellWindow('run:settled', { agentId: ben, conversationId, runId: '', kind: 'terminal', ...stored });
  await expect.poll(reads).toBeGreaterThan(before);
}

test('a screen reader says once who wants what, and the card has the same name', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.evaluate(() => {
    const heard: string[] = [];
    document.ariaNotify = (words) =>
      (document.body.dataset.heard = (heard.push(words), JSON.stringify(heard)));
  });
  const heard = (start: string) =>
    expect.poll(async () => {
      const all = JSON.parse((await page.locator('body').getAttribute('data-heard')) ?? '[]') as string[];
      return all.filter((words) => words.startsWith(start)).length;
    });
  await order(app, ben, '#approval');
  const name = (await page.locator('.platform-approval').getAttribute('aria-label'))!;
  expect(name).toMatch(/^Ben: \S/);
  await settle(app);
  await heard(name).toBe(1);
  await page.locator('.platform-approval').getByRole('button', { name: 'Reject' }).click();
  await write(app, '#question');
  await page.getByRole('group', { name: /^Ben: .*\?/ }).waitFor();
  await heard('Ben: ').toBe(2);
});

test('a question is answered by a choice, in words or from the composer, and keeps what was typed', async () => {
  const app = await sharedApp();
  const card = app.page.locator('.input-card:not(.resolved)');
  const box = card.locator('textarea');

  await order(app, ben, '#question');
  app.platform.answer(START, { status: 503, times: 1 });
  await press(card, /Stone mill/);
  await app.text('.input-card .card-status.bad').toContain('Couldn’t send your answer.');
  await press(card, /Stone mill/);
  await reply(app, 'I’ll go with "Stone mill, organic"');
  expect(app.platform.requests(START).at(-1)?.body).toMatchObject({
    metadata: { team_mission_input_request_id: expect.any(String) },
  });
  await answered(app);
  await app.texts('.input-card').toEqual([]);

  await write(app, '#ask');
  await press(card, 'Answer');
  await box.fill('Fresh ba');
  await settle(app);
  await speak(app, 'he');
  await app.text('.input-card .card-title').toBe('נדרשת תשובה');
  await speak(app, 'en');
  await box.press('Escape');
  await box.waitFor({ state: 'hidden' });
  await openAgent(app, 'agent-iris');
  await reloadPage(app);
  await openAgent(app, ben);
  await press(card, 'Answer');
  await app.page.keyboard.press('End');
  await app.page.keyboard.type('gels');
  await expect.poll(() => box.inputValue()).toBe('Fresh bagels');

  await write(app, 'Closed on Monday');
  await reply(app, 'I’ll go with "Closed on Monday"');
  await answered(app);
  await app.texts('.input-card').toEqual([]);

  await write(app, '#ask');
  app.platform.endWaiting((await card.getAttribute('data-input-request-id')) ?? '');
  await write(app, 'Too late');
  await app.text('.input-card.resolved .card-status').toBe('This question no longer needs an answer.');
  await expect.poll(() => app.page.locator('#input').inputValue()).toBe('Too late');
});

test('a text that the owner is just sending when a question appears isn’t sent as the answer', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, ben);
  const letStart = holdNext(app, START);
  await write(app, '#ask');
  await page.locator('#input').fill('And the flour?');
  const pressed = page.evaluate(
    () =>
      new Promise<void>((resolve) =>
        new MutationObserver((_, observer) => {
          if (!document.querySelector('.input-card')) return;
          observer.disconnect();
          const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
          resolve(void document.querySelector('#input')!.dispatchEvent(enter));
        }).observe(document.body, { childList: true, subtree: true }),
      ),
  );
  letStart();
  await pressed;
  await page.waitForTimeout(500); // by now the text would have been sent
  await expect.poll(() => page.locator('#input').inputValue()).toBe('And the flour?');
  expect(app.platform.requests(START)).toHaveLength(1);
  await page.locator('#input').press('Enter');
  await reply(app, 'I’ll go with "And the flour?"');
});

test('old events of a run that the app follows again show no card, and don’t close the question that still waits', async () => {
  const app = await sharedApp();
  await order(app, ben, '#ask');
  const conversationId = await openConversationId(app);
  const stored = await app.qv2.listMessages(ben, conversationId);
  const events = [
    { event_type: 'user_input_requested', message: 'An old question', metadata: { input_request_id: 'old' } },
    { event_type: 'user_input_received' },
    { event_type: 'approval_requested', tool: 'old.tool', metadata: { approval_id: 'decided' } },
    { event_type: 'assistant_stream_start' },
    { event_type: 'assistant_stream_delta', message: 'Caught up.', metadata: { sequence: 1 } },
  ];
  app.platform.answer('GET /api/agents/{agent}/conversations/{id}/messages', {
    body: { ...stored, active_run: { id: 'picked-up' } },
  });
  const stream = 'GET /api/agents/{agent}/runs/picked-up/events/stream';
  app.platform.answer(stream, { never: true });
  app.platform.answer(stream, {
    headers: { 'content-type': 'text/event-stream' },
    body: events.map((event, id) => `data: ${JSON.stringify({ id: id + 1, ...event })}\n\n`).join(''),
    times: 1,
  });
  await openAgent(app, 'agent-iris');
  await openAgent(app, ben);
  await app.text('.msg.pending .body').toBe('Caught up.');
  await app.texts('.approval-card').toEqual([expect.stringContaining('the window sign')]);
});

test('an approval can be read in full; “Always approve” saves its rule only after the decision, and the next card isn’t shown', async () => {
  const app = await sharedApp();
  const card = app.page.locator('.platform-approval');
  await order(app, ben, '#approval');
  await expect.poll(() => card.innerText()).not.toContain('Best, Dana');
  await press(card, 'Show all');
  await settle(app);
  await expect.poll(() => card.innerText()).toContain('Best, Dana');

  // the owner has already decided on another device: the press is refused, and the next update removes the card
  app.platform.endWaiting((await card.getAttribute('data-approval-id')) ?? '');
  await press(card, 'Always approve');
  await app.text('.platform-approval .card-status').toBe('This no longer exists.');
  await app.text('#activity').toContain('already handled');
  expect(app.platform.requests(RULE)).toEqual([]);
  await settle(app);
  await card.waitFor({ state: 'detached' });

  await write(app, '#approval');
  await press(card, 'Always approve');
  await reply(app, 'I sent the offer');
  await answered(app);
  expect(app.platform.requests(RULE)).toMatchObject([{ body: { tool: 'offers.send', agent_id: ben } }]);

  await write(app, '#approval');
  await app.texts('.msg.agent[data-message-id]:has-text("I sent the offer")').toHaveLength(2);
  await expect.poll(async () => [await card.count(), app.platform.requests(DECIDE).length]).toEqual([0, 2]);
});

test('a click on one approval never decides the one that takes its place, and a decided one isn’t offered again', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const cards = page.locator('.platform-approval');
  await order(app, ben, '#approval');
  const conversationId = await openConversationId(app);

  // the next approval appears where the buttons of the first one were, so at first its own buttons take no clicks
  const second = atFirstSight(app, '[data-approval-id="second"] .primary');
  platform.addWaiting({ id: 'second', type: 'approval', agentId: ben, conversationId, text: 'Pay the mill' });
  // the platform writes the texts on the cards, so the app reads the cards again when the language changes
  await speak(app, 'he');
  expect(await second).toMatchObject({ pointerEvents: 'none' });

  platform.answer(DECIDE, { never: true });
  await cards.last().locator('.primary').click();
  await openAgent(app, 'agent-iris');
  await openAgent(app, ben);
  await app.texts('.platform-approval').toEqual([expect.stringContaining('Harbor Hotel')]);

  // the owner answers this approval on a phone
  platform.endWaiting((await cards.getAttribute('data-approval-id')) ?? '');
  app.tellWindow('approvals:changed', { count: 0, approvals: [] });
  await expect.poll(() => cards.count()).toBe(0);
});

test('a reply that still grows when an approval is given shows only once', async () => {
  const app = await sharedApp();
  const replies = app.page.locator('.msg.agent', { hasText: 'Piece 1.' });
  await order(app, ben, '#approval');
  await app.page.locator('.platform-approval .primary').waitFor();
  await write(app, '#slow 15');
  await replies.waitFor();
  await press(app.page.locator('.platform-approval'), 'Approve');
  await expect.poll(() => app.platform.requests(DECIDE).length).toBe(1);
  await replies.and(app.page.locator('.pending')).waitFor(); // the reply is still streaming in
  await answered(app);
  await app.page.locator('.msg.newest-answer[data-message-id]', { hasText: 'Piece 15.' }).waitFor();
  await expect.poll(() => replies.count()).toBe(1);
});

test('an account is shared by a click or after its own sign-in, always with the agent that asked', async () => {
  const app = await sharedApp();
  const cardOf = (label: string) => app.page.locator('.request-card', { hasText: label });
  const grants = () => app.platform.requests(GRANT).map(({ path, body }) => [path.split('/')[3], body]);
  const goesOn = (label: string) =>
    reply(app, `${label} is connected. I’ll keep going`).then(() => answered(app));
  await order(app, ben, '#access');

  await expect.poll(() => cardOf('Calendar').innerText()).toContain('Bakery calendar');
  await press(cardOf('Calendar'), 'Share');
  await goesOn('Calendar');
  await press(cardOf('Mailbox'), 'Share');
  await app.text('.request-card .card-status.bad').toBe('Choose an account');
  await cardOf('Mailbox').locator('select').selectOption('orders@practice.example');
  await settle(app);
  await press(cardOf('Mailbox'), 'Share');
  await goesOn('Mailbox');
  expect(grants()).toEqual([
    ['agent-iris', { instance_id: 'connection-calendar' }],
    [ben, { instance_id: 'connection-orders' }],
  ]);

  const boards = cardOf('Boards');
  await press(boards, /^Connect/);
  await press(boards, 'Cancel');
  await press(boards, /^Connect/);
  await boards.getByText('Finish signing in').waitFor();
  await openAgent(app, 'agent-iris');
  await openAgent(app, ben);
  await boards.getByText('Finish signing in').waitFor();
  const account = app.platform.addAccount('composio:boards');
  await goesOn('Boards');
  expect(grants().slice(2)).toEqual([[ben, { instance_id: account }]]);
  expect(app.computer.opened()).toHaveLength(2);
});

test('a sign-in that began elsewhere shares nothing, and a question about an account leads to its request', async () => {
  const app = await sharedApp();
  const requestId = 'request';
  const { id: conversationId } = app.platform.addConversation(ben, 'Notes', [
    {
      role: 'assistant',
      content: 'May I use the shop?',
      metadata: { source: 'team_mission_input_request', team_mission_input_request_id: `conn_${requestId}` },
    },
  ]);
  app.platform.addWaiting({ id: requestId, type: 'access', agentId: ben, conversationId, text: 'Shop' });
  await openAgent(app, ben);
  const card = app.page.locator('.request-card');
  await card.waitFor();

  await write(app, 'Yes');
  await card.locator('.primary:focus').waitFor();
  await expect.poll(() => app.page.locator('#input').inputValue()).toBe('Yes');

  const { attempt_id } = await app.qv2.oauthStart({
    provider: 'shop',
    requestId,
    agentId: ben,
    conversationId,
  });
  app.platform.addAccount('shop');
  await app.qv2.oauthCheck(attempt_id);
  await card.getByRole('button', { name: 'Share' }).waitFor();
  await press(card, 'Deny');
  await app
    .texts('.approval-card.resolved .card-status')
    .toEqual(expect.arrayContaining(['Request denied.', 'Access request · Done']));
  expect([...app.platform.requests(GRANT), ...app.platform.requests(START)]).toEqual([]);
});

test('a card of this computer stands in its conversation, and waits there until the owner comes', async () => {
  const app = await sharedApp();
  const card = app.page.locator('.local-card');
  await openAgent(app, 'agent-noa');
  const allow = atFirstSight(app, '.local-card .ask-allow');
  await write(app, longLetter);
  expect(await allow).toMatchObject({ disabled: true });
  await card.locator('.ask-subject .ask-rest').click();
  await expect.poll(() => card.locator('.ask-subject .ask-scroll').textContent()).toBe(longLetter);
  expect(app.context.pages().filter((page) => page.url().includes('approval-sheet'))).toEqual([]);

  await press(card, 'More options');
  app.showCard({ ...sampleCards.edit, agent_id: ben });
  await app.text('.local-card .card-aside').toBe('1 more waiting');
  await expect.poll(() => card.locator('.ask-menu').isVisible()).toBe(true);
  await press(card, 'Deny');
  await card.waitFor({ state: 'detached' });

  await app.qv2.approvalFocus();
  await app.text('#chat-title').toBe('Ben');
  await card.locator('.ask-line.added').first().waitFor();
});

test.skipIf(!hasPracticeDesktop)(
  'a hidden window tells of a card by a notice, which leads to it',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    await expect.poll(desktop.windows).toHaveLength(1);
    for (const { id } of await desktop.windows()) desktop.pressCloseButton(id);
    await expect.poll(desktop.windows).toEqual([]);

    const { outcome } = app.platform.queueAction({
      kind: 'open_url',
      payload: { url: 'https://shop.example/' },
      agent_id: readyConversations.of120.agentId,
      agent_name: 'Omar',
      conversation_id: readyConversations.of120.conversationId,
    });
    const notice = () => desktop.notices.shown.find(({ title }) => title === 'Omar — approval needed');
    await expect.poll(notice).toBeDefined();
    notice()?.click();
    await app.page.locator('.local-card:focus').waitFor();
    await expect.poll(desktop.windows).toHaveLength(1);
    await press(app.page.locator('.local-card'), 'Allow once');
    expect(await outcome).toMatchObject({ status: 'completed' });
  },
);

test('“Continue” after a late sign-in stays until its message was taken', async () => {
  const app = await sharedApp();
  const card = app.page.locator('.signin-card');
  app.tellWindow('local-signin:update', programSignIn('late'));
  await openAgent(app, ben);
  await card.getByRole('button', { name: 'Sign in to Helper' }).waitFor();
  app.tellWindow('local-signin:update', programSignIn('done_late'));

  await write(app, '#backlog 5');
  await app.page.locator('.msg.pending').waitFor();
  await press(card, 'Continue');
  await app.text('.signin-card .card-status').toContain('still working');
  await app.page.locator('#btn-send.stop').click();
  await answered(app);
  await press(card, 'Continue');
  await card.waitFor({ state: 'detached' });
  expect(app.platform.requests(START).at(-1)?.body).toMatchObject({
    message: 'I signed in to Helper, you can continue.',
  });
});

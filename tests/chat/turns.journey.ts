import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { fillFolder } from '../support/folders.ts';
import { gate, holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';
import { openPanel } from '../support/work-panels.ts';
import { openWritten } from '../support/written-conversation.ts';

const conversation = '/api/agents/{agent}/conversations/{id}';
const notice = '#notice-bar .notice-title';
const { of120 } = readyConversations;

/** The rows of the chat in order: groups of steps by title, dividers by topic, messages as "user" or "agent". */
const outline = ({ page }: Journey) =>
  expect.poll(() =>
    page
      .locator('.transcript-rows > *')
      .evaluateAll((all) =>
        all.map((one) =>
          one.matches('.msg') ? one.classList[1] : (one.querySelector('.ws-title') ?? one).textContent,
        ),
      ),
  );

async function press({ page }: Journey, words: string, button: string) {
  const row = page.locator(`#messages .msg:has(${button})`, { hasText: words }).last();
  await row.hover();
  await row.locator(button).click();
}

test('steps are folded above their reply, and stay as the owner left them when it ends and after reopening', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, 'agent-ben');
  await write(app, '#steps');
  await page.locator('.work-steps > summary').click();
  await answered(app);
  await outline(app).toEqual(['user', '3 steps', 'agent', 'agent']);
  await app.texts('.ws-row.done').toEqual(['Reading · orders.csv', 'Adding up the orders']);
  await app.texts('.work-steps.has-error:not(.live) .ws-row.error').toEqual(['Running · make report']);
  await app.text('.ws-time').toMatch(/^0:0[1-9]$/);
  await expect.poll(() => page.locator('.work-steps > summary:focus').count()).toBe(1);

  await write(app, '#thinks');
  await answered(app);
  const notes = ['First, I’ll update the price list', 'Now the same prices in the shop'];
  const settled = ['user', '3 steps', 'agent', 'user', ...notes, 'agent'];
  await outline(app).toEqual(settled);
  await expect.poll(() => page.locator('.work-steps[open]').count()).toBe(1);

  await openAgent(app, 'agent-ben');
  await expect.poll(() => page.locator('.work-steps[open]').count()).toBe(0);
  await outline(app).toEqual(settled);
  await app.text('.work-steps.has-error .ws-failed').toBe('1 failed');
  await page.getByText('Now the same prices').click();
  await app
    .texts('.ws-list > *')
    .toEqual(['Thought briefly', 'Updating the products', '3 records changed: Products']);
  await page.locator('.change-title').click();
  await app.texts('.change-item').toEqual(['Rye\n−\n18\n+\n19.5', 'Spelt\n+\n26']);
  await app.text('.change-note').toBe('Only part of the change is shown.');
});

test('a turn of several sentences and steps becomes one answer, and looks the same after reopening', async () => {
  const app = await sharedApp();
  const folder = fillFolder(join(app.computer.home, 'Office'), { 'orders.csv': 'day,orders\nFriday,22\n' });
  await app.qv2.permissionsSetMode('bypass');
  await openAgent(app, 'agent-clara');
  await app.page.locator('#btn-new-chat').click();
  await write(app, `Please look through ${folder}.`);
  await answered(app);
  for (const _ of ['settled', 'reopened']) {
    await outline(app).toEqual(['user', '4 steps', 'agent']);
    await app.page.locator('.msg:last-child .turn-chip').waitFor();
    await app.text('.msg:last-child .body').toContain('orders summary.md');
    await openAgent(app, 'agent-ben');
    await openAgent(app, 'agent-clara');
  }
});

test('a failed turn stays marked, with or without a reply, and the next turn isn’t', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await write(app, '#fail');
  await app.page.locator('.newest-answer .turn-failed').waitFor();
  await write(app, 'How was the week?');
  await answered(app);
  await openAgent(app, 'agent-iris');
  await openAgent(app, 'agent-ben');
  await outline(app).toEqual(['user', '1 step', 'agent', 'user', '1 step', 'agent']);
  await app.texts('.msg:has(.turn-failed) .body').toEqual([expect.stringContaining('price list')]);

  const runs = [{ run_id: 'silent', status: 'failed', created_at: '2026-03-01T08:00:01' }];
  app.platform.answer(`GET ${conversation}/activity-log`, { body: { runs } });
  await openWritten(app, [
    { role: 'user', content: 'First try', created_at: '2026-03-01T08:00:00' },
    { role: 'user', content: 'Second try', created_at: '2026-03-01T08:05:00' },
    { role: 'assistant', content: 'Done.', created_at: '2026-03-01T08:06:00' },
  ]);
  await app.texts('.msg:has(.turn-failed) .body').toEqual(['First try']);
});

test('a run that the platform starts is shown at once, and its steps stay when it is stopped', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, 'agent-ben');
  await write(app, '#later 2');
  await answered(app);
  await page.locator('.work-steps.live').waitFor({ timeout: 15_000 });
  await expect.poll(() => page.locator('.newest-answer').count()).toBe(0);
  await page.locator('#btn-cancel-run').click();
  await page.locator('.work-steps:not(.live)').waitFor();
  await outline(app).toEqual(['user', 'agent', '1 step']);
});

test('from its messages, a turn can be continued in a new conversation, undone, restored and run again', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const lastRow = () => app.text('#messages .msg:last-child .body');
  const noticeButton = page.locator('#notice-bar .primary');
  await openAgent(app, of120.agentId);

  await press(app, 'Answer 116', '.msg-branch');
  await app.text(notice).toContain('continues from that message');
  await lastRow().toContain('Answer 116');
  await noticeButton.click();
  await lastRow().toContain('Answer 120');

  await page.locator('#input').fill('Half a thought');
  await press(app, 'Question 117', '.msg-rewind');
  await app.text(notice).toBe('4 messages hidden.');
  await lastRow().toContain('Answer 116');
  await expect
    .poll(() => page.locator('#input').inputValue())
    .toBe('Question 117: Please draft the newsletter.\n\nHalf a thought');
  await noticeButton.click();
  await lastRow().toContain('Answer 120');

  // the platform fails after hiding the messages, and again when the app first tries to restore them: nothing is lost
  await expect.poll(() => page.locator('.msg-retry:visible').count()).toBe(1);
  const readAgain = platform.answer(`GET ${conversation}/messages`, { status: 503 });
  platform.answer('POST /api/agents/{agent}/chat/start', { status: 503, times: 1 });
  platform.answer(`POST ${conversation}/rewind/restore`, { status: 503, times: 1 });
  await press(app, 'Answer 120', '.msg-retry');
  await app.text(notice).toBe('2 messages hidden.');
  readAgain();
  await noticeButton.click();
  await app.text(notice).toContain('is having trouble');
  await noticeButton.click();
  await lastRow().toContain('Answer 120');

  await press(app, 'Answer 120', '.msg-retry');
  await app.text(notice).toContain('Running again');
  await answered(app);
  await expect.poll(() => page.locator('.msg.user', { hasText: 'Question 119' }).count()).toBe(1);
  await expect.poll(() => page.locator('.msg', { hasText: 'Answer 120' }).count()).toBe(0);

  platform.answer(`POST ${conversation}/branch`, { status: 405 });
  await press(app, 'Question 119', '.msg-branch');
  await app.text(notice).toContain('isn’t available yet');
  await write(app, '#backlog 3');
  await press(app, 'Question 119', '.msg-rewind');
  await app.text(notice).toBe('Wait for the agent to finish.');
  await page.locator('.notice-close').click();
  await page.locator('#notice-bar').waitFor({ state: 'hidden' });
});

test('what was taken back can be brought back, whatever the owner did while it took its time', async () => {
  const app = await sharedApp();
  const rewind = `POST ${conversation}/rewind`;
  const slow = gate();
  app.platform.answer(rewind, { until: slow.opened });
  await openAgent(app, of120.agentId);
  await press(app, 'Answer 120', '.msg-retry');
  await press(app, 'Question 117', '.msg-rewind');
  await openAgent(app, 'agent-ben');
  slow.open();
  await expect.poll(() => app.platform.requests(rewind)[0]?.open).toBe(false);
  // the notice shows only in the conversation whose messages were hidden
  await openAgent(app, of120.agentId);
  await app.text(notice).toBe('2 messages hidden.');
  await openAgent(app, 'agent-ben');
  await expect.poll(() => app.page.locator(notice).isVisible()).toBe(false);
  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toContain('Levi Garden Design');
  await switchTo(app, 'Olive Street Bakery');
  await openAgent(app, of120.agentId);
  await app.page.locator('#notice-bar .primary').click();
  await app.text('#messages .msg:last-child .body').toContain('Answer 120');
  expect(app.platform.requests(rewind)).toHaveLength(1);

  // the messages disappear from the chat even when the platform's answer was lost
  app.platform.answer(rewind, { lost: true });
  await press(app, 'Question 117', '.msg-rewind');
  await app.text('#messages .msg:last-child .body').toContain('Answer 116');
  await expect.poll(() => app.page.locator('#input').inputValue()).toContain('Question 117');
});

test.each([
  ['taken back', 'rewind', 'Answer 116'],
  ['copied to a new conversation', 'branch', 'Question 117'],
])('a panel that the owner opens while messages are being %s stays open', async (_, action, last) => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, of120.agentId);
  const goOn = holdNext(app, `POST ${conversation}/${action}`);
  await press(app, 'Question 117', `.msg-${action}`);
  const panel = await openPanel(app, 'btn-connections');
  await panel.waitFor();
  goOn();
  await expect.poll(() => page.locator('#messages .msg').last().textContent()).toContain(last);
  await expect.poll(() => panel.isVisible()).toBe(true);
});

test('when a turn ends, its plan is ticked off and the next step offered, even if the end is reported late', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, 'agent-ben');
  await write(app, 'Easter #chapters 2');
  await answered(app);
  await page.locator('.next-step').waitFor({ timeout: 15_000 });
  await app.text('.plan-count').toBe('2/2');
  await expect.poll(() => page.locator('.chapter-divider, .chapter-toc').count()).toBe(0);

  await write(app, 'Summer #chapters');
  await answered(app);
  await outline(app).toEqual(['user', 'agent', 'Summer', 'user', 'agent']);
  await app.texts('.next-step button').toEqual(['Work out the costs', 'Not now']);
  await page.locator('.next-step button').last().click();
  await app.texts('.msg.user .body').toContain('Leave the costs for now.');
  await expect.poll(() => page.locator('.next-step').count()).toBe(0);
});

test('the table of contents follows the reader, leads to a chapter, and goes with its conversation', async () => {
  const app = await sharedApp();
  const { page } = app;
  const turns = ['', 'Flour', 'Prices'].flatMap((topic) => [
    { role: 'user', content: 'And now?' },
    {
      role: 'assistant',
      content: 'A line.\n\n'.repeat(40),
      metadata: { next_step: { recap: 'Done.', new_chapter: true, topic } },
    },
  ]);
  await openWritten(app, turns);
  await app.text('.chapter-toc-current').toBe('Prices');
  await page.locator('.chapter-toc-chip').click();
  await app.texts('.chapter-toc-list button').toEqual(['Start of the conversation', 'Flour', 'Prices']);
  await page.keyboard.press('Escape');
  await page.locator('.chapter-toc-chip:focus').press('Enter');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await app.text('.chapter-toc-current').toBe('Flour');
  await page.locator('#messages').evaluate((pane) => pane.scrollTo(0, 0));
  await app.text('.chapter-toc-current').toBe('Start of the conversation');

  await openAgent(app, 'agent-ben');
  await expect.poll(() => page.locator('.chapter-toc').count()).toBe(0);
});

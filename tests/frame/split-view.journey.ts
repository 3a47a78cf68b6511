import { expect, test } from 'vitest';
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { answered, openAgent, pieces, write } from '../support/chat.ts';
import { openBoth } from '../support/frame.ts';
import { gate } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';

const { of120: newer, superseded: older } = readyConversations;
const start = 'POST /api/agents/{agent}/chat/start';
const newest = (list: string) => `${list} .msg:last-child .body`;
const typedIn = ({ page }: Journey, box: string) => expect.poll(() => page.locator(box).inputValue());

async function writeBeside({ page }: Journey, text: string) {
  await page.locator('#split-input').fill(text);
  await page.keyboard.press('Enter');
}

/** Writes, as if from another device, in the conversation that is open beside the chat. */
async function writeOnPhone({ platform }: Journey, message: string) {
  await fetch(`${platform.address}/api/agents/${older.agentId}/chat/start`, {
    method: 'POST',
    headers: { cookie: `qve2_session=${platform.sessionToken(practiceAccounts[0]!.email)}` },
    body: JSON.stringify({ message, conversation_id: older.conversationId }),
  });
}

test('two conversations stream side by side and change places in mid-sentence', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openBoth(app);
  await app.text('#split-who').toBe(`Omar · ${older.title}`);
  await expect.poll(() => page.locator('#split-input:focus').count()).toBe(1);

  await write(app, '#slow 8');
  await writeBeside(app, '#slow 9');
  await app.text('#split-messages .pending').toContain('Piece 1.');
  await app.text('#messages .pending').toContain('Piece 1.');
  await writeBeside(app, 'And then?');
  await app.text('#split-activity.working').toMatch(/The agent is still working|Writing/);
  await typedIn(app, '#split-input').toBe('And then?');

  await page.locator('#split-swap').click();
  await app.text('#split-who').toBe(`Omar · ${newer.title}`);
  await typedIn(app, '#input').toBe('And then?');
  await typedIn(app, '#split-input').toBe('');
  await page.locator('#messages .pending').waitFor();
  await answered(app);
  await app.text(newest('#messages')).toBe(pieces(9));
  await app.text(newest('#split-messages')).toBe(pieces(8));
  await app.text('#split-activity').toBe('');

  // a button of a message acts on the conversation that the message is in, not on the one beside it
  const request = page.locator('#split-messages .msg.user').last();
  await request.hover();
  await request.locator('.msg-rewind').click();
  await typedIn(app, '#split-input').toBe('#slow 8');
  await app.text('#notice-bar').toContain(newer.title);
  await app.text(newest('#split-messages')).toContain('Answer 120');
  await app.text(newest('#messages')).toBe(pieces(9));

  await writeBeside(app, '#question');
  await app.text('#split-activity').toContain('The agent needs you');
  await openAgent(app, 'agent-ben');
  await page.locator('#split-swap').click();
  await app.text('#chat-title').toBe('Omar');
  await expect.poll(() => page.locator('#split-pane').isVisible()).toBe(false);
});

test('a question that was answered on another device no longer waits beside the chat', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openBoth(app);
  await writeBeside(app, '#question');
  await app.text('#split-activity').toContain('The agent needs you');
  const told = () => app.tellWindow('approvals:changed', { count: 0, approvals: [] });
  told();

  await writeOnPhone(app, 'Rye');
  await expect
    .poll(() => {
      told();
      return page.locator('#split-activity').innerText();
    })
    .not.toContain('The agent needs you');
  await app.text('#split-messages').toContain('Rye');
});

test('a message to an agent that is busy from another device shows what the agent does', async () => {
  const app = await sharedApp();
  await openBoth(app);
  await writeOnPhone(app, '#slow 20');
  await writeBeside(app, 'And rye');
  await app.text('#split-messages .pending').toContain('Piece 1.');
  await app.text('#split-messages').toContain('And rye');
});

test('a message that fails returns to its box, before anything typed since, even if its conversation has moved', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const failLate = () => {
    const late = gate();
    platform.answer(start, { status: 500, until: late.opened, times: 1 });
    return late.open;
  };
  await openBoth(app);

  let fail = failLate();
  await writeBeside(app, 'First');
  await page.keyboard.type('Second');
  fail();
  await typedIn(app, '#split-input').toBe('First\n\nSecond');
  await app.text('#split-messages [role=alert]').toContain('Couldn’t send your message');

  fail = failLate();
  await page.keyboard.press('Enter');
  await page.keyboard.type('Third');
  await page.locator('#split-swap').click();
  await app.text('#split-who').toContain(newer.title);
  fail();
  await typedIn(app, '#input').toBe('First\n\nSecond\n\nThird');
  await typedIn(app, '#split-input').toBe('');
  await expect.poll(() => page.locator('#split-messages [role=alert]').count()).toBe(0);
});

test('after a new sign-in the reply continues; after a lost connection, the activity line says what to do', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openBoth(app);
  await writeBeside(app, '#slow 8');
  await app.text('#split-messages .pending').toContain('Piece 1.');
  platform.expireSession();
  await page.locator('#notice-bar').getByRole('button', { name: 'Sign in again' }).click();
  await page.locator('#login-password').fill(practiceAccounts[0]!.password);
  await page.keyboard.press('Enter');
  await page.locator('#split-messages .newest-answer').waitFor({ timeout: 30_000 });
  await app.text(newest('#split-messages')).toBe(pieces(8));

  platform.answer(start, { until: gate().opened });
  await writeBeside(app, 'Are you there?');
  const { agentId, conversationId } = older;
  app.tellWindow('run:settled', { agentId, conversationId, runId: 'gone', kind: 'lost' });
  await app.text('#split-activity').toContain('Connection lost. The agent may still be working');
  await writeBeside(app, 'Hello?');
  await app
    .text('#split-activity:not(.working)')
    .toContain('Connection lost. The agent may still be working');
  await typedIn(app, '#split-input').toBe('Hello?');
});

test('“Open side by side” offers any conversation but the open one, and reading can be retried after a failure', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const row = (id: string) => page.locator(`#conv-list [data-conversation-id=${id}]`);
  const entry = page.getByRole('menuitem', { name: 'Open side by side' });
  await openAgent(app, newer.agentId);
  await page.locator('#btn-conversations').click();
  await row(newer.conversationId).click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await expect.poll(() => entry.count()).toBe(0);
  await page.keyboard.press('Escape');

  const reading = `GET /api/agents/${older.agentId}/conversations/${older.conversationId}/messages`;
  const answerAgain = platform.answer(reading, { status: 404 });
  await row(older.conversationId).click({ button: 'right' });
  await entry.click();
  const retry = page.locator('#split-messages .fail-note button');
  await retry.waitFor();
  answerAgain();
  await retry.click();
  await page.locator('#split-messages .msg').first().waitFor();

  if (!(await row(older.conversationId).isVisible())) await page.locator('#btn-conversations').click();
  await row(older.conversationId).click();
  await page.locator('#split-pane').waitFor({ state: 'hidden' });

  await page.keyboard.press('Control+Backslash');
  await app.text('#split-who').toContain(newer.title);
  await switchTo(app, 'Levi Garden Design');
  await page.locator('#split-pane').waitFor({ state: 'hidden' });
});

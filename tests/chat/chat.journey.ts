import { describe, expect, test } from 'vitest';
import { talkToBen, typedMessage } from '../support/chat-journeys.ts';
import { answered, openAgent, pieces, write } from '../support/chat.ts';
import { paste } from '../support/composer.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';

const rows = '#messages .msg .body';
const growing = '#messages .msg.pending .body';
const start = 'POST /api/agents/{agent}/chat/start';
const steer = 'POST /api/agents/{agent}/runs/{run}/steer';

test('a message shows at once, the activity line says what the agent does, and the streamed reply doesn’t change at its end', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  platform.answer(start, { delay: 300, times: 1 });
  await page.evaluate(() => {
    document.ariaNotify = (words) => (document.body.dataset.heard = words);
  });

  await page.keyboard.type('Count');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('#slow 5');
  await page.locator('#input').dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await typedMessage(app).toBe('Count\n#slow 5');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator(rows).allInnerTexts()).toEqual(['Count\n#slow 5']);
  await typedMessage(app).toBe('');

  await app.text('#activity.working').toMatch(/Writing a reply…\s+0:0[1-9]/);
  const streamed = await page.locator(growing).elementHandle();
  const stood = await streamed?.boundingBox();
  await answered(app);
  await app.texts(rows).toEqual(['Count\n#slow 5', pieces(5)]);
  await expect.poll(() => page.evaluate(() => document.body.dataset.heard)).toBe(pieces(5));
  await expect.poll(() => streamed?.boundingBox()).toEqual(stood);
  await expect.poll(() => page.locator('#activity').isVisible()).toBe(false);

  await write(app, '#steps 1.5');
  await app.text('#activity').toContain('Reading · orders.csv');
  await answered(app);
  await expect
    .poll(async () => (await page.locator(rows).allInnerTexts()).slice(2))
    .toEqual(['#steps 1.5', 'I’ll look at the orders first.', expect.stringContaining('There were 67')]);

  await write(app, '#plan 1.5');
  await app.text('.plan-inline .active').toBe('Compare with last week');
  await answered(app);
  await openAgent(app, 'agent-ben');
  await app.text('.plan-inline .plan-count').toBe('3/3');
});

test('runs that pause, continue in another run, send unknown events or fail show each text exactly once', async () => {
  const app = await talkToBen();
  const lastTurn = async (message: string) => {
    const all = await app.page.locator(rows).allInnerTexts();
    return all.slice(all.lastIndexOf(message) + 1);
  };
  const scenes = {
    '#pause 1': [/asked the mill/, /mill replied/],
    '#followup': [/placed the order/, /arrives Monday/],
    '#strange': [/^Four strange events came before this sentence.$/],
  };
  for (const [message, replies] of Object.entries(scenes)) {
    await write(app, message);
    await expect.poll(() => lastTurn(message)).toContainEqual(expect.stringMatching(replies.at(-1)!));
    await answered(app);
    expect(await lastTurn(message)).toEqual(replies.map((reply) => expect.stringMatching(reply)));
  }
  await write(app, '#fail');
  await app.text('#activity:not(.working)').toBe('The agent couldn’t finish this.');
});

test('a reader who scrolled up isn’t moved while the reply grows and when it ends', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, 'agent-omar');
  await write(app, '#long');
  await app.text(growing).toContain('Week 2');
  await page.locator('#messages').hover();
  await page.mouse.wheel(0, -2000);
  await page.locator('.jump-end.has-new').waitFor();

  const line = page.locator('#messages .msg[data-message-id]').nth(110);
  await line.evaluate((row) => row.scrollIntoView());
  const read = await line.elementHandle();
  const stood = await read?.boundingBox();
  await answered(app);
  await expect.poll(() => read?.boundingBox()).toEqual(stood);

  await page.locator('.jump-end').click();
  const fromEnd = (pane: Element) => pane.scrollHeight - pane.scrollTop - pane.clientHeight;
  const isAtEnd = () => expect.poll(() => page.locator('#messages').evaluate(fromEnd)).toBeLessThan(2);
  await isAtEnd();

  // the end stays in sight while the message box grows, by five lines at once and then by one
  for (const lines of [5, 6]) {
    await page.locator('#input').fill('A line\n'.repeat(lines));
    await isAtEnd();
  }
});

test('Enter corrects a live run, no refused note is lost, and after "Stop" a new run starts', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  await write(app, '#slow');
  await app.text(growing).toContain('Piece 1.');

  await write(app, 'Shorter, please');
  await app.texts('#messages .msg.user .body').toEqual(['#slow', 'Shorter, please']);
  await app.text(growing).toContain('You added: "Shorter, please"');
  await typedMessage(app).toBe('');

  platform.answer(steer, { body: { steered: false } });
  await write(app, 'From the box');
  await app.text('#activity').toContain('Message queued');
  await page.locator('.composer-queue-item button', { hasText: 'Edit' }).click();
  // within this time the draft is saved, but the notice of that waits until "Message queued" could be read
  await page.waitForTimeout(600);
  await app.text('#activity').toContain('Message queued');
  await page.locator('#steer-input').fill('From the bar');
  await page.keyboard.press('Enter');
  await expect.poll(() => platform.requests(steer)).toHaveLength(3);

  await page.locator('#btn-cancel-run').click();
  await app.text('#activity').toBe('Stopped.');
  await typedMessage(app).toBe('From the box\n\nFrom the bar');

  await write(app, 'Again #slow');
  await app.text(growing).toContain('Piece 1.');
  expect(platform.requests(start)).toHaveLength(2);
  await page.locator('#btn-send.stop').click();
  await app.text('#activity').toBe('Stopped.');
});

test('coming back in the middle of a reply shows it from its first word, and the draft with it', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  await write(app, '#slow 8');
  await app.text(growing).toContain('Piece 2.');
  await page.keyboard.type('Half a thought');

  await openAgent(app, 'agent-omar');
  await expect.poll(() => page.locator(`${growing}, #activity.working`).count()).toBe(0);
  await typedMessage(app).toBe('');

  // pieces of Ben's reply also arrive while the messages of his conversation are still being read
  platform.answer('GET /api/agents/{agent}/conversations/{id}/messages', { delay: 1200, times: 1 });
  await openAgent(app, 'agent-ben');
  await app.text(growing).toContain(pieces(6));
  await typedMessage(app).toBe('Half a thought');
  await answered(app);
  await app.texts(rows).toEqual(['#slow 8', pieces(8)]);
  await expect.poll(() => page.locator('#activity').isVisible()).toBe(false);
});

test('a message stays if the owner sent it while the conversation that the live team opens was still being read', async () => {
  const app = await talkToBen();
  const { platform } = app;
  await write(app, '#slow 1');
  await answered(app);
  const messages = 'GET /api/agents/{agent}/conversations/{id}/messages';
  const id = platform.requests(messages).at(-1)!.path.split('/').at(-2)!;
  const body = await app.qv2.listMessages('agent-ben', id);
  const asked = platform.requests(messages).length;
  const answerLate = holdNext(app, messages, { body });
  app.tellWindow('team:open-agent', 'agent-ben', id);
  await expect.poll(() => platform.requests(messages).length).toBe(asked + 1);
  await write(app, '#slow 3000');
  await app.text(growing).toContain('Piece 1.');
  answerLate();
  await app.text(growing).toContain(pieces(5));
  await app.texts('#messages .msg.user .body').toEqual(['#slow 1', '#slow 3000']);
});

test('a first message that is still on its way when the owner comes back shows with its reply', async () => {
  const app = await talkToBen();
  app.platform.answer(start, { delay: 2000, times: 1 });
  await write(app, '#slow 2');
  await openAgent(app, 'agent-iris');
  await openAgent(app, 'agent-ben');
  await answered(app);
  await app.texts(rows).toEqual(['#slow 2', pieces(2)]);
});

test('what is typed while an agent still opens stays in the box; without a keyring it lasts for this session', async () => {
  const app = await sharedApp();
  await app.page.locator('#messages :is(.msg, .start)').first().waitFor();
  app.platform.answer('GET /api/agents/{agent}/conversations', { delay: 1000, times: 1 });
  await app.page.locator('[data-agent=agent-omar]').click();
  await app.page.keyboard.type('Half a thought');
  await app.page.locator(rows).first().waitFor();
  await typedMessage(app).toBe('Half a thought');
  await app.page.keyboard.type('.');
  await app.text('#activity').toBe('This draft is kept for this session only.');
});

test('"undo" brings nothing from another conversation into the box', async () => {
  const app = await talkToBen();
  const { keyboard } = app.page;
  await keyboard.type('For Ben only');
  await keyboard.press('ControlOrMeta+a');
  await keyboard.press('Backspace');
  await openAgent(app, 'agent-iris');
  await keyboard.press('ControlOrMeta+z');
  await keyboard.type('For Iris');
  await typedMessage(app).toBe('For Iris');
});

describe.skipIf(!hasPracticeDesktop)('on a desktop', () => {
  test('an answer arrives in a closed window; conversation and draft outlive the app', async () => {
    const desktop = await startPracticeDesktop();
    const app = await talkToBen(openApp({ env: desktop.env }));
    await write(app, '#slow 3');
    await app.page.locator('#input').fill('Half a thought');

    const [{ id } = { id: 0 }] = await desktop.windows();
    desktop.pressCloseButton(id);
    await expect.poll(desktop.windows).toEqual([]);
    await expect.poll(() => app.page.locator('.msg.agent[data-message-id]').count()).toBe(1);
    await desktop.tray.click();
    await app.texts(rows).toEqual(['#slow 3', pieces(3)]);

    await paste(app, [{ name: 'loaf.png' }]);
    await paste(app, [], 'Dear baker,\n'.repeat(25));
    await app.text('.attachment-chip.ready').toContain('loaf.png');
    await app.page.locator('#input').pressSequentially(', and its end');
    await app.quit();
    expect(app.output()).toBe('');
    const again = await talkToBen(
      openApp({ env: desktop.env, platform: app.platform, computer: app.computer }),
    );
    await again.texts(rows).toEqual(['#slow 3', pieces(3)]);
    await typedMessage(again).toBe('Half a thought, and its end');
    await again.texts('.attachment-chip.ready').toEqual(['loaf.png', 'Pasted text · 26 lines']);
  });
});

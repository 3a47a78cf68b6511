import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chooseFolder } from '../support/chooser.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { fillFolder } from '../support/folders.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { startPracticeDesktop } from '../support/owners-desktop.ts';

const START = 'POST /api/agents/{agent}/chat/start';
const STEER = 'POST /api/agents/{agent}/runs/{run}/steer';

const slow = ({ platform }: Journey, route: string, delay: number) =>
  platform.answer(route, { delay, times: 1 });
const sent = ({ platform }: Journey, route = START) =>
  platform.requests(route).map(({ body }) => Object(body) as Record<string, unknown>);
const box = ({ page }: Journey) => page.locator('#input').inputValue();
const bubbles = ({ page }: Journey, words: string) =>
  page.locator('#messages .msg.user', { hasText: words }).count();
const newChat = ({ page }: Journey) => page.locator('#btn-new-chat').click();
const row = ({ page }: Journey, id: string) => page.locator(`#agent-list [data-agent="${id}"]`);

test('a slow message and a slow correction stay in their conversation, also after the owner looks elsewhere', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  const letStart = holdNext(app, START);
  await write(app, 'Pay invoice 8184 #slow');
  await openAgent(app, 'agent-maya');
  await row(app, 'agent-ben').click();
  await expect.poll(() => bubbles(app, 'invoice 8184')).toBe(1);
  await app.text('#messages .msg.user.sending').toContain('invoice 8184');
  await expect.poll(() => box(app)).toBe('');
  letStart();
  await app.page.locator('#btn-cancel-run').waitFor();

  slow(app, STEER, 3000);
  await write(app, 'Only half of it');
  await openAgent(app, 'agent-maya');
  await row(app, 'agent-ben').click();
  await expect.poll(() => bubbles(app, 'half of it')).toBe(1);
  await expect.poll(() => box(app)).toBe('');
  await app.text('#messages .msg.agent').toContain('You added: "Only half of it"');
  const seen = () => Promise.all([bubbles(app, 'invoice 8184'), bubbles(app, 'half of it'), box(app)]);
  await expect.poll(seen).toEqual([1, 1, '']);
  expect([sent(app).length, sent(app, STEER).length]).toEqual([1, 1]);

  const letCorrection = holdNext(app, STEER);
  await app.page.locator('#steer-input').fill('And by Friday');
  await app.page.locator('#steer-input').press('Enter');
  await openAgent(app, 'agent-maya');
  await row(app, 'agent-ben').click();
  await expect.poll(() => bubbles(app, 'by Friday')).toBe(1);
  letCorrection();
});

test('a correction written while the conversation loads reaches the agent once; “Stop” and the run’s end count while it is hidden', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  const lookAway = () => openAgent(app, 'agent-maya');
  await openAgent(app, 'agent-ben');
  await write(app, 'Write to everybody #slow 600');
  await app.text('.msg.pending').toContain('Piece 1.');
  await lookAway();
  slow(app, 'GET /api/agents/{agent}/conversations/{conversation}/messages', 2000);
  await row(app, 'agent-ben').click();
  await write(app, 'Not to Priya');
  await app.text('#messages .msg.agent').toContain('You added: "Not to Priya"');
  await lookAway();
  await row(app, 'agent-ben').click();
  await app.text('#messages .msg.agent').toContain('You added: "Not to Priya"');
  expect([await bubbles(app, 'Not to Priya'), await box(app)]).toEqual([1, '']);

  const refuseStop = holdNext(app, 'POST /api/agents/{agent}/runs/{run}/cancel', { status: 503 });
  await page.locator('#btn-cancel-run').click();
  await lookAway();
  refuseStop();
  await app.text('#notice-bar').toContain('Ben · Couldn’t stop the task');
  await page.locator('#notice-bar').getByRole('button', { name: 'Open' }).click();
  await app.text('.msg.pending').toContain('Piece 1.');

  const letCorrection = holdNext(app, STEER);
  await write(app, 'Then call Tom');
  await lookAway();
  const { runs } = await qv2.runningWork(['agent-ben']);
  platform.endRun(runs[0]!.id);
  letCorrection();
  await expect.poll(() => sent(app).at(-1)?.['message'], { timeout: 10_000 }).toBe('Then call Tom');
});

test('an answer in the waiting list is sent even if the owner leaves before its conversation has been read', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, 'agent-ben');
  await write(app, '#question');
  await page.getByRole('button', { name: 'North mill' }).waitFor();
  await openAgent(app, 'agent-maya');
  await page.locator('#btn-waiting').click();
  slow(app, 'GET /api/agents/{agent}/conversations/{conversation}/messages', 2000);
  await page.locator('.waiting-question').getByRole('button', { name: 'North mill' }).click();
  await openAgent(app, 'agent-maya');
  await expect.poll(() => sent(app)[1]?.['message'], { timeout: 10_000 }).toBe('North mill');
});

test('two new chats of one agent: each keeps its text, its queue, its folder and its mode', async () => {
  const app = await sharedApp();
  const { page, qv2, computer } = app;
  await openAgent(app, 'agent-ben');
  const give = async (name: string) => {
    const folder = fillFolder(join(computer.home, name), { 'a.txt': name });
    const chosen = qv2.workChoose('agent-ben', '');
    await chooseFolder(app, folder);
    await chosen;
    return folder;
  };
  await newChat(app);
  const hotel = await give('Hotel');
  await write(app, '/plan');
  slow(app, START, 6000);
  await write(app, 'For the hotel');
  await write(app, 'Give them 20% off');
  await app.text('#composer-queue').toContain('20% off');
  await newChat(app);
  await app.text('#composer-queue').toBe('');
  await expect.poll(() => bubbles(app, 'hotel')).toBe(0);
  const school = await give('School');
  await write(app, '/ask');
  await page.locator('#input').pressSequentially('For the school');
  // the queued message is sent too, although the owner has left its chat
  await expect.poll(() => sent(app).length, { timeout: 20_000 }).toBe(2);
  await expect.poll(() => bubbles(app, 'hotel')).toBe(0);
  await expect.poll(() => box(app)).toBe('For the school');
  await page.locator('#input').press('Enter');
  await answered(app);

  const went = sent(app).map(({ message, metadata }) => {
    const { work_folder, interaction_mode } = Object(metadata);
    return [message, work_folder?.path, interaction_mode];
  });
  expect(went).toEqual([
    ['For the hotel', hotel, 'plan'],
    ['Give them 20% off', hotel, 'plan'],
    ['For the school', school, undefined],
  ]);
  expect(sent(app).map(({ conversation_id }) => Boolean(conversation_id))).toEqual([false, true, false]);
});

test('a message written while the conversations load is sent to the newest one', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openAgent(app, 'agent-ben');
  await write(app, 'Which mill?');
  await answered(app);
  await openAgent(app, 'agent-maya');
  platform.answer('GET /api/agents/{agent}/conversations', { delay: 3000, times: 1 });
  await page.locator('#agent-list [data-agent="agent-ben"]').click();
  await write(app, 'The second one please');
  await expect.poll(() => sent(app).length).toBe(2);
  expect(sent(app)[1]?.['conversation_id']).toBeTruthy();
  await answered(app);
  await app.texts('#messages .msg.user .body').toEqual(['Which mill?', 'The second one please']);
});

test('a message written after a slow “Stop” starts the next run', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await write(app, 'Write to everybody #slow');
  const stop = app.page.locator('#btn-cancel-run');
  await stop.waitFor();
  slow(app, 'POST /api/agents/{agent}/runs/{run}/cancel', 3000);
  await stop.click();
  await write(app, 'Write to Priya only');
  await expect.poll(() => sent(app).length, { timeout: 20_000 }).toBe(2);
  expect([sent(app, STEER), sent(app)[1]?.['message']]).toEqual([[], 'Write to Priya only']);
});

test('after a failure the queue waits and says so, and continues when the owner asks for it', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openAgent(app, 'agent-ben');
  slow(app, START, 2000);
  await write(app, 'Collect the prices #fail');
  await write(app, 'Send the price list to all customers');
  await app.text('#composer-queue').toContain('the last task didn’t finish');
  expect(sent(app).length).toBe(1);
  await page.locator('#composer-queue').getByRole('button', { name: 'Send now' }).click();
  await answered(app);
  expect(sent(app)[1]?.['message']).toBe('Send the price list to all customers');
});

test('after a refused message, the later ones wait until it has been sent again', async () => {
  const app = await sharedApp();
  await openAgent(app, 'agent-ben');
  await write(app, 'Good morning');
  await answered(app);
  const refuse = holdNext(app, START, { status: 503 });
  await write(app, 'Collect the prices');
  await write(app, 'Send them to all customers');
  refuse();
  await app.text('#composer-queue').toContain('Send now');
  await openAgent(app, 'agent-maya');
  await row(app, 'agent-ben').click();
  await expect.poll(() => box(app)).toBe('Collect the prices');
  await app.page.waitForTimeout(1000); // a message would have been sent by now
  await app.page.locator('#input').press('Enter');
  await expect
    .poll(
      () =>
        sent(app)
          .slice(2)
          .map(({ message }) => message),
      { timeout: 20_000 },
    )
    .toEqual(['Collect the prices', 'Send them to all customers']);
});

test('new chats whose first message was refused meanwhile say so, and “New chat” leads to each of them', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  const refuse = holdNext(app, START, { status: 503, times: 2 });
  await openAgent(app, 'agent-ben');
  for (const text of ['For the hotel', 'For the school']) {
    await newChat(app);
    await write(app, text);
  }
  await newChat(app);
  await page.locator('#input').pressSequentially('For the mill');
  await openAgent(app, 'agent-maya');
  refuse();
  await app.text('#notice-bar').toContain('Ben · Couldn’t send your message');
  await row(app, 'agent-ben').click();
  const found: string[] = [];
  for (let chat = 0; chat < 3; chat++) {
    await expect.poll(() => box(app)).not.toBe('');
    found.push(await box(app));
    await newChat(app);
  }
  expect(found).toEqual(['For the mill', 'For the hotel', 'For the school']);

  // a message from the launcher fails: the launcher gets its text back, and the main window doesn't wait for a reply
  platform.answer(START, { delay: 2000, status: 503, times: 1 });
  const launched = qv2.sendChat('agent-omar', { message: 'From the launcher' }).catch(() => 'refused');
  await row(app, 'agent-omar').click();
  await app.text('#messages').toContain('From the launcher');
  expect(await launched).toBe('refused');
  await page.locator('#btn-send:not(.stop)').waitFor();
});

test.each(['quit', 'kill', 'kill before it arrives'] as const)(
  '%s within a slow answer: a message is sent once, and its words are lost nowhere',
  async (end) => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    const arrives = end !== 'kill before it arrives';
    await openAgent(app, 'agent-ben');
    await newChat(app);
    if (!arrives) {
      const folder = fillFolder(join(app.computer.home, 'Hotel'), { 'a.txt': 'Hotel' });
      const chosen = app.qv2.workChoose('agent-ben', '');
      await chooseFolder(app, folder);
      await chosen;
      // the owner opens the file chooser here, but chooses the file only after opening another agent
      const choosing = app.page.waitForEvent('filechooser');
      await app.page.locator('#btn-composer-tools').click();
      await app.page.getByRole('menuitem', { name: 'Attach a file' }).click();
      await openAgent(app, 'agent-maya');
      const prices = { name: 'prices.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye 4.20') };
      await (await choosing).setFiles([prices]);
      await expect.poll(() => app.page.locator('.attachment-chip').count()).toBe(0);
      await row(app, 'agent-ben').click();
      await app.page.locator('.attachment-chip.ready').waitFor();
    }
    app.platform.answer(START, { delay: arrives ? 3000 : 60_000, cut: !arrives, times: 1 });
    await write(app, 'Pay invoice 8184');
    await expect.poll(() => sent(app).length).toBe(1);
    await app[end === 'quit' ? 'quit' : 'kill']();
    await new Promise((resolve) => setTimeout(resolve, 3000));

    const again = await openApp({ env: desktop.env, platform: app.platform, computer: app.computer });
    await again.mainView();
    await row(again, 'agent-ben').click();
    if (!arrives) {
      await newChat(again);
      // the text comes back only after some seconds: before that, the platform may still be working on the message
      await expect.poll(() => box(again), { timeout: 20_000 }).toBe('Pay invoice 8184');
      await again.text('.attachment-chip.ready').toContain('prices.txt');
      await again.text('#composer').toContain('Hotel');
      await again.page.locator('#input').press('Enter');
    }
    await expect.poll(() => bubbles(again, 'Pay invoice 8184')).toBe(1);
    await answered(again);
    await expect.poll(() => box(again)).toBe('');
    expect(sent(again)).toHaveLength(arrives ? 1 : 2);
    if (!arrives) expect(sent(again)[1]?.['message']).toContain('prices.txt');
  },
);

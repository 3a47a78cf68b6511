import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, press } from '../support/screens.ts';

const START = 'POST /api/agents/{agent}/chat/start';
const SPEAK = 'POST /api/agents/core/speak';
const EVENTS = 'GET /api/agents/{agent}/runs/{run}/events';

const said = '.core-said';
const tile = '.core-tile';

async function openCore(app: Journey) {
  const box = await openScreen(app, 'core');
  await app.text('.core-status').toBe('Ready');
  return box;
}

async function ask({ page }: Journey, words: string) {
  await page.locator('.core-form textarea').fill(words);
  await page.keyboard.press('Enter');
}

test('a typed request gets a receipt, one answer that is spoken once, and comes back with the conversation', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openCore(app);
  const answers = [EVENTS, `${EVENTS}/stream`].map((route) => holdNext(app, route));
  await ask(app, 'How did yesterday go?\nIn *short*.');
  await app.text('.core-saying .passing').toBe('Got it. I’ll see who can help.');
  for (const arrive of answers) arrive();
  await app
    .texts(`${said}.answer p`)
    .toEqual([
      'Yesterday was a good day: 31 orders, most of them for rye bread.',
      'Two invoices are still open',
      'The mill delivers on Thursday',
    ]);
  await app.text('.core-status').toBe('Ready');
  expect(platform.requests(START).map(({ body }) => body)).toMatchObject([
    { message: 'How did yesterday go?\nIn *short*.', conversation_id: '', channel: 'agent_chat' },
  ]);
  expect(platform.requests(SPEAK).map(({ body }) => body)).toMatchObject([
    { text: 'Yesterday was a good day: 31 orders, most of them for rye bread.' },
  ]);

  await press(app, 'New conversation');
  await app.texts(said).toEqual([]);
  // the second message waits for the conversation that the first one creates
  const takeBack = platform.answer(START, { delay: 300 });
  await ask(app, 'Plan a campaign');
  await ask(app, 'For #plan');
  await expect.poll(() => platform.requests(START).length).toBe(3);
  takeBack();
  const [, first, second] = platform
    .requests(START)
    .map(({ body }) => Object(body).conversation_id as string);
  expect([first, second]).toEqual(['', expect.stringMatching(/./)]);

  await page.locator('[data-act=past]').click();
  await page.locator('.core-past button', { hasText: 'How did yesterday go?' }).click();
  await app.text(`${said}.answer`).toMatch(/^Yesterday was a good day/);
  await page.locator('.core-form textarea').fill('And today?');
  await leaveScreen(app);
  await openCore(app);
  await app.texts(`${said} .core-bubble.you`).toEqual(['How did yesterday go?\nIn *short*.']);
  await expect.poll(() => page.locator('.core-form textarea').inputValue()).toBe('And today?');
});

test('a message that the platform refuses takes nothing from the request before it', async () => {
  const app = await sharedApp();
  await openCore(app);
  await ask(app, 'Plan a campaign');
  // waits for the agent's first remark; on a busy computer, its questions may have replaced that already
  await expect.poll(() => app.page.locator('.core-saying .passing, .core-question').count()).not.toBe(0);
  app.platform.answer(START, { status: 422 });
  await ask(app, 'And bake a cake');
  await app.texts(`${said}.error`).toHaveLength(1);
  await app.texts('.core-question strong').toEqual(['Who is it for?', 'When should it start?']);
});

test('opening questions are answered in place', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openCore(app);
  await ask(app, 'Plan a campaign');
  await app.texts('.core-question strong').toEqual(['Who is it for?', 'When should it start?']);
  await expect.poll(() => box.getByRole('button', { name: 'Start', exact: true }).isDisabled()).toBe(true);
  await app.text(`${said}.answer`).toMatch(/^Two quick questions/);
  await leaveScreen(app);
  await openCore(app);
  await press(app, 'This week');
  await press(app, 'Next month');
  await press(app, 'Start');
  await expect
    .poll(() => platform.requests(START).at(-1)?.body)
    .toMatchObject({ message: 'When should it start? Next month\nDecide the rest yourselves.' });
  await app.texts('.core-question').toEqual([]);
});

test('questions that arrive only after the owner has answered them aren’t asked again', async () => {
  const app = await sharedApp();
  await openCore(app);
  await ask(app, 'Plan a campaign');
  await app.texts('.core-question').toHaveLength(2);
  await leaveScreen(app);
  const opening = [{ question: 'Who is it for?', options: [] }];
  const arrive = holdNext(app, 'GET /api/agents/opening-questions', { body: { opening } });
  await openCore(app);
  await app.text(`${said}.answer`).toMatch(/^Two quick questions/);
  await ask(app, 'Everybody. And how did yesterday go?');
  await app.texts(`${said}.answer`).toHaveLength(2);
  await app.text('.core-status').toBe('Ready');
  arrive();
  await app.page.waitForTimeout(1000);
  await app.texts('.core-question').toEqual([]);
});

test('work that is handed out stands on the board with what came of it, and is there again after a return', async () => {
  const app = await sharedApp();
  const { page } = app;
  await openCore(app);
  await ask(app, 'Make me a page, posts and a film');
  await app.text('.core-board-head').toBe('The plan');
  await app.texts(`${tile}[data-state=queued]`).toHaveLength(3);
  await app.text('.core-board-head').toBe('Your agents are at work');
  const film = page.locator(`${tile}[data-kind=video] video[src$='rising-loaf.webm']`);
  await expect.poll(() => film.count(), { timeout: 15_000 }).toBe(1);
  await film.evaluate((video) => Object.assign(window, { film: video }));
  await expect.poll(() => page.locator(`${tile}[data-state=done]`).count(), { timeout: 30_000 }).toBe(4);
  await app.text('.core-board-head').toBe('All done');
  const isSame = await film.evaluate(
    (video) => video === Object(window).film && !(video as HTMLVideoElement).paused,
  );
  expect(isSame).toBe(true);
  await expect.poll(() => page.locator('.core-page.has-picture').count(), { timeout: 20_000 }).toBe(1);
  await app.texts(`${said}.answer`).toEqual([expect.stringContaining('Everything is ready.')]);

  await page.locator(`${tile}[data-kind=social] .core-tile-view`).click();
  await app
    .texts('.core-picks button')
    // in any order, since posts are listed as the app found them while the agent was working
    .toEqual(expect.arrayContaining(['Spring post 1', 'Spring post 2', 'Spring post 3', 'Answer']));
  await page.keyboard.press('Escape');
  await leaveScreen(app);
  await openCore(app);
  await app.texts(`${tile}[data-state=done]`).toHaveLength(4);

  await page.locator('[data-act=gallery]').click();
  await app
    .texts('.core-gallery > section > h3:visible')
    .toEqual(['Pages 2', 'Videos 1', 'Images 4', 'Documents 2']);
});

test('an approval is decided once, and a refused decision or work mode goes back and says why', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const DECIDE = 'POST /api/agents/approvals/{id}/{decision}';
  const MODE = 'PUT /api/agents/work-mode';
  platform.addWaiting({ type: 'approval', agentId: 'agent-omar', text: 'Send <b>2_000</b> emails' });
  await openCore(app);
  await app.text('.core-pinned .long-text').toBe('Send <b>2_000</b> emails');

  const takeBack = [DECIDE, MODE].map((route) => platform.answer(route, { status: 500, delay: 200 }));
  await page.locator('.core-pinned [data-act=approve]').dblclick();
  await app.texts('.ns-toast.error').toHaveLength(1);
  await app.text('.core-pinned .long-text').toBe('Send <b>2_000</b> emails');
  await press(app, 'Don’t ask');
  const question = page.getByRole('dialog', { name: 'Let agents act without asking?' });
  await question.getByText('in all your businesses').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect(platform.requests(MODE)).toEqual([]);
  await press(app, 'Don’t ask');
  await question.getByRole('button', { name: 'Don’t ask' }).click();
  await app.texts('.ns-toast.error').toHaveLength(1);
  await app.text('.core-modes [aria-pressed=true]').toBe('Ask first');
  takeBack.forEach((end) => end());

  platform.answer(MODE, { lost: true, times: 1 });
  await press(app, 'Don’t ask');
  await question.getByRole('button', { name: 'Don’t ask' }).click();
  await app.text('.core-work-mode .ns-faint').toBe('Your agents act without asking.');
  await press(app, 'Ask first');
  await app.text('.core-work-mode .ns-faint').toBe('Your agents ask before they act.');

  const before = platform.requests(DECIDE).length;
  await page.locator('.core-pinned [data-act=approve]').dblclick();
  await app.text('.core-note.step').toMatch(/^Approved: Send/);
  await app.texts('.core-pinned:visible').toEqual([]);
  expect(platform.requests(DECIDE).length - before).toBe(1);
});

import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { spokenWords } from '../../practice-platform/conversations/attachments.ts';
import { talkToBen, typedMessage } from '../support/chat-journeys.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { carried, drop, paste, withMicrophone } from '../support/composer.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';

const start = 'POST /api/agents/{agent}/chat/start';
const steer = 'POST /api/agents/{agent}/runs/{run}/steer';
const attach = 'POST /api/agents/{agent}/attach';
const suggest = 'POST /api/desktop/composer-suggest';

const waiting = '.composer-queue-text';
const listed = '#composer-pop:popover-open .name';
const chips = '.attachment-chip .meta';
const label = '#composer-settings-label';

const sent = ({ platform }: Journey) =>
  platform.requests(start).map(({ body }) => body as { message: string; conversation_id?: string });
const sentWords = (app: Journey) => expect.poll(() => sent(app).map(({ message }) => message));

async function press({ page }: Journey, ...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key);
}

async function queue(app: Journey, ...texts: string[]) {
  for (const text of texts) {
    await write(app, text);
    await typedMessage(app).toBe('');
  }
}

test('queued messages stay with their conversation, and one is sent at the end of each turn', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  platform.answer(steer, { body: { steered: false } });
  const letStart = holdNext(app, start);

  // the messages are queued before the conversation has its id, which arrives while another conversation is open
  await write(app, 'One #slow');
  await queue(app, 'Two #slow', 'Never', 'Tree');
  await page.locator('#btn-new-chat').click();
  letStart();
  await app.texts(waiting).toEqual([]);
  await openAgent(app, 'agent-ben');
  await app.texts(waiting).toEqual(['Two #slow', 'Never', 'Tree']);

  await page.locator('.composer-queue-drop').nth(1).click();
  await page.locator('.composer-queue-item button', { hasText: 'Edit' }).last().click();
  await typedMessage(app).toBe('Tree');
  await queue(app, 'Three');
  await page.locator('#btn-send.stop').click();
  // stopping the agent doesn't send the next queued message
  await app.text('#activity').toContain('topped');
  await page.waitForTimeout(400); // a queued message would have been sent by now
  await sentWords(app).toEqual(['One #slow']);
  const sendNow = page.locator('#composer-queue').getByRole('button', { name: 'Send now' }).first();
  await sendNow.click();
  await sentWords(app).toEqual(['One #slow', 'Two #slow']);
  await app.texts(waiting).toEqual(['Three']);

  await app.text('.msg.pending').toContain('Piece 1.');
  await openAgent(app, 'agent-omar');
  const running = () => app.qv2.runningWork(['agent-ben']).then(({ runs }) => runs);
  await app.qv2.cancelRun('agent-ben', (await running())[0]?.id ?? '');
  await expect.poll(running).toEqual([]);
  await write(app, 'For Omar');
  await answered(app);
  await openAgent(app, 'agent-ben');
  await sendNow.click();
  await sentWords(app).toEqual(['One #slow', 'Two #slow', 'For Omar', 'Three']);
  expect(sent(app)[3]?.conversation_id).toBe(sent(app)[1]?.conversation_id);
});

test('who sends by keyboard keeps the focus: a second press does nothing, a later one stops the agent', async () => {
  const app = await talkToBen();
  const { page } = app;
  const letStart = holdNext(app, start);
  await page.locator('#input').fill('#slow');
  await page.locator('#btn-send').focus();
  await press(app, 'Enter', 'Enter');
  letStart();
  await app.text('.msg.pending').toContain('Piece 1.');
  await page.locator('#btn-send.stop:focus:not([aria-disabled])').waitFor();
  await press(app, 'Enter');
  await app.text('#activity').toContain('topped');
  await page.locator('#btn-send:not(.stop):focus').waitFor();
});

test('a queued message isn’t sent as the answer to a question that ends the turn', async () => {
  const app = await talkToBen();
  app.platform.answer(steer, { body: { steered: false } });
  const letStart = holdNext(app, start);
  await write(app, '#question');
  await queue(app, 'Later');
  letStart();
  await app.text('#activity').toContain('waiting for you');
  await app.page.waitForTimeout(400); // a queued message would have been sent by now
  await app.page.getByRole('button', { name: 'North mill' }).click();
  await sentWords(app).toEqual(['#question', 'North mill', 'Later']);
});

test('the 21st queued message stays in the box; the others survive a reload unsent, but not a sign-out', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  platform.answer(steer, { body: { steered: false } });
  await write(app, '#slow');
  await queue(app, ...Array.from({ length: 20 }, (_, at) => `Secret ${at + 1}`));
  await write(app, 'One too many');
  await app.text('#activity').toContain('queue up to 20 messages');
  await typedMessage(app).toBe('One too many');

  // when a run ends, no queued message is sent while the box holds text
  await page.locator('#btn-cancel-run').click();
  await app.text('#activity').toContain('Stopped.');
  await page.locator('#input').pressSequentially(', really', { delay: 50 });
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await openAgent(app, 'agent-ben');
  await write(app, '/plan');
  await app.text(label).toBe('Plan');
  await app.texts(waiting).toHaveLength(20);
  expect(sent(app)).toHaveLength(1);

  await app.signOut();
  const stored = await page.evaluate(() => JSON.stringify(localStorage));
  expect(stored).not.toContain('Secret');
  expect(stored).toContain('qv.composer.plan.agent-ben');
});

test('"/" and "@" list at once what the window knows, and the platform’s rows join the list they were asked for', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  // begins to wait before the click, since the browser takes a moment to report file choosers
  const picker = page.waitForEvent('filechooser', { timeout: 0 });
  await page.keyboard.type('/');
  await app.texts(listed).toEqual(expect.arrayContaining(['Send an email', 'Stop', 'Summarize the week']));
  await press(app, 'ArrowUp', 'ArrowDown', 'ArrowDown', 'Tab');
  await typedMessage(app).toBe('Build a WhatsApp campaign: ');

  await page.locator('#input').fill('/quote');
  await app.texts(listed).toEqual(['Write a quote']);
  await press(app, 'Enter');
  await typedMessage(app).toBe('Write a quote for ');

  const letContactsCome = holdNext(app, 'GET /api/audience/contacts');
  await page.keyboard.type('@');
  await expect.poll(() => platform.requests('GET /api/audience/contacts')).toHaveLength(1);
  await app.texts(listed).toSatisfy((names: string[]) => names.length === 6 && !names.includes('Ben'));
  await page.keyboard.type('pri');
  await app.texts(listed).toEqual(['File from this computer', 'Price list', 'Priya Nair']);
  letContactsCome();
  await page.locator(listed, { hasText: 'Priya' }).click();
  await page.keyboard.type('and @zz');
  await press(app, 'Escape');
  await app.texts(listed).toEqual([]);
  await typedMessage(app).toBe('Write a quote for @Priya Nair and @zz');

  await press(app, 'Backspace');
  await press(app, 'Enter');
  await (await picker).setFiles({ name: 'offer.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye') });
  await app.texts(chips).toEqual(['offer.txt']);
  expect(sent(app)).toEqual([]);

  // the arrow keys recall only messages that the owner has written
  await press(app, 'Enter');
  await answered(app);
  await write(app, 'Second #slow');
  await press(app, 'ArrowUp', 'ArrowUp', 'ArrowUp');
  await typedMessage(app).toBe('Write a quote for @Priya Nair and');
  await press(app, 'ArrowDown');
  await typedMessage(app).toBe('Second #slow');
  await press(app, 'ArrowDown');
  await typedMessage(app).toBe('');
});

test('files and a long text arrive with the message; what fails or hangs can be taken out', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  const overlay = page.locator('#drop-overlay');
  await page.dispatchEvent('#messages', 'dragenter', { dataTransfer: await carried(app, [], 'a link') });
  await expect.poll(() => overlay.isVisible()).toBe(false);
  await page.dispatchEvent('#messages', 'dragenter', { dataTransfer: await carried(app, [{ name: 'a' }]) });
  await expect.poll(() => overlay.isVisible()).toBe(true);

  await drop(app, [{ name: 'film.mov', bytes: 30e6 }, { name: 'hanging.txt' }, { name: 'orders.csv' }]);
  await paste(app, [{ name: 'loaf.png' }]);
  await paste(app, [], 'rye\n'.repeat(24));
  await expect.poll(() => overlay.isVisible()).toBe(false);
  await app.text(chips).toMatch(/film.mov\s+Couldn’t attach. The file is larger than 25 MB./);
  await write(app, 'Look');
  await app.text('#activity').toContain('Wait for attachments');

  await expect.poll(() => platform.requests(attach)).toMatchObject([{ open: true }]);
  for (const name of ['film.mov', 'hanging.txt']) await page.getByLabel(`Remove: ${name}`).click();
  await app.texts(chips).toEqual(['orders.csv', 'loaf.png', 'Pasted text · 25 lines']);
  await expect.poll(() => platform.requests(attach)[0]?.open).toBe(false);
  await press(app, 'Enter');
  await answered(app);
  expect(sent(app)).toMatchObject([
    {
      message: expect.stringMatching(/^Look\n.*The file orders.csv.*The file loaf.png.*25 lines.*rye\nrye/s),
      image_refs: [expect.stringContaining('/api/uploads/')],
    },
  ]);
  const answer = page.locator('.newest-answer');
  await answer.hover();
  await answer.locator('.msg-retry').click();
  await expect.poll(() => sent(app)).toHaveLength(2);
  expect(sent(app)[1]).toMatchObject({ image_refs: [expect.stringContaining('/api/uploads/')] });
  await answered(app);

  // files stay with the text they were added to while another agent is open, even if their upload hasn't ended
  const letUploadEnd = holdNext(app, attach);
  await drop(app, [{ name: 'begun.txt' }, { name: 'behind.txt' }]);
  await expect.poll(() => platform.requests(attach)).toHaveLength(4);
  await openAgent(app, 'agent-omar');
  await app.texts(chips).toEqual([]);
  letUploadEnd();
  await expect.poll(() => platform.requests(attach)).toHaveLength(5);
  await openAgent(app, 'agent-ben');
  await app.texts(chips).toEqual(['begun.txt', 'behind.txt']);

  // files and pasted texts beside a note to a running agent are sent with the note
  for (const name of ['begun.txt', 'behind.txt']) await page.getByLabel(`Remove: ${name}`).click();
  await write(app, '#slow');
  await app.text('.msg.pending').toContain('Piece 1.');
  await paste(app, [], 'x'.repeat(2000));
  await write(app, 'Shorter');
  await expect.poll(() => platform.requests(steer)).toHaveLength(1);
  expect(JSON.stringify(platform.requests(steer)[0]?.body)).toMatch(/Shorter.*x{2000}/);
  await app.texts(chips).toEqual([]);
});

test.skipIf(!hasPracticeDesktop)(
  'a voice note lands in the box, and a cut-out of the screen beside it',
  async () => {
    const desktop = await startPracticeDesktop();
    const computer = makePracticeComputer();
    onTestFinished(computer.remove);
    const app = await talkToBen(openApp({ computer, env: { ...desktop.env, ...withMicrophone(computer) } }));
    const { page, platform } = app;

    await page.locator('#input').fill('Hello Ben.');
    await page.locator('#btn-voice').click();
    await app.text('#btn-voice.recording').toMatch(/0:0[2-9]/);
    await page.locator('#btn-voice').click();
    await typedMessage(app).toBe(`Hello Ben.\n${spokenWords}`);
    expect(platform.requests(attach)[0]?.body).not.toHaveProperty('purpose');

    // dictated words that arrive after the owner has opened another conversation go to the one they were spoken in
    const letWordsCome = holdNext(app, attach);
    await page.locator('#btn-voice').click();
    await app.text('#btn-voice.recording').toMatch(/0:0[2-9]/);
    await page.locator('#btn-voice').click();
    await expect.poll(() => platform.requests(attach)).toHaveLength(2);
    await openAgent(app, 'agent-omar');
    letWordsCome();
    await openAgent(app, 'agent-ben');
    await typedMessage(app).toBe(`Hello Ben.\n${spokenWords}\n${spokenWords}`);

    await page.locator('#btn-composer-tools').click();
    await page.getByRole('menuitem', { name: 'part of the screen' }).click();
    await page.locator('#region-canvas').hover({ position: { x: 250, y: 150 } });
    await page.mouse.down();
    await page.locator('#region-canvas').hover({ position: { x: 50, y: 50 } });
    await page.mouse.up();
    await page.locator('#btn-region-attach').click();
    await app.texts(chips).toEqual(['screen-region.jpg']);
    const shape = (picture: HTMLImageElement) => picture.naturalWidth / picture.naturalHeight;
    await expect.poll(() => page.locator('.attachment-chip img').evaluate(shape)).toBeCloseTo(2, 1);
    expect(sent(app)).toEqual([]);
  },
);

test('a suggested continuation shows after a pause; Tab accepts it, another key removes it, a late one never shows', async () => {
  const app = await talkToBen();
  const { page, platform } = app;
  await page.keyboard.type('How did');
  await app.texts('.ghost-rest').toEqual([' the week go?']);
  await press(app, 'Shift');
  await app.texts('.ghost-rest').toHaveLength(1);
  await press(app, 'End');
  await app.texts('.ghost-rest').toEqual([]);
  await page.keyboard.type(' the');
  await app.texts('.ghost-rest').toEqual([' week go?']);
  await press(app, 'Tab');
  await typedMessage(app).toBe('How did the week go?');

  const letGuessCome = holdNext(app, suggest);
  await page.locator('#input').fill('How many');
  await expect.poll(() => platform.requests(suggest).at(-1)?.body).toMatchObject({ text: 'How many' });
  await press(app, 'Enter');
  await sentWords(app).toEqual(['How many']);
  platform.answer(suggest, { body: { suggestions: ['Thank\nyou'] }, times: 1 });
  letGuessCome();

  await app.texts('.ghost-rest').toEqual(['Thank you']);
  expect(platform.requests(suggest).at(-1)?.body).toMatchObject({
    text: '',
    recent: [{ role: 'user', content: 'How many' }, { role: 'assistant' }],
  });
});

test('plan mode allows nothing new, and the message box shows the mode wherever it is changed', async () => {
  const app = await talkToBen();
  const { page, qv2 } = app;
  const mode = () => expect.poll(async () => (await qv2.permissionsGet()).effective_mode);
  const lastSent = async (message: string) => {
    await write(app, message);
    await expect.poll(() => sent(app).at(-1)?.message).toBe(message);
    await answered(app);
    return JSON.stringify(sent(app).at(-1));
  };

  await write(app, '/plan');
  expect(await lastSent('First')).toContain('"interaction_mode":"plan"');
  await mode().toBe('ask');
  await write(app, '/ask');
  expect(await lastSent('Second')).not.toContain('interaction_mode');
  await write(app, '/plan');
  await app.text(label).toBe('Plan');

  // plan mode stays on if the newly chosen mode can't be saved, as here
  const policyFile = join(app.computer.profile, 'permissions.json');
  rmSync(policyFile);
  mkdirSync(policyFile);
  await write(app, '/edits');
  await app.text('#activity').toContain('Couldn’t save the new mode');
  await app.text(label).toBe('Plan');

  rmSync(policyFile, { recursive: true });
  await write(app, '/edits');
  await app.text(label).toBe('Accept edits');
  await mode().toBe('accept_edits');

  await write(app, '/auto');
  await mode().toBe('bypass');
  await write(app, '/plan');
  await app.text(label).toBe('Plan · Don’t ask');
  await write(app, '/edits');
  await app.text(label).toBe('Accept edits');

  await qv2.permissionsSetMode('bypass', { hours: 2 / 3600 });
  await app.text(label).toBe('Don’t ask');
  await app.text(label).toBe('Accept edits');

  await page.locator('#composer-settings').click();
  // a message waits until the platform knows the model that was chosen for it
  const letModelCome = holdNext(app, 'PUT /api/agents/{agent}/model-choice');
  await page.locator(listed, { hasText: 'Thorough' }).click();
  await write(app, 'Thoroughly');
  await page.waitForTimeout(200); // without a wait, the message would have been sent by now
  expect(sent(app).at(-1)?.message).not.toBe('Thoroughly');
  letModelCome();
  await answered(app);
  await sentWords(app).toContain('Thoroughly');
  await write(app, '/depth');
  await press(app, 'ArrowDown', 'Enter');
  await app.text(label).toBe('Accept edits · Thorough · Deep');
  await openAgent(app, 'agent-omar');
  await app.text(label).toBe('Accept edits');

  await page.locator('#composer-settings').click();
  await page.locator(listed, { hasText: 'Continue in a new' }).click();
  await app.texts('#messages .msg .body').toEqual([expect.stringContaining('Continuing from')]);
});

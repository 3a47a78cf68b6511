import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { openScreen, press } from '../support/screens.ts';

const LETTER = 'POST /api/auth/support';

test('a support request whose answer was lost is found; one that can’t be found is sent again only if the owner agrees', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openScreen(app, 'help');
  const sent = () => platform.requests(LETTER).length;
  const write = async (subject: string) => {
    await box.getByLabel('Subject').fill(subject);
    await box.getByLabel('Message').fill('Since this morning.');
    await press(app, 'Send');
  };
  platform.answer(LETTER, { lost: true, times: 1 });
  await write('The oven is cold');
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  await write('The mixer stands still');
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  expect(sent()).toBe(2);

  platform.answer(LETTER, { cut: true, times: 1 });
  await write('No light');
  await expect.poll(() => box.getByText('No answer came.').count(), { timeout: 10_000 }).toBe(1);
  await press(app, 'Send');
  const question = app.page.getByRole('dialog', { name: 'This may already be done' });
  await expect.poll(() => question.innerText()).toContain('You pressed “\u2068Send\u2069”');
  await question.getByRole('button', { name: 'Check first' }).click();
  await expect.poll(() => box.getByText('Not done again.').count(), { timeout: 10_000 }).toBe(1);
  expect(sent()).toBe(3);
  await press(app, 'Send');
  await question.getByRole('button', { name: 'Do it again' }).click();
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  expect(sent()).toBe(4);
});

/** Sends a support request that arrives. The app can't find that out until the returned function is called. */
async function writeUnseen(app: Journey, subject: string) {
  const box = await openScreen(app, 'help');
  await expect.poll(() => box.locator('.panel-row').count()).toBeGreaterThan(0);
  app.platform.answer(LETTER, { lost: true, times: 1 });
  const showAgain = app.platform.answer('GET /api/auth/support', { status: 503 });
  await box.getByLabel('Subject').fill(subject);
  await box.getByLabel('Message').fill('Since this morning.');
  await press(app, 'Send');
  await expect.poll(() => box.getByText('No answer came.').count(), { timeout: 20_000 }).toBe(1);
  return showAgain;
}

test('a support request that has arrived isn’t shown as unsent after a restart', async () => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const first = await openApp({ platform, computer });
  await first.mainView();
  const showAgain = await writeUnseen(first, 'The oven is cold');
  await first.quit();
  showAgain();

  const app = await openApp({ platform, computer });
  await app.mainView();
  const box = await openScreen(app, 'help');
  await app.text('#embed-host .panel-row').toContain('The oven is cold');
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  expect(platform.requests(LETTER)).toHaveLength(1);
});

test('text that was added after a support request without an answer stays when that request is found', async () => {
  const app = await sharedApp();
  const showAgain = await writeUnseen(app, 'The oven is cold');
  const box = app.page.locator('#embed-host');
  await box.getByLabel('Message').fill('Since this morning. The mixer stands still too.');
  showAgain();
  await app.page.locator('#btn-embed-reload').click();
  await app.text('#embed-host .panel-row').toContain('The oven is cold');
  await expect.poll(() => box.getByLabel('Message').inputValue()).toContain('The mixer stands still too.');
});

test('if a new key’s value never arrives, the owner is told and can create another', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'api_keys');
  const keys = box.locator('[data-key]', { hasText: 'Till' });
  app.platform.answer('POST /api/auth/api-keys', { lost: true, times: 1 });
  await press(app, 'New Key');
  await box.getByLabel('Name').fill('Till');
  await press(app, 'Generate Key');
  await expect.poll(() => box.getByText('The new key didn’t arrive').count()).toBe(1);
  await expect.poll(() => keys.count()).toBe(1);
  await press(app, 'Generate Key');
  await expect.poll(() => box.getByText('Save this key now').count()).toBe(1);
  await expect.poll(() => keys.count()).toBe(2);

  // the platform's answer is lost, but the list of keys can be read and shows that the key was revoked
  app.platform.answer('DELETE /api/auth/api-keys/{key}', { lost: true, times: 1 });
  await keys.first().getByRole('button', { name: 'Revoke' }).click();
  await app.page.locator('dialog[open]').getByRole('button', { name: 'Revoke' }).click();
  await expect.poll(() => keys.getByText('Revoked').count()).toBe(1);
});

test('a paid speech that may exist isn’t made again before the owner has decided', async () => {
  const app = await sharedApp();
  const speech = 'POST /api/voice-studio/speech';
  const box = await openScreen(app, 'voice');
  await app.text('.vo-voice.chosen').toContain('Dana, warm');
  await box.getByRole('textbox', { name: /^Script/ }).fill('Good morning.');
  await app.text('.vo-footer').toContain('Price in credits: 1');
  app.platform.answer(speech, { lost: true, times: 1 });
  await press(app, 'Create speech');
  await app.text('.ns-toasts').toContain('Check your credits before you try again');
  await press(app, 'Create speech');
  const question = app.page.getByRole('dialog', { name: 'This may already be done' });
  await question.getByRole('button', { name: 'Check first' }).click();
  await app.text('.ns-toasts').toContain('Not done again.');
  expect(app.platform.requests(speech)).toHaveLength(1);
});

test('a paid video whose answer was lost is found in the gallery, and the next one is made without a question', async () => {
  const app = await sharedApp();
  const generate = 'POST /api/video-studio/generate';
  const box = await openScreen(app, 'video');
  const videos = box.locator('.vd-card');
  const create = box.locator('.vd-form button.primary');
  await expect.poll(() => videos.count()).toBe(12);
  app.platform.answer(generate, { lost: true, times: 1 });
  for (const [at, prompt] of ['A loaf is cut', 'Steam rises from the oven'].entries()) {
    await box.getByRole('textbox', { name: 'Prompt' }).fill(prompt);
    await expect.poll(() => create.isEnabled()).toBe(true);
    await create.click();
    await expect.poll(() => videos.count()).toBe(13 + at);
    await app.text('.vd-card').toContain(prompt);
  }
  expect(app.platform.requests(generate)).toHaveLength(2);
});

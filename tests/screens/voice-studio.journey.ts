import { expect, onTestFinished, test } from 'vitest';
import { silence } from '../../practice-platform/media/sample-files.ts';
import { watchMicrophone, withMicrophone } from '../support/composer.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { leaveScreen, openScreen, press } from '../support/screens.ts';

const CREATE = 'POST /api/voice-studio/voices';
const SPEAK = 'POST /api/voice-studio/speech';
const dialog = 'dialog[open]';
const SECOND = 8000;

test('a voice is made from a part of a long file; a short one is refused with the dialog still filled', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'voice');
  await app.text('.vo-card .ns-badge').toBe('3/5');
  await press(app, 'New voice');
  const pick = async (name: string, seconds: number) => {
    const choosing = page.waitForEvent('filechooser');
    await press(app, 'Choose a file', dialog);
    const buffer = silence(44 + seconds * SECOND);
    await (await choosing).setFiles({ name, mimeType: 'audio/wav', buffer });
  };
  await page.locator(dialog).getByLabel('Name').fill('Market voice');
  await pick('short.wav', 5);
  await app.text(dialog).toContain('too short');
  await press(app, 'Create voice', dialog);
  await app.text(`${dialog} .failure`).toContain('Confirm that you may use this voice');
  await page.locator(`${dialog} .ck-check input`).check();
  await press(app, 'Create voice', dialog);
  await app.text(`${dialog} .failure`).toContain('too short');
  await expect.poll(() => page.locator(dialog).getByLabel('Name').inputValue()).toBe('Market voice');
  expect(platform.requests(CREATE)).toEqual([]);

  await pick('long.wav', 240);
  await app.text(dialog).toContain('0.0 to 180.0: 180.0 seconds');
  await page.getByLabel('From (seconds)').fill('30');
  await page.getByLabel('To (seconds)').fill('35');
  await press(app, 'Create voice', dialog);
  await app.text(`${dialog} .failure`).toContain('Choose a part');
  await page.getByLabel('To (seconds)').fill('60.5');
  // the app goes on creating the voice after its dialog and the screen were closed, and lets nobody begin a second one
  const loseAnswer = holdNext(app, CREATE, { lost: true });
  await press(app, 'Create voice', dialog);
  await expect.poll(() => page.locator(dialog).getByLabel('Name').isEditable()).toBe(false);
  await press(app, 'Cancel', dialog);
  await leaveScreen(app);
  await openScreen(app, 'voice');
  await expect.poll(() => page.getByRole('button', { name: 'Creating…' }).isDisabled()).toBe(true);
  loseAnswer();
  await app.text('.vo-voice.chosen').toContain('Market voice');
  expect(platform.requests(CREATE)[0]?.body).toMatchObject({ start_seconds: '30', end_seconds: '60.5' });
  await press(app, 'New voice');
  await app.text(dialog).not.toContain('long.wav');
});

test('a script with tags is priced and heard; what was typed after a tag isn’t lost', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'voice');
  await app.text('.vo-voice.chosen').toContain('Dana, warm');
  const script = page.getByRole('textbox', { name: /^Script/ });
  await script.fill('Good morning.');
  await leaveScreen(app);
  await openScreen(app, 'voice'); // the form still has the script
  await press(app, 'Whisper');
  await page.keyboard.type('Fresh bread today.');
  await app.text('.vo-footer').toContain('Price in credits: 1');
  await press(app, 'Suggest delivery');
  await app.text('.vo-column').toContain('Suggested script');
  expect(platform.requests('POST /api/voice-studio/direction')[0]?.body).toMatchObject({
    text: expect.stringContaining('Fresh bread today.'),
  });
  await press(app, 'Use it');
  await press(app, 'Restore the earlier script');
  await expect.poll(() => script.inputValue()).toBe('Good morning.');
  await app.text('.vo-footer').toContain('Price in credits: 1');
  await press(app, 'Create speech');
  const player = page.locator('.vo-results audio');
  await player.waitFor();
  await player.evaluate((audio: HTMLAudioElement) => audio.play());
  const time = () => player.evaluate((audio: HTMLAudioElement) => audio.currentTime);
  await expect.poll(time).toBeGreaterThan(0.2);
  expect(platform.requests(SPEAK)[0]?.body).toEqual({ voice_id: 'voice-dana', text: 'Good morning.' });
  await app.text('.vo-results').toContain('Credits charged: 1');
});

test('a voice is made from a recording, and leaving frees the microphone', async () => {
  const computer = makePracticeComputer();
  onTestFinished(computer.remove);
  const app = await openApp({ computer, env: withMicrophone(computer) });
  await app.mainView();
  const { page, platform } = app;
  const isListening = await watchMicrophone(page);

  await openScreen(app, 'voice');
  await app.text('.vo-card .ns-badge').toBe('3/5');
  await press(app, 'New voice');
  await page.locator(dialog).getByLabel('Name').fill('Recorded');
  await page.locator(`${dialog} .ck-check input`).check();
  await press(app, 'Record', dialog);
  await page.getByRole('button', { name: /^Stop .(1[1-9]|[2-5]\d)s/ }).click({ timeout: 20_000 });
  await app.text(dialog).toMatch(/Length: (1[1-9]|[2-5]\d) seconds/);
  expect(await isListening()).toBe(false);
  await press(app, 'Create voice', dialog);
  await app.text('.vo-voice.chosen').toContain('Recorded');
  expect(platform.requests(CREATE)).toHaveLength(1);

  await press(app, 'New voice');
  await press(app, 'Record', dialog);
  await page.getByRole('button', { name: /^Stop/ }).waitFor();
  await leaveScreen(app);
  await expect.poll(isListening).toBe(false);
});

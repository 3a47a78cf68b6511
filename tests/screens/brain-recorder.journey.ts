import { expect, onTestFinished, test } from 'vitest';
import { DIALOG, openNotebook, SHEET } from '../support/brain.ts';
import { watchMicrophone, withMicrophone } from '../support/composer.ts';
import { openApp } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

test('a meeting is recorded with a pause and saved once, and leaving asks before anything is thrown away', async () => {
  const computer = makePracticeComputer();
  onTestFinished(computer.remove);
  const app = await openApp({ computer, env: withMicrophone(computer) });
  await app.mainView();
  const { page, platform } = app;
  const { ownBrain } = await platform.area('brain');
  const UPLOAD = 'POST /api/kb/notebooks/{notebook}/upload';
  const isListening = await watchMicrophone(page);

  await openScreen(app, 'brain');
  await openTab(app, 'record');
  await page.getByLabel('Title').fill('Team: Monday');
  await press(app, 'Start recording');
  await app.text('.brain-clock').toMatch(/00:0[2-9]/);
  await press(app, 'Pause');
  const paused = await page.locator('.brain-clock').innerText();
  for (const leave of [() => openTab(app, 'meetings'), () => press(app, 'Contracts')]) {
    await leave();
    await press(app, 'Keep recording', DIALOG);
  }
  await page.locator('#btn-embed-reload').click();
  await expect.poll(() => page.locator('.brain-clock').innerText()).toBe(paused);
  await press(app, 'Resume');
  platform.answer(UPLOAD, { status: 500, times: 1 });
  await press(app, 'Finish');
  await press(app, 'Try again');
  await expect
    .poll(() => page.locator('.brain-progress').innerText(), { timeout: 30_000 })
    .toContain('Ready');
  expect(await isListening()).toBe(false);
  const made = ownBrain().notebooks.filter(({ title }) => title === 'Team_ Monday');
  expect(made.map(({ sources }) => sources.map(({ name }) => name))).toEqual([['Team_ Monday.webm']]);
  const player = page.locator('audio');
  await player.evaluate((audio: HTMLAudioElement) => audio.play());
  await expect
    .poll(() => player.evaluate((audio: HTMLAudioElement) => audio.currentTime))
    .toBeGreaterThan(0.3);

  // a click beside the sheet asks before it ends the recording; leaving the screen ends it, but keeps what was recorded
  await openTab(app, 'notebooks');
  await openNotebook(app, 'Office', 'sources');
  await press(app, 'Record a meeting');
  await press(app, 'Start recording', SHEET);
  await app.text(`${SHEET} .brain-clock`).toMatch(/00:0[2-9]/);
  await page.locator('.sheet-cover').click({ position: { x: 5, y: 300 } });
  await press(app, 'Keep recording', DIALOG);
  await app.text(`${SHEET} .brain-clock`).toMatch(/00:(0[4-9]|[1-5]\d)/);
  await leaveScreen(app);
  await app.texts('.ns-toast').toContain('Recording stopped. Open the Business Brain again to save it.');
  await expect.poll(isListening).toBe(false);
  await openScreen(app, 'brain');
  await app.text('.brain-offer').toMatch(/unsaved recording \(00:(0[4-9]|[1-5]\d)\)/);
  await press(app, 'Save');
  await expect.poll(() => ownBrain().notebooks[0]!.sources.length, { timeout: 20_000 }).toBe(5);
  await app.texts('.brain-offer > *').toEqual([]);
  await press(app, 'Contracts');
  await page.locator('#embed-host[data-screen=contracts]').waitFor();
});

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { speechFile } from '../../practice-platform/media/speech.ts';
import { withMicrophone } from '../support/composer.ts';
import { openApp, type Journey } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

const speakButton = '[data-act=speak]';
const START = 'POST /api/agents/{agent}/chat/start';

/** Opens the Core screen with a microphone that speaks one sentence each time it is opened, then stays silent. */
async function openCoreWithVoice(): Promise<Journey> {
  const computer = makePracticeComputer();
  onTestFinished(computer.remove);
  const file = join(computer.home, 'sentence.wav');
  writeFileSync(file, await speechFile('Good morning. What is important today?'));
  const app = await openApp({
    computer,
    env: withMicrophone(computer, `--use-file-for-fake-audio-capture=${file}%noloop`),
  });
  await app.mainView();
  await openScreen(app, 'core');
  await app.text('.core-status').toBe('Ready');
  return app;
}

test('a spoken sentence arrives as sound, is answered aloud, and a request is handed on', async () => {
  const app = await openCoreWithVoice();
  const { page, platform } = app;
  const { live } = await platform.area('core');
  live.willHear('Make me a page for the spring cakes.');
  await page.locator(speakButton).click();
  await app.texts('.core-said.you p').toEqual(['Make me a page for the spring cakes.']);
  expect(live.arrived().loudest).toBeGreaterThan(0.02);
  await app.text('.core-said.core').toMatch(/^I’ll pass that on to the team\./);
  await expect
    .poll(() => platform.requests(START).map(({ body }) => Object(body).message as string))
    .toEqual(['Make me a page for the spring cakes.']);
  await expect
    .poll(() => live.arrived().messages.find(({ type }) => type === 'team_answer'), { timeout: 30_000 })
    .toMatchObject({ text: expect.stringContaining('Everything is ready') as string, failed: false });

  await page.locator(speakButton).click();
  await expect.poll(live.openTalks).toBe(0);
  await page.locator(speakButton).click();
  await expect.poll(live.openTalks).toBe(1);
  await leaveScreen(app);
  await expect.poll(live.openTalks).toBe(0);
});

test.each(['off', 'refused', 'unavailable'] as const)(
  'with the live voice %s one utterance is recorded and sent',
  async (manner) => {
    const app = await openCoreWithVoice();
    const { live } = await app.platform.area('core');
    live.behave(manner);
    await app.page.locator(speakButton).click();
    await expect.poll(() => app.platform.requests(START).length, { timeout: 15_000 }).toBe(1);
    await app.text('.core-said.answer').toMatch(/good day/);
  },
);

test('what was said reaches the agents also when the owner leaves while it is written down', async () => {
  const app = await openCoreWithVoice();
  const { platform, page } = app;
  (await platform.area('core')).live.behave('off');
  const WRITE_DOWN = 'POST /api/agents/{agent}/attach';
  let answerIt = () => {};
  platform.answer(WRITE_DOWN, { until: new Promise<void>((go) => (answerIt = go)), times: 1 });
  await page.locator(speakButton).click();
  await expect.poll(() => platform.requests(WRITE_DOWN).length, { timeout: 30_000 }).toBe(1);
  await leaveScreen(app);
  answerIt();
  await expect.poll(() => platform.requests(START).length).toBe(1);
});

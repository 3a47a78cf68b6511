import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { speechFile } from '../../practice-platform/media/speech.ts';
import { withMicrophone } from '../support/composer.ts';
import { gate } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { watchSound } from '../support/live-sound.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

const APPROVE = 'POST /api/agents/approvals/{id}/approve';

/** A computer whose microphone speaks one sentence each time it is opened, then stays silent. */
const microphone = makePracticeComputer();
afterAll(microphone.remove);
const sentence = join(microphone.home, 'sentence.wav');
writeFileSync(sentence, await speechFile('Good morning. What is important today?'));
const env = withMicrophone(microphone, `--use-file-for-fake-audio-capture=${sentence}%noloop`);

async function openTalk(argument?: unknown) {
  const app = await sharedApp({ env });
  app.computer.changeSettings({ realtime_origin: app.platform.address });
  const sound = await watchSound(app.page);
  const talk = await app.platform.area('voice-talk');
  const screen = await openScreen(app, 'voice_talk', argument);
  const press = (act: string) => screen.locator(`[data-act=${act}]`).click();
  const choose = (choice: string) => screen.locator(`[data-choice="${choice}"]`).click();
  const status = () => app.text('.vt-status');
  return { ...app, app, sound, talk, screen, press, choose, status };
}

test('a spoken request is built and shown, and a failed one is told as failed', async () => {
  const { platform, talk, sound, press, text, texts } = await openTalk();
  await press('call');
  await texts('.vt-transcript .user').toEqual(['Build me a page for the spring cakes.']);
  expect(talk.arrived().loudest).toBeGreaterThan(0.02);
  await talk.callTool('get_build_progress');
  await expect.poll(() => talk.arrived().outputs).toEqual([expect.stringContaining('הבנייה פעילה')]);
  await text('.vt-view').toContain('Your app is ready.');
  await expect.poll(() => platform.requests('GET /apps/{app}/preview')).toHaveLength(1);
  await expect
    .poll(() => talk.arrived().outputs.at(-1))
    .toContain('הסתיימה בהצלחה. קבצים שנוצרו או עודכנו: 5');
  await text('.vt-transcript .bot:last-child').toBe('That is done. What would you like next?');
  await expect.poll(sound.heard).toBeGreaterThan(0);

  await talk.callTool('build_app', { instruction: 'This will fail' });
  await text('.vt-note').toContain('couldn’t be built');
  await expect.poll(() => talk.arrived().outputs.at(-1)).toContain('The builder ran out of room');
});

test('a build goes on when the owner leaves, and is followed again', async () => {
  const { app, talk, sound, press, status, text } = await openTalk();
  await press('call');
  await status().toBe('Listening…');
  await talk.callTool('build_app', { instruction: 'A page, in small pieces' });
  await text('.vt-log').toContain('Planning the pages');
  await leaveScreen(app);
  await expect.poll(sound.alive).toEqual([]);
  await expect.poll(talk.openCalls).toBe(0);
  await openScreen(app, 'voice_talk');
  await text('.vt-note').toContain('still being built');
  await expect
    .poll(() => app.page.locator('.vt-note').innerText(), { timeout: 40_000 })
    .toBe('Your app is ready.');
});

test('an agent is asked by voice, and its action approved by voice, or by click alone', async () => {
  const { platform, talk, screen, press, choose, text, texts } = await openTalk({ mode: 'agent' });
  talk.willHear('Please tell the mill that we need more flour.');
  await text('.vt-head').toContain('Maya'); // waits until the agents have loaded
  await press('call');
  await text('.vt-approval').toContain('Send to mill · Our order');
  await text('.vt-transcript .bot').toBe('The message to mill is ready. May I send it?');
  const takeBack = platform.answer(APPROVE, { status: 500 });
  await talk.ownerSays('Yes, approve it.');
  await text('.vt-approval .failure').toContain('Try again');
  takeBack();
  await talk.ownerSays('Yes, approve it.');
  await texts('.vt-approval').toEqual([]);
  expect(platform.requests(APPROVE)).toHaveLength(2);

  await press('end');
  await choose('approvalMode:click');
  talk.willHear('Tell the bank that we will come.');
  await press('call');
  await text('.vt-approval').toContain('Send to bank');
  await talk.callTool('approve_action', { approve: true });
  await expect.poll(() => talk.arrived().outputs.at(-1)).toContain('רק בלחיצה');
  expect(platform.requests(APPROVE)).toHaveLength(2);
  await screen.locator('.vt-approval [data-act=approve]').click();
  await texts('.vt-approval').toEqual([]);
  expect(platform.requests(APPROVE)).toHaveLength(3);
});

test('a dropped call is tried once more and stays muted; one that can’t connect ends', async () => {
  const { talk, sound, press, choose, status, texts } = await openTalk();
  await choose('mode:chat');
  await press('call');
  await texts('.vt-transcript .user').toHaveLength(1);
  await press('mute');
  talk.drop();
  await expect.poll(talk.openCalls).toBe(0);
  talk.forgetArrived();
  await expect.poll(talk.openCalls, { timeout: 20_000 }).toBe(1);
  await status().toBe('Listening…');
  await expect.poll(() => talk.arrived().frames).toBeGreaterThan(100);
  expect(talk.arrived().loudest).toBeLessThan(0.001);

  talk.neverConnect(true);
  talk.drop();
  const { poll } = expect;
  await poll(sound.alive, { timeout: 40_000 }).toEqual([]);
  await status().toContain('disconnected');
});

test('ending a call or leaving while it connects leaves no microphone or connection open', async () => {
  const { app, platform, sound, press, status } = await openTalk();
  for (const route of ['POST /api/voice/session', 'POST /v1/realtime/calls']) {
    for (const giveUp of [() => press('end'), () => leaveScreen(app)]) {
      const held = gate();
      platform.answer(route, { until: held.opened, times: 1 });
      const before = platform.requests(route).length;
      await press('call');
      await expect.poll(() => platform.requests(route).length).toBe(before + 1);
      await giveUp();
      held.open();
      await expect.poll(sound.alive).toEqual([]);
      await openScreen(app, 'voice_talk');
      await status().toBe('Ready');
    }
  }
});

test('three agents meet in three voices; the owner steers one by name, sends one off, and starts anew', async () => {
  const { app, page, platform, sound, screen, press, choose, texts, text } = await openTalk();
  const spoken = () =>
    platform
      .requests('POST /api/voice/meeting/tts')
      .map(({ body }) => Object(body) as { text: string; voice: string });
  await page.evaluate(() => {
    class Scripted {
      onstart?: () => void;
      onresult?: (event: object) => void;
      onend?: () => void;
      start() {
        this.onstart?.();
        this.onresult?.({ results: [[{ transcript: 'Ben, what about Sunday?' }]] });
        this.onend?.();
      }
      abort() {}
    }
    Reflect.set(window, 'SpeechRecognition', Scripted);
  });
  await choose('mode:meeting');
  for (const name of ['Ben', 'Iris', 'Clara']) await screen.locator('[data-pick]', { hasText: name }).click();
  await press('start');
  await expect.poll(() => new Set(spoken().map(({ voice }) => voice)).size, { timeout: 30_000 }).toBe(3);
  await press('talk');
  await expect
    .poll(() => spoken().map((line) => line.text), { timeout: 20_000 })
    .toContain('You said: Ben, what about Sunday? I agree.');
  await texts('.vt-meeting-log .agent:last-child strong').toEqual(['Ben']);
  await press('pause');
  await screen.locator('[data-act=task]', { hasText: 'Clara' }).click();
  await screen.locator('.vt-task input').fill('Find the price of flour');
  await page.keyboard.press('Enter');
  await text('.vt-meeting-log .dispatch').toContain('the mill delivers on Thursday');
  await expect.poll(() => spoken().at(-1)?.text).toMatch(/^Clara reports: /);

  await press('pause');
  await expect.poll(sound.alive).toEqual(['playing sound']);
  await press('end');
  await press('start');
  const before = spoken().length;
  await expect.poll(() => spoken().length, { timeout: 20_000 }).toBeGreaterThan(before + 1);
  expect(await sound.mostAtOnce()).toBe(1);
  await leaveScreen(app);
  await expect.poll(sound.alive).toEqual([]);
});

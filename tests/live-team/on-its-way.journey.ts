import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { school } from '../../practice-platform/index.ts';
import { gate, holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import {
  card,
  dispatch,
  fromMenu,
  loaded,
  openLiveTeam,
  openPalette,
  openSchool,
  toastsOf,
} from '../support/live-team.ts';
import { startPracticeDesktop } from '../support/owners-desktop.ts';
import { agentRow, switchTo } from '../support/sidebar.ts';

const START = 'POST /api/agents/{agent}/chat/start';
const team = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 14, 15, 16, 17].map((at) => `agent-school-${at}`);
const leadOfLine = 'agent-school-4';

/** The agents that were sent these words, each with its business. */
const sent = ({ platform }: Journey, words: string) =>
  platform
    .requests(START)
    .filter(({ body }) => Object(body).message === words)
    .map(({ path, businessId }) => `${path.split('/')[3]} ${businessId}`)
    .sort();
const onceEach = team.map((agent) => `${agent} ${school.id}`).sort();

/** Sends a message to all agents, and then a second message to one of them. */
async function sendToAll(canvas: Page, words: string, second: string) {
  for (const agent of team) await card(canvas, agent).click({ modifiers: ['Control'] });
  await canvas.locator('.group-bar textarea').fill(words);
  await canvas.keyboard.press('Enter');
  await openPalette(canvas);
  await dispatch(canvas, 'email', second);
  await canvas.keyboard.press('Escape');
}

const drafts = (canvas: Page) => canvas.evaluate(`localStorage['agentsLive.drafts'] ?? ''`);

/** Checks that no message has come back as a draft, and that no notice says that one wasn't sent. */
async function allIsSent(canvas: Page) {
  expect(await drafts(canvas)).toBe('');
  expect(await toastsOf(canvas)()).not.toMatch(/sent|reach|answer came/);
}

test('a task to the whole team reaches each agent once, in its own business, whatever the owner does meanwhile', async () => {
  const desktop = await startPracticeDesktop();
  const first = await openApp({ env: desktop.env });
  await openSchool(first);
  let canvas = await openLiveTeam(first);
  first.platform.answer(START, { delay: 4000 });

  await sendToAll(canvas, 'One', 'Then one');
  await pause(2000);
  await switchTo(first, 'Levi Garden Design');
  await card(canvas, leadOfLine).waitFor({ state: 'detached' });
  await expect
    .poll(() => sent(first, 'Then one'), { timeout: 15_000 })
    .toEqual([`${leadOfLine} ${school.id}`]);
  await switchTo(first, school.name);
  await card(canvas, leadOfLine).waitFor();
  expect(sent(first, 'One')).toEqual(onceEach);
  await allIsSent(canvas);
  const inLine = first.platform.requests(START).filter(({ path }) => path.includes(`/${leadOfLine}/`));
  expect(inLine.map(({ body }) => typeof Object(body).conversation_id)).toEqual(['undefined', 'string']);

  await sendToAll(canvas, 'Two', 'Then two');
  await first.qv2.embedReload();
  await pause(1000);
  await loaded(canvas);
  await expect.poll(() => sent(first, 'Then two'), { timeout: 15_000 }).toHaveLength(1);
  await pause(5000);
  expect(sent(first, 'Two')).toEqual(onceEach);
  await allIsSent(canvas);

  await sendToAll(canvas, 'Three', 'Then three');
  await first.quit();
  const { platform, computer } = first;
  const second = await openApp({ env: desktop.env, platform, computer });
  await agentRow(second, leadOfLine).waitFor();
  canvas = await openLiveTeam(second);
  await pause(12_000);
  expect([sent(first, 'Three'), sent(first, 'Then three').length]).toEqual([onceEach, 1]);
  await allIsSent(canvas);

  const killed = gate();
  platform.answer(START, { until: killed.opened });
  await sendToAll(canvas, 'Four', 'Then four');
  await expect.poll(() => sent(first, 'Four')).toEqual(onceEach);
  await second.kill();
  killed.open();
  const third = await openApp({ env: desktop.env, platform, computer });
  await agentRow(third, leadOfLine).waitFor();
  canvas = await openLiveTeam(third);
  await expect
    .poll(() => drafts(canvas), { timeout: 30_000 })
    .toBe(JSON.stringify([[leadOfLine, 'Then four']]));
  await pause(20_000);
  expect([sent(first, 'Four'), sent(first, 'Then four')]).toEqual([onceEach, []]);
  expect(await drafts(canvas)).toBe(JSON.stringify([[leadOfLine, 'Then four']]));
}, 240_000);

test('a message waits until its file is read, and the next one waits for it, also after a switch of business', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const write = async (words: string) => {
    await canvas.locator('#cmd textarea').fill(words);
    await canvas.keyboard.press('Enter');
  };
  await fromMenu(canvas, leadOfLine, 'New task for this agent');
  const choosing = canvas.waitForEvent('filechooser');
  await canvas.getByRole('button', { name: 'Attach a file' }).click();
  const slow = { name: 'slow.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye 4.20') };
  await (await choosing).setFiles([slow]);
  await write('Compare these');
  await fromMenu(canvas, leadOfLine, 'New task for this agent');
  await write('And then these');
  await switchTo(app, 'Levi Garden Design');
  await card(canvas, leadOfLine).waitFor({ state: 'detached' });
  expect(app.platform.requests(START)).toEqual([]);
  await expect.poll(() => app.platform.requests(START).length, { timeout: 20_000 }).toBe(2);
  const [first, second] = app.platform
    .requests(START)
    .map(({ body, businessId }) => ({ ...Object(body), businessId }));
  expect(first.message).toMatch(/^Compare these\n\n.*slow\.txt.*\nThe file slow\.txt/);
  expect(second).toMatchObject({ message: 'And then these', businessId: school.id });
  expect(second.conversation_id).toBeTruthy();
}, 60_000);

test('if a task doesn’t arrive after the owner has left, the window says so, and the text is kept as a draft', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const cutOff = holdNext(app, START, { cut: true, times: 2 });
  await card(canvas, leadOfLine).click({ modifiers: ['Control'] });
  await card(canvas, 'agent-school-5').click({ modifiers: ['Control'] });
  await canvas.locator('.group-bar textarea').fill('Plan the term');
  await canvas.keyboard.press('Enter');
  await switchTo(app, 'Levi Garden Design');
  await card(canvas, leadOfLine).waitFor({ state: 'detached' });
  cutOff();
  const notices = app.page.locator('.ns-toast');
  await expect
    .poll(() => notices.allInnerTexts(), { timeout: 15_000 })
    .toEqual([expect.stringMatching(new RegExp(`Live team · ${school.name}.*didn’t reach`))]);
  await switchTo(app, school.name);
  await expect.poll(() => drafts(canvas)).toContain('Plan the term');
}, 60_000);

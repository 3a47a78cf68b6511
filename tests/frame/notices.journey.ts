import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { practiceAccounts, startPracticePlatform } from '../../practice-platform/index.ts';
import { order } from '../support/cards.ts';
import { answered, openAgent, write } from '../support/chat.ts';
import { openHands } from '../support/hands.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { controlSession, videoEvents } from '../support/notices.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { sampleCards } from '../support/sample-cards.ts';
import { reloadPage, switchTo } from '../support/sidebar.ts';
import { quickBeats } from '../support/waiting.ts';
import { openPanel } from '../support/work-panels.ts';

const [dana, tom] = practiceAccounts;
const ben = 'agent-ben';

const isRegistered = ({ qv2 }: Journey) =>
  expect.poll(async () => (await qv2.appInfo()).device_id).not.toBe('');
const focusedCard = ({ page }: Journey) => page.locator('.approval-card:focus:visible').waitFor();

test.skipIf(!hasPracticeDesktop)(
  'a click on a notice leads to its approval card, even if the window was closed',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: { ...desktop.env, ...quickBeats } });
    const { page } = app;
    await app.mainView();
    const beats = await app.listen('onAttentionChanged');
    await expect.poll(beats).not.toEqual([]);
    await order(app, ben, '#approval');
    const notice = () => desktop.notices.shown.find(({ title }) => title.startsWith('Ben'));
    const cardId = await page.locator('.platform-approval').first().getAttribute('data-approval-id');
    await openAgent(app, 'agent-noa');
    await expect.poll(notice).toBeDefined();
    const opened = await app.listen('onOpenApproval');

    for (const { id } of await desktop.windows()) desktop.pressCloseButton(id);
    await expect.poll(desktop.windows).toEqual([]);
    notice()!.click();
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
    await focusedCard(app);
    await app.text('#chat-title').toBe('Ben');
    const [clicked] = await opened();
    expect(clicked?.id).toBe(cardId);

    const elsewhere = [
      () => page.locator('#input').focus(),
      () => desktop.tray.choose('Diagnostics').then(() => page.locator('.diagnostics').waitFor()),
      () =>
        desktop.tray.choose('Permissions').then(() => page.locator('#workspace .mode-row').first().waitFor()),
      () =>
        desktop.tray
          .choose('Waiting for you')
          .then(() => app.text('#workspace').toMatch(/^\s*(Back.*\s+)?Waiting/)),
      () => desktop.tray.choose('Check for updates').then(() => page.locator('#updates-state').waitFor()),
      () => page.locator('#btn-commands').click(),
      () => page.locator('#btn-conversations').click(),
    ];
    for (const go of elsewhere) {
      await go();
      app.tellWindow('open-approval', clicked!);
      await focusedCard(app);
      await expect
        .poll(() => page.locator(':is(.modal, dialog, #workspace, #conv-panel):visible').count())
        .toBe(0);
    }
  },
);

test('what a notice opens waits until the agents have loaded; one for another business switches to it first', async () => {
  const platform = await startPracticePlatform();
  onTestFinished(platform.stop);
  platform.answer('GET /api/agents/operations', { delay: 1500, times: 1 });
  const app = await openApp({ platform });
  await app.page.locator('#view-main').waitFor();
  app.tellWindow('open-diagnostics', {});
  await app.mainView();
  await app.page.locator('.diagnostics').waitFor();

  const { businesses = [], selected } = await app.qv2.businessList();
  const businessId = businesses.find(({ id }) => id !== (selected || businesses[0]?.id))!.id;
  const before = await app.page.locator('#agent-list').innerText();
  app.tellWindow('open-in-business', { businessId, agentId: '', agentName: '', conversationId: '' });
  await app.text('#agent-list').not.toBe(before);
  expect((await app.qv2.businessList()).selected).toBe(businessId);
});

test('after an expired session the same owner finds everything again, and another one nothing of it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const signInAs = async ({ email, password }: (typeof practiceAccounts)[number]) => {
    platform.expireSession();
    await app.text('#notice-bar .notice-title').toBe('Your session has expired');
    await page.locator('#notice-bar').getByRole('button', { name: 'Sign in again' }).click();
    await expect.poll(() => page.locator('#login-email').inputValue()).toBe(dana!.email);
    await page.locator('#login-email').fill(email);
    await page.locator('#login-password').fill(password);
    await page.keyboard.press('Enter');
    await app.text('#user-email').toBe(email);
    await app.mainView();
  };
  await isRegistered(app);
  await openAgent(app, ben);
  await write(app, '#slow 12');
  await page.locator('#messages .msg.agent', { hasText: 'Piece 1.' }).waitFor();
  await page.locator('#input').fill('Half a sentence');
  await page.locator('#btn-new-agent').click();
  await page.locator('#new-agent-name').fill('Zoe'); // a form with text stays open when the session ends
  platform.expireSession();
  await page.getByRole('button', { name: 'Create agent' }).click();
  const refusal = page.locator('dialog [role=alert]', { hasText: 'You’re signed out.' });
  await refusal.waitFor();
  await page.locator('#new-agent-name').focus();

  await signInAs(dana!);
  await refusal.waitFor({ state: 'detached' });
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('new-agent-name');
  await expect.poll(() => page.locator('#new-agent-name').inputValue()).toBe('Zoe');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Discard' }).click();
  await answered(app);
  await expect.poll(() => page.locator('#chat-title').innerText()).toBe('Ben');
  await expect.poll(() => page.locator('#input').inputValue()).toBe('Half a sentence');
  await expect.poll(() => page.locator('#notice-bar').isVisible()).toBe(false);

  platform.expireSession();
  const goals = await openPanel(app, 'btn-goals');
  await goals.getByText('You’re signed out.').waitFor();
  await signInAs(dana!);
  await goals.getByText('Fifty more regular customers').waitFor(); // the list loads by itself, without "Try again"

  await signInAs(tom!);
  await expect.poll(() => page.locator('#input').inputValue()).toBe('');
  await expect.poll(() => page.locator('body').textContent()).not.toMatch(/Ben|Dana|dana@|Piece 1/);
});

test('a removed computer stays disconnected until the owner authorizes it, and diagnostics contain no secret', async () => {
  const app = await sharedApp();
  const { page, platform, qv2 } = app;
  const register = 'POST /api/desktop/devices/register';
  await isRegistered(app);
  const token = platform.sessionToken(dana!.email);
  for (let at = 1; at <= 10; at++) await qv2.reportError({ message: `Fault ${at} ${token}` });

  platform.forgetDevice();
  await app.text('#notice-bar .notice-title').toBe('This computer was disconnected');
  const registrations = platform.requests(register).length;
  app.tellWindow('open-diagnostics', { reason: 'device_revoked' });
  await app.text('.diag-rows').toMatch(/protocol 2[^]*REVOKED[^]*revoked · .*done 0[^]*—[^]*—[^]*0 results/);
  await app.texts('.problems li span').toHaveLength(8);

  const reports = 'POST /api/desktop/crash-reports';
  platform.answer(reports, { status: 500, times: 1 });
  for (const outcome of [/Couldn’t send the report/, /Report sent/]) {
    await page.getByRole('button', { name: 'Send report' }).click();
    await app.text('.problems-status').toMatch(outcome);
  }
  await page.locator('.diag-copy').click();
  await app.text('.diag-copy').toBe('Copied');
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  expect(JSON.parse(copied)).toMatchObject({ device: { revoked: true }, unknown_events: [] });
  expect(copied + JSON.stringify(platform.requests(reports).map(({ body }) => body))).not.toContain(token);
  await page.getByRole('button', { name: 'Clear' }).click();
  await app.text('.diagnostics').toContain('No problems recorded.');
  expect(platform.requests(register)).toHaveLength(registrations);

  await page.locator('#btn-workspace-back').click();
  platform.answer(register, { status: 500, times: 1 });
  await page.locator('#notice-bar button').click();
  await app.text('#notice-bar .failure').toContain('Couldn’t authorize');
  await page.locator('#notice-bar button').click();
  await page.locator('#notice-bar').waitFor({ state: 'hidden' });
  expect((await qv2.appInfo()).device_revoked).toBe(false);
});

test('the notice bar names waiting approval cards, also after a reload, and an agent that controls the computer', async () => {
  const app = await sharedApp();
  const { page } = app;
  for (const card of [sampleCards.edit, sampleCards.command])
    app.showCard({ ...card, agent_id: ben, agent_name: 'Ben' });
  await app.text('#notice-bar').toMatch(/Ben.* is waiting for your approval[^]*1 more waiting/);
  await reloadPage(app);
  await page.locator('#notice-bar').getByRole('button', { name: 'Show' }).click();
  await focusedCard(app);
  await page.locator('#notice-bar').waitFor({ state: 'hidden' });
  await page.locator(`[data-agent=${ben}].is-waiting`).waitFor();
  await page.locator('#btn-waiting').click();
  await page.locator('#workspace #notice-bar').waitFor();
  await page.locator('#btn-workspace-back').click();
  await page.locator('#notice-bar').waitFor({ state: 'hidden' });

  const session = controlSession({ agent_name: 'Noa', goal: 'Order flour' });
  const sessions = [session, { ...session, agent_name: '' }];
  app.tellWindow('control:state', { reason: 'session_started', sessions });
  app.tellWindow('approvals:local', { count: 0, head: null, askers: [] });
  await app.text('#notice-bar').toMatch(/browser, browser\s+Noa: Order flour · Order flour\s+Stop/);
  app.tellWindow('control:state', { reason: 'session_ended', sessions: [] });
  await page.locator('#notice-bar').waitFor({ state: 'hidden' });
});

test('the mode button always shows the current mode, and how long “Don’t ask” still lasts', async () => {
  const app = await openHands();
  const { page, qv2 } = app;
  const pill = page.locator('#btn-mode');
  await app.text('#btn-mode').toBe('This computer: Ask first');

  await pill.press('Enter');
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  expect((await qv2.permissionsGet()).mode).toBe('ask');
  await qv2.permissionsSetMode('accept_edits', { hours: 0 });
  await app.text('#mode-popover [aria-checked=true] .mode-name').toBe('Accept edits');
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await app.text('#btn-mode').toMatch(/^This computer: Don’t ask\s+1:00$/);
  await app.text('#composer-settings-label').toContain('Don’t ask');
  await page.locator('#btn-mode[data-tone=amber][aria-expanded=false]:focus').waitFor();

  await qv2.permissionsSetMode('ask', { hours: 0 });
  await app.text('#btn-mode').toBe('This computer: Ask first');

  await qv2.permissionsSetMode('bypass', { hours: 2 / 3600 });
  await app.text('#btn-mode').toContain('Don’t ask');
  await app.text('#btn-mode').toBe('This computer: Ask first');

  app.open('https://mill.example/');
  await (await app.card('mill.example')).choose('without asking for 1 hour');
  await app.text('#btn-mode').toMatch(/^This computer: Don’t ask\s+1:00$/);
  await app.text('#composer-settings-label').toContain('Don’t ask');
});

test('each video being made shows its progress, and the last finished one can be played meanwhile', async () => {
  const app = await sharedApp();
  const { page } = app;
  const video = videoEvents(app);
  const tab = page.locator('.side-tab[data-tab=video]');
  video.progress('refused', '', 'preparing');
  await app.text('.video-render h3').toBe('Video');
  video.fail('refused');
  await tab.waitFor({ state: 'detached' });

  video.progress('probe', 'A probe', 'reading');
  video.progress('a', 'Loaves', 'preparing');
  video.progress('b', 'Cakes', 'rendering', 0.256);
  video.progress('a', 'Loaves', 'rendering', 0.5);
  await app
    .texts('.video-render')
    .toEqual([expect.stringMatching(/Loaves[^]*50%/), expect.stringMatching(/Cakes[^]*26%/)]);

  video.finish('a', 'Loaves', ['16:9', '9:16', '1:1']);
  await app
    .texts('.video-export figcaption > span')
    .toEqual(Array(3).fill(expect.stringContaining('3 s · 1.5 MB')));
  const player = (await page.locator('.video-export video').first().elementHandle())!;
  await player.evaluate((one: HTMLVideoElement) => Object.assign(one, { loop: true, muted: true }).play());
  const isPlaying = () => player.evaluate((one: HTMLVideoElement) => !one.paused);
  video.progress('b', 'Cakes', 'uploading', 0.9);
  await app.text('.video-render').toContain('90%');
  await expect.poll(() => isPlaying()).toBe(true);

  await page.locator('#side-pane .side-head > button').click();
  await expect.poll(() => isPlaying()).toBe(false);
  video.progress('b', 'Cakes', 'done');
  await expect.poll(() => page.locator('.video-render').textContent()).toContain('100%');
  await expect.poll(() => tab.isVisible()).toBe(false);
  video.finish('b', 'Cakes', ['16:9']);
  await app.texts('.video-pane h3:visible').toEqual(['Cakes']);
  writeFileSync(join(app.computer.home, 'b-0.webm'), '');
  await page.getByRole('button', { name: 'Show in folder' }).click();
  await expect.poll(() => app.computer.opened()).toEqual([app.computer.home]);

  await switchTo(app, 'Levi Garden Design');
  await tab.waitFor({ state: 'detached' });
  video.progress('c', 'Roses', 'preparing');
  await app.texts('.video-pane h3').toEqual(['Roses']);
});

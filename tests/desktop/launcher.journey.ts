import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { bannerAddress, openLauncher } from '../support/notices.ts';
import { switchTo } from '../support/sidebar.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';

const START = 'POST /api/agents/{agent}/chat/start';
const keys = { control: 0xffe3, shift: 0xffe1, space: 0x20, enter: 0xff0d };

test.skipIf(!hasPracticeDesktop)(
  'shortcut, a sentence, Enter: the bar goes, and the answer comes as a notice that leads to it',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env, args: ['--hidden'] });
    await app.mainView();
    const pressShortcut = () => void desktop.press(keys.control, keys.shift, keys.space);
    const launcher = await openLauncher({ ...app, pressShortcut });
    await launcher.locator('#launcher-agent').selectOption('agent-ben');
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);

    for (const letter of 'hello') await desktop.press(letter.charCodeAt(0));
    await desktop.press(keys.enter);
    await launcher.locator('#launcher-status', { hasText: 'Sent.' }).waitFor();
    await expect.poll(desktop.windows).toEqual([]);
    expect(app.platform.requests(START)).toMatchObject([{ body: { message: 'hello' } }]);

    await expect.poll(() => desktop.notices.shown, { timeout: 30_000 }).toHaveLength(1);
    desktop.notices.shown[0]!.click();
    await app.text('#chat-title').toBe('Ben');
    await app.text('#messages .msg.user').toContain('hello');
    await expect.poll(desktop.windows).toMatchObject([{ maximised: true, focused: true }]);
  },
);

test.skipIf(!hasPracticeDesktop)(
  'the first press of the shortcut shows the launcher above the main window too',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
    await desktop.press(keys.control, keys.shift, keys.space);
    await expect.poll(desktop.windows).toMatchObject([{ focused: false }, { focused: true }]);
  },
);

test('a failure leaves the text and says why in a bar that has grown; nothing outlives the account', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const field = () => launcher.locator('#launcher-text');
  const status = () => expect.poll(() => launcher.locator('#launcher-status').innerText());
  const agents = () => launcher.locator('#launcher-agent option').allInnerTexts();

  const answerAgain = platform.answer('GET /api/agents/operations', { status: 503 });
  app.pressShortcut();
  const launcher = await app.pageOf('launcher');
  await launcher.locator('#launcher-text[placeholder]:focus').waitFor();
  const height = () => launcher.evaluate(() => innerHeight);
  await expect.poll(height).toBeLessThan(120); // the window begins larger and then shrinks
  const usualHeight = await height();
  await field().fill('Order flour');
  await field().press('Enter');
  await status().toMatch(/\w{4}/);
  await expect.poll(height).toBeGreaterThan(usualHeight);
  await expect.poll(() => field().inputValue()).toBe('Order flour');

  answerAgain();
  platform.answer(START, { status: 402, delay: 500 });
  await field().press('Enter');
  await status().toContain('credits');
  await expect.poll(() => field().inputValue()).toBe('Order flour');

  // a message fails while the owner writes the next one: the new text stays, and the failed one returns afterwards
  const refuse = holdNext(app, START, { status: 402 });
  await field().press('Enter');
  await field().fill('Call Priya');
  refuse();
  await status().toContain('credits');
  await expect.poll(() => field().inputValue()).toBe('Call Priya');
  await field().press('Enter');
  await expect.poll(() => field().inputValue()).toBe('Order flour');
  await expect.poll(() => agents()).toContain('Ben');
  await expect.poll(async () => new Set(await agents()).size).toBe((await agents()).length);

  await launcher.locator('#launcher-agent').selectOption('agent-noa');
  await launcher.locator('#launcher-open').click();
  await app.text('#chat-title').toBe('נועה');

  await app.qv2.disconnect().catch(() => {}); // the page that made this call reloads
  await expect.poll(() => field().inputValue()).toBe('');
  await expect.poll(() => agents()).toEqual([]);
});

test('a message never goes to an agent of the business that was left', async () => {
  const app = await sharedApp();
  const launcher = await openLauncher(app);
  await launcher.locator('#launcher-agent').selectOption('agent-ben');
  await launcher.locator('#launcher-text').press('Escape');
  await switchTo(app, 'Levi Garden Design');
  await app.texts('#agent-list [data-agent] .name').toContain('Sofia');

  app.platform.answer('GET /api/agents/operations', { delay: 1500, times: 1 });
  app.pressShortcut();
  await launcher.locator('#launcher-text').fill('Order roses');
  await launcher.locator('#launcher-text').press('Enter');
  await expect.poll(() => app.platform.requests(START), { timeout: 30_000 }).toHaveLength(1);
  const [sent] = app.platform.requests(START);
  expect(sent).toMatchObject({ businessId: 'business-garden' });
  expect(sent?.path).not.toContain('agent-ben');
});

test('the banner says who and what for in one line, in its language’s direction', async () => {
  const app = await sharedApp();
  const page = await openLauncher(app);
  const goal = 'Fill in the <b>form</b> '.repeat(20).trim();
  for (const [query, dir, sentence, stop] of [
    [{ lang: 'fa-IR', text: 'سلام', stop: 'توقف' }, 'rtl', 'سلام', 'توقف'],
    [{ lang: 'pt-br', agent: 'Ben', goal }, 'ltr', `Ben is controlling this computer now · ${goal}`, 'Stop'],
  ] as const) {
    await page.goto(bannerAddress(query));
    await expect.poll(() => page.locator('html').getAttribute('dir')).toBe(dir);
    await expect.poll(() => page.locator('#banner-text').textContent()).toBe(sentence);
    await expect.poll(() => page.locator('#banner-stop').innerText()).toBe(stop);
    await expect
      .poll(async () => (await page.locator('#banner-text').boundingBox())?.height)
      .toBeLessThan(24);
  }
});

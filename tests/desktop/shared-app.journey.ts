// All tests of a journey file use the same app. The tests below run in order, and show that nothing passes from
// one to the next.
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withTestCanvas } from '../support/canvas.ts';
import { openAgent, write } from '../support/chat.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openLauncher } from '../support/notices.ts';
import { placedPages, resizeWindow } from '../support/placed-pages.ts';

const open = () => sharedApp({ env: withTestCanvas() });

async function stateOf(app: Journey) {
  await openAgent(app, 'agent-ben');
  return {
    page: await app.page.evaluate(async () => ({
      size: [innerWidth, innerHeight, devicePixelRatio],
      isFocused: document.hasFocus(),
      isLate: new Date().getFullYear() > 2500,
      left: [localStorage.getItem('left'), sessionStorage.getItem('left'), 'left' in window],
      clipboard: await navigator.clipboard.readText(),
      isServed: (await fetch('/theme.js')).ok,
    })),
    rows: await app.page.locator('#messages .msg').count(),
    draft: await app.page.locator('#input').inputValue(),
    pages: app.context.pages().length,
    placed: await placedPages(app),
    card: (await app.qv2.approvalState()).item,
    files: [join(app.computer.home, 'left.txt'), join(app.computer.profile, 'permissions.json')].map(
      existsSync,
    ),
    sent: app.platform.requests('POST /api/desktop/devices/register').length,
  };
}

let first: { pid?: number; state: Awaited<ReturnType<typeof stateOf>> };

test(
  'a test leaves a run, a card, stored data and changed settings behind',
  { timeout: 120_000 },
  async () => {
    const app = await open();
    const { page, qv2 } = app;
    first = { pid: app.process.pid, state: await stateOf(app) };

    await write(app, '#slow 30');
    await page.locator('#messages .msg.agent').last().waitFor();
    await page.locator('#input').fill('A draft');
    await page.evaluate(() => {
      for (const storage of [localStorage, sessionStorage]) storage.setItem('left', 'behind');
      return navigator.clipboard.writeText('left behind');
    });
    app.platform.queueAction({ kind: 'clipboard_read', payload: {}, agent_id: 'agent-maya' });
    await expect.poll(() => qv2.approvalState().then(({ item }) => item)).toBeTruthy();
    await qv2.permissionsSetMode('bypass');
    await qv2.embedShow('team', { x: 0, y: 0, width: 400, height: 400 });
    await qv2.zoom('in');
    await resizeWindow(app, 900, 600);
    await openLauncher(app);
    await page.setViewportSize({ width: 950, height: 650 });
    await page.addInitScript('window.left = true');
    await page.route('**/theme.js*', (route) => route.continue({ url: `${route.request().url()}x` }));
    await page.clock.install({ time: new Date('2600-01-01') });
    writeFileSync(join(app.computer.home, 'left.txt'), 'behind');
  },
);

test('the next test gets the same process, and finds nothing of the first', async () => {
  const app = await open();
  expect({ pid: app.process.pid, state: await stateOf(app) }).toEqual(first);
});

test.fails('a test fails on an uncaught failure of the page', async () => {
  const { page } = await open();
  await Promise.all([page.waitForEvent('pageerror'), page.evaluate('setTimeout(() => missing())')]);
});

test('after a failed test the app is started anew', async () => {
  const app = await open();
  expect(app.process.pid).not.toBe(first.pid);
});

import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { gate } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { becomeSecondOwner, leaveScreen, openScreen, press, profileFilesWith } from '../support/screens.ts';
import { switchTo } from '../support/sidebar.ts';

const LIST = 'GET /api/auth/api-keys';
const CREATE = 'POST /api/auth/api-keys';
const REVOKE = 'DELETE /api/auth/api-keys/{key}';
const READY = ['Online shop', 'Bookkeeping export', 'Old website'];

const labels = (app: Journey) => app.texts('#embed-host [data-key] .panel-row-title bdi');

test('a new key is shown once and signs requests in until it is revoked; a restart remembers the list alone', async () => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const app = await openApp({ platform, computer });
  const { page } = app;
  await app.mainView();
  await openScreen(app, 'api_keys');
  await press(app, 'New Key');
  await page.keyboard.type('Till');
  await page.keyboard.press('Enter');
  const key = await page.locator('.ns-secret code').innerText();
  await page.keyboard.press('Enter');
  await app.text('.ns-secret :focus').toBe('Copied');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(key);
  await page.locator('#btn-embed-reload').click();
  await labels(app).toEqual(['Till', ...READY]);
  await press(app, 'Dismiss');
  expect(await page.content()).not.toContain(key);

  const statusWithKey = async () =>
    (await fetch(`${platform.address}/api/auth/me`, { headers: { authorization: `Bearer ${key}` } })).status;
  expect(await statusWithKey()).toBe(200);
  await press(app, 'Revoke');
  await press(app, 'Revoke', 'dialog[open]');
  await app.text('[data-key]').toMatch(/^Till\s+Revoked/);
  expect(await statusWithKey()).toBe(401);

  await app.quit();
  expect(profileFilesWith(app, key)).toEqual([]);
  expect(profileFilesWith(app, 'Bookkeeping export')).not.toEqual([]);

  platform.answer(LIST, { never: true });
  const again = await openApp({ platform, computer });
  await again.mainView();
  await openScreen(again, 'api_keys');
  await labels(again).toEqual(['Till', ...READY]);
});

test('a refusal keeps the label, a double click makes one key, and an answer without a key is said', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openScreen(app, 'api_keys');
  await press(app, 'New Key');
  await box.getByLabel('Name').fill('Till');
  platform.answer(CREATE, { status: 409, body: { detail: 'Revoke a key first.' }, delay: 300, times: 1 });
  await box.getByRole('button', { name: 'Generate Key' }).dblclick();
  await app.text('#embed-host form [role=alert]').toBe('Revoke a key first.');

  platform.answer(CREATE, { body: {}, times: 1 });
  await press(app, 'Generate Key');
  await app.text('#embed-host form [role=alert]').toContain('didn’t arrive');
  // the app has read the list of keys at the start, after the refusal, and after the answer without a key
  await expect.poll(() => platform.requests(LIST)).toHaveLength(3);
  expect(platform.requests(CREATE).map(({ body }) => body)).toEqual([{ label: 'Till' }, { label: 'Till' }]);

  platform.answer(REVOKE, { status: 403 });
  await press(app, 'Revoke');
  await press(app, 'Revoke', 'dialog[open]');
  await app.text('#embed-host .panel-section [role=alert]').toMatch(/allowed|permission/);
  await expect.poll(() => page.locator('.api-key-off').count()).toBe(1);
});

test('a remembered list is called old while the platform is away, and is nobody else’s', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'api_keys');
  await labels(app).toEqual(READY);
  await leaveScreen(app);

  const comeBack = platform.answer(LIST, { cut: true });
  await openScreen(app, 'api_keys');
  await app.text('#embed-host [role=alert]').toMatch(/^This may be out of date\. ./);
  await labels(app).toEqual(READY);
  comeBack();
  await press(app, 'Try again');
  await app.texts('#embed-host [role=alert]').toEqual([]);

  platform.answer(LIST, { never: true });
  await switchTo(app, 'Levi Garden Design');
  await page.locator('[data-screen=api_keys] .load-note').waitFor();
  await becomeSecondOwner(app);
  await expect.poll(() => page.evaluate(() => Object.keys(localStorage).join(' '))).not.toContain('ns:');
  await (await openScreen(app, 'api_keys')).locator('.load-note').waitFor();
});

test('a key that is still made when its screen was left can’t be made twice, and waits for the next visit', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'api_keys');
  await press(app, 'New Key');
  await page.keyboard.type('Till');
  const late = gate();
  platform.answer(CREATE, { body: { key: 'qv_late' }, until: late.opened });
  await page.keyboard.press('Enter');
  await expect.poll(() => platform.requests(CREATE)).toHaveLength(1);
  await leaveScreen(app);
  const box = await openScreen(app, 'api_keys');
  await expect.poll(() => box.getByRole('button', { name: 'Creating...' }).isDisabled()).toBe(true);
  await leaveScreen(app);
  late.open();
  await page.waitForTimeout(500);
  await openScreen(app, 'api_keys');
  await app.text('.ns-secret code').toBe('qv_late');
  await press(app, 'Dismiss');
  await leaveScreen(app);
  await openScreen(app, 'api_keys');
  await labels(app).toEqual(READY);
  expect(await page.content()).not.toContain('qv_late');
});

test('a key that arrives while the next one’s name is typed doesn’t disturb the typing', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const name = (await openScreen(app, 'api_keys')).getByLabel('Name');
  await press(app, 'New Key');
  await page.keyboard.type('Till');
  const late = gate();
  platform.answer(CREATE, { body: { key: 'qv_late' }, until: late.opened });
  await page.keyboard.press('Enter');
  await expect.poll(() => platform.requests(CREATE)).toHaveLength(1);
  await name.fill('Order');
  late.open();
  await app.text('.ns-secret code').toBe('qv_late');
  await page.keyboard.type(' board');
  await expect.poll(() => name.inputValue()).toBe('Order board');
});

test('if another view opens while “Revoke” asks for confirmation, nothing is revoked', async () => {
  const app = await sharedApp();
  await openScreen(app, 'api_keys');
  await press(app, 'Revoke');
  const yes = await app.page.locator('dialog[open] .danger').elementHandle();
  await app.page.evaluate(`destinations.go('btn-agent-archive')`);
  await app.page.locator('dialog.confirm-dialog').waitFor({ state: 'detached' });
  await yes!.evaluate((button: HTMLElement) => button.click());
  await openScreen(app, 'api_keys');
  await labels(app).toEqual(READY);
  expect(app.platform.requests(REVOKE)).toEqual([]);
});

test('nothing of the screen is in the page before it opens, and its styles are there before its nodes', async () => {
  const app = await sharedApp();
  const { page } = app;
  const marks = ['/api/auth/api-keys', '.api-key-off', 'Generate Key', '.ns-page', 'יצירת מפתח'];
  const marksInPage = () =>
    page.evaluate(async (marks) => {
      const files = performance.getEntriesByType('resource').filter(({ name }) => /\.(js|css)$/.test(name));
      const texts = await Promise.all(files.map(async ({ name }) => (await fetch(name)).text()));
      return marks.filter((mark) => texts.some((text) => text.includes(mark)));
    }, marks);
  expect(await marksInPage()).toEqual([]);

  const firstLook = await page.evaluateHandle(() => ({
    display: new Promise((resolve) =>
      new MutationObserver(() => {
        const column = document.querySelector('.ns-page');
        if (column) resolve(getComputedStyle(column).display);
      }).observe(document.body, { childList: true, subtree: true }),
    ),
  }));
  await openScreen(app, 'api_keys');
  await expect.poll(() => firstLook.evaluate(({ display }) => display)).toBe('grid');
  expect(await marksInPage()).toEqual(marks.slice(0, -1));
});

import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { practiceAccounts, startPracticePlatform } from '../../practice-platform/index.ts';
import { openApp, type Journey } from '../support/journey.ts';

const [dana, tom] = [practiceAccounts[0]!, practiceAccounts[1]!];

async function signIn({ page }: Journey, { email, password }: { email: string; password: string }) {
  await page.locator('#login-email').fill(email);
  await page.locator('#login-password').fill(password);
  await page.locator('#login-password').press('Enter');
}

async function askForCode({ page }: Journey) {
  await page.locator('#btn-connect').click();
  await page.locator('#btn-connect-back').waitFor();
  return page.locator('#user-code').innerText();
}

test('each refusal of a password says its own sentence; the right one opens the main view', async () => {
  const app = await openApp({ signedOut: true });
  await signIn(app, { ...dana, password: 'wrong' });
  await app.text('#login-error').toBe('Incorrect email or password.');

  for (const [answer, sentence] of [
    [{ status: 200 }, 'uses two-step verification'],
    [{ status: 429 }, 'Too many attempts'],
    [{ status: 403, body: { detail: { code: 'EMAIL_NOT_VERIFIED' } } }, 'isn’t verified yet'],
  ] as const) {
    app.platform.answer('POST /api/auth/login', { ...answer, times: 1 });
    await signIn(app, dana);
    await app.text('#login-error').toContain(sentence);
  }

  await signIn(app, dana);
  await app.mainView();
  await app.text('#user-name').toBe(dana.name);
  expect(app.platform.requests('POST /api/desktop/devices/register')).toHaveLength(1);
});

test('a code that is refused, expires or is given up opens nothing; an approved one signs in', async () => {
  const app = await openApp({ signedOut: true });
  const { page, platform } = app;

  const refused = await askForCode(app);
  expect(app.computer.opened()).toEqual([`${platform.address}/connect?code=${refused}`]);
  platform.refuseCode(refused);
  await app.text('#connect-status').toBe('Sign-in was denied in your browser.');

  platform.expireCode(await askForCode(app));
  await app.text('#connect-status').toContain('Sign-in timed out');

  const outcomes = await app.listen('onConnectDone');
  const givenUp = await askForCode(app);
  await page.locator('#btn-connect-back').click();
  await app.qv2.appInfo(); // once this is answered, the main process knows that the owner went back
  platform.approveCode(givenUp);
  await pause(2000); // longer than the time between two polls
  expect(await outcomes()).toEqual([]);
  expect(await app.qv2.sessionState()).toEqual({ connected: false });

  platform.approveCode(await askForCode(app));
  await app.mainView();
});

test('a signed-in owner whose platform is away is told so, and gets in by itself once it is back', async () => {
  const away = await startPracticePlatform();
  await away.stop();
  const app = await openApp({ platform: away });
  await app.text('#unreachable-box').toContain('Can’t reach Zevovozo');
  await expect.poll(() => app.page.locator('#auth-card').isVisible()).toBe(false);

  const back = await startPracticePlatform({ port: Number(new URL(away.address).port) });
  onTestFinished(back.stop);
  // the app tries again after 10 s, and a busy machine needs a little longer
  await app.page.locator('#view-main').waitFor({ timeout: 12_000 });
});

test.each([
  ['signing out', signOut],
  ['a session that expired', expireSession],
])('after %s, the next account sees nothing of the first', async (_name, leave) => {
  const app = await openApp();
  const { page } = app;
  await app.mainView();
  await leave(app);

  await signIn(app, tom);
  await app.texts('#agent-list [data-agent] .name').toContain('Lena');

  const held = await page.evaluate(() =>
    JSON.stringify([document.documentElement.outerHTML, localStorage, sessionStorage, document.cookie]),
  );
  expect(held).not.toMatch(/dana|bakery|maya|garden/i);
  const cookies = await (await app.context.newCDPSession(page)).send('Network.getAllCookies');
  expect(new Set(cookies.cookies.map(({ name }) => name))).toEqual(new Set(['qv_launch']));
  await expect.poll(() => page.evaluate(() => 'ofFirstAccount' in globalThis)).toBe(false);
});

async function signOut({ page, platform }: Journey) {
  await page.evaluate(() => Object.assign(globalThis, { ofFirstAccount: true }));
  await page.locator('#btn-settings').click();
  await page.locator('#btn-disconnect').click();
  await page.locator('dialog').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#auth-card').waitFor();
  expect(platform.requests('POST /api/desktop/devices/{id}/revoke')).toHaveLength(1);
}

async function expireSession({ page, platform }: Journey) {
  platform.expireSession();
  await page.evaluate(() => location.reload());
  await page.locator('#auth-card').waitFor();
  await page.evaluate(() => Object.assign(globalThis, { ofFirstAccount: true }));
}

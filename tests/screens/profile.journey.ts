import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { saveAs } from '../support/chooser.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press, profileFilesWith, returnToWindow } from '../support/screens.ts';
import { openSection } from '../support/settings.ts';
import { oneTimeCode, readQr } from './qr-reader.ts';

const PROFILE = 'PUT /api/auth/profile';
const EMAIL = practiceAccounts[0]!.email;
const field = ({ page }: Journey, name: string) =>
  page.locator('#embed-host').getByLabel(name, { exact: true });

async function logIn({ platform }: Journey, password: string) {
  const headers = { 'content-type': 'application/json' };
  const body = JSON.stringify({ email: EMAIL, password });
  return fetch(`${platform.address}/api/auth/login`, { method: 'POST', headers, body });
}

test('a new name shows everywhere; a new password ends this sign-in too, and leads to the next one', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openSection(app, 'account');
  await page.locator('#settings-security').click();
  await page.locator('#embed-host[data-screen=profile]').waitFor();
  await field(app, 'Full name').fill('Zoe Levi');
  await press(app, '🔧 Technical');
  await press(app, 'Save');
  await app.text('#user-name').toBe('Zoe Levi');
  expect(platform.requests(PROFILE)[0]?.body).toEqual({
    full_name: 'Zoe Levi',
    ai_personality: 'technical',
    ai_response_length: 'concise',
  });

  // the open profile still shows the old name, but saving another field must not restore it
  await app.qv2.settingsSetName('Zoe Gal');
  await openTab(app, 'security');
  async function change(current: string) {
    await field(app, 'Current password').fill(current);
    for (const name of ['New password', 'Repeat the new password'])
      await page.locator('#embed-host').getByLabel(name).first().fill('olive-street-9');
    await press(app, 'Save', '#embed-host [role=tabpanel]:not([hidden])');
    await press(app, 'Save', 'dialog[open]');
  }
  await change('wrong');
  await app.text('#embed-host form [role=alert]').toBe('The current password is incorrect.');
  await change('practice');
  await app.text('#embed-host form .ns-ok').toContain('Sign in again');
  expect([(await logIn(app, 'practice')).status, (await logIn(app, 'olive-street-9')).status]).toEqual([
    401, 200,
  ]);
  expect(platform.requests(PROFILE).at(-1)?.body).toMatchObject({
    full_name: 'Zoe Gal',
    ai_personality: 'technical',
  });

  await press(app, 'Sign in again');
  await page.locator('#login-password').fill('olive-street-9');
  await page.keyboard.press('Enter');
  await app.mainView();
});

test('two-step sign-in takes the code of a photographed QR code, and keeps neither its key nor the recovery codes', async () => {
  const app = await openApp();
  const { page, computer } = app;
  await app.mainView();
  await page.evaluate(`desktopTheme.set('dark')`);
  await openScreen(app, 'profile');
  await openTab(app, 'security');
  await press(app, 'Turn on');
  await page.locator('.acc-profile-qr').waitFor();
  const address = await readQr(app, '.acc-profile-qr');
  expect(address).toMatch(/^otpauth:\/\/totp\/.*secret=/);
  const secret = new URL(address).searchParams.get('secret')!;
  await app.text('.profile-secret').toBe(secret);

  const code = page.locator('.profile-code');
  await code.fill('000000');
  await page.keyboard.press('Enter');
  const refusal = '#embed-host .acc-status.ns-error';
  await app.text(refusal).toContain('isn’t right');
  const top = () => page.locator(refusal).evaluate((line) => line.getBoundingClientRect().top);
  await expect
    .poll(() => top(), { message: 'in sight, though the page is scrolled to the code' })
    .toBeGreaterThan(60);
  await code.fill(oneTimeCode(address, Date.now() - 120_000));
  await page.keyboard.press('Enter');
  await app.text('#embed-host .profile-code').toBe('');
  await expect.poll(() => code.inputValue()).toBe('');
  await code.fill(oneTimeCode(address));
  await page.keyboard.press('Enter');
  await app.text('#embed-host h3').toBe('Save your recovery codes');
  const codes = (await page.locator('.profile-secret').innerText()).split('\n');
  expect(codes).toHaveLength(10);

  const file = join(computer.home, 'codes.txt');
  await press(app, 'Download');
  expect(await saveAs(app, file)).toBe('zevovozo-recovery-codes.txt');
  await expect
    .poll(() => existsSync(file) && readFileSync(file, 'utf8'), {
      message: 'written once the chooser is closed',
    })
    .toBe(`Zevovozo recovery codes\n\n${codes.join('\n')}\n`);
  await press(app, 'Done');
  expect(await page.content()).not.toContain(codes[0]);
  expect(await (await logIn(app, 'practice')).json()).toEqual({ challenge: expect.any(String) });

  await press(app, 'Turn off');
  await page.locator('.profile-code').fill(codes[3]!);
  await page.keyboard.press('Enter');
  await app.text('#embed-host .profile-policy').toContain('Require');
  await page.locator('#embed-host').getByRole('button', { name: 'Turn on' }).waitFor();
  await app.quit();
  expect([secret, ...codes].flatMap((text) => profileFilesWith(app, text))).toEqual([]);
});

test('another sign-in is ended from here and then refused; the trail shows it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const headers = { cookie: 'qve2_session=practice-session-owner-dana.elsewhere-2' };
  const elsewhere = async () => (await fetch(`${platform.address}/api/auth/me`, { headers })).status;
  expect(await elsewhere()).toBe(200);
  await openScreen(app, 'profile');
  await openTab(app, 'security');
  const phone = page.locator('#embed-host .panel-row', { hasText: 'Safari on iPhone' });
  await phone.getByRole('button', { name: 'Sign out' }).click();
  await phone.waitFor({ state: 'detached' });
  expect(await elsewhere()).toBe(401);
  await app.text('#embed-host .acc-log-row').toContain('Signed out of one device');
  await expect.poll(() => page.locator('#embed-host .acc-log-row').count()).toBe(30);
});

test('an app sends through Gmail after the consent in the browser; another gets its domain verified, and no letter is lost', async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const box = await openScreen(app, 'profile');
  await openTab(app, 'email');
  await box.getByLabel(/^Google account address/).fill(EMAIL);
  await box.getByLabel(/^I will send only/).check();
  await press(app, 'Connect Google and activate');
  await expect.poll(computer.opened).toEqual([expect.stringContaining('/profile?app_id=app-orders#email')]);
  await fetch(computer.opened()[0]!);
  platform.finishErrand('consent');
  await returnToWindow(app);
  await press(app, 'Activate Gmail sending');
  await app.text('#embed-host .profile-sender').toContain('Gmail connected and sending active');

  await box.getByRole('combobox').selectOption({ label: 'Shift plan' });
  await box.getByText('Advanced: send from a business domain').click();
  await press(app, 'Set up a domain');
  await press(app, 'Continue');
  for (const name of [
    'Business name',
    'Postal address',
    'Sender name',
    'What will you send?',
    'Where do the',
    'Emails a month',
  ])
    await box.getByLabel(name).fill('Olive Street');
  await box.getByLabel('Sender email').fill('hello@olive.example');
  await box.getByLabel('Domain').pressSequentially('https://Olive.example');
  await returnToWindow(app);
  await page.keyboard.type('/about');
  await expect.poll(() => platform.requests('GET /api/apps/app-shifts/email-provider')).toHaveLength(2);
  await expect.poll(() => box.getByLabel('Business name').inputValue()).toBe('Olive Street');
  await press(app, 'Continue');
  for (const consent of await box.locator('.profile-sender [type=checkbox]').all()) await consent.check();
  await press(app, 'Continue');
  await press(app, 'Save and connect the domain');
  await app.text('#embed-host .profile-records').toContain('TXT · _verify.olive.example');
  platform.finishErrand('domain-records', 'olive.example');
  await expect
    .poll(async () => {
      await press(app, 'Check again').catch(() => {});
      return box.locator('.profile-sender section .ns-badge').first().innerText();
    })
    .toBe('Verified');
});

test('a recipient is verified by the code that was sent, and removed', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openScreen(app, 'profile');
  // the list of recipients arrives late and lacks the new address: it was made before the platform sent the code there
  const answer = holdNext(app, 'GET /api/email-verification/status', { body: { recipients: [] } });
  await openTab(app, 'recipients');
  await press(app, '+ Add an address');
  await box.getByLabel('Email address').fill('mill@practice.example');
  await press(app, 'Send code');
  await box.getByLabel('Code', { exact: true }).waitFor();
  answer();
  await box.locator('.panel-row', { hasText: 'books@practice.example' }).waitFor();
  await box.getByLabel('Code', { exact: true }).fill('0000');
  await press(app, 'Verify');
  await app.text('#embed-host [role=tabpanel]:not([hidden]) [role=alert]').toContain('isn’t right');
  const [mail] = (await platform.area('email-sending')).mails();
  await box.getByLabel('Code', { exact: true }).fill(/\d{6}/.exec(mail!.text)![0]);
  await press(app, 'Verify');
  const row = box.locator('.panel-row', { hasText: 'mill@practice.example' });
  await row.getByRole('button', { name: 'Remove' }).click();
  await row.waitFor({ state: 'detached' });
});

test('an export gets ready by itself; a deletion needs the word and a yes, and then nothing of the owner is left', async () => {
  const app = await openApp();
  const { page, platform } = app;
  await app.mainView();
  await openSection(app, 'privacy');
  await page.locator('#settings-delete-account').click();
  const box = page.locator('#embed-host[data-screen=profile]');
  await openTab(app, 'data');
  await press(app, 'Export your data');
  await app.text('#embed-host [role=tabpanel]:not([hidden])').toContain('Preparing…');

  await box.locator('summary').click();
  const remove = box.getByRole('button', { name: 'Delete account' });
  await box.getByLabel('Type DELETE').fill('delete');
  await expect.poll(() => remove.isDisabled()).toBe(true);
  await box.getByLabel('Type DELETE').fill('DELETE');
  platform.answer('DELETE /api/auth/account', {
    status: 409,
    body: { detail: 'Cancel your plan first.' },
    times: 1,
  });
  await remove.click();
  await press(app, 'Delete', 'dialog[open]');
  await app.text('#embed-host [role=alert]').toBe('Cancel your plan first.');
  await expect.poll(() => box.innerText(), { timeout: 20_000 }).toContain('Your export is ready');

  await Promise.all([
    page.waitForEvent('load', { timeout: 20_000 }),
    remove.click().then(() => press(app, 'Delete', 'dialog[open]')),
  ]);
  await page.locator('#auth-card').waitFor();
  expect((await logIn(app, 'practice')).status).toBe(401);
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).not.toMatch(/dana|Bakery/i);
});

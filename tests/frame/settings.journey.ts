import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { gate } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { openSection } from '../support/settings.ts';
import { reloadPage } from '../support/sidebar.ts';

const notifyRoute = '/api/agents/approval-notify-prefs';
const rowOf = (control: string) => `.set-row:has(${control})`;
const channel = (name: string) => `#settings-channel-${name}`;
const focus = ({ page }: Journey) => expect.poll(() => page.evaluate(() => document.activeElement?.id));
const isOn = ({ page }: Journey, control: string) => expect.poll(() => page.locator(control).isChecked());

async function saved({ page }: Journey, control: string) {
  await page.locator(`${rowOf(control)} .write-mark.saved`).waitFor();
}

async function enter({ page }: Journey, field: string, text: string) {
  await page.locator(field).fill(text);
  await page.keyboard.press('Enter');
}

test('a half-typed name is still there after a reload, and can be discarded', async () => {
  const app = await sharedApp();
  const name = app.page.locator('#settings-name');
  await openSection(app, 'account');
  const before = await name.inputValue();
  await name.fill(`${before} the`);
  await reloadPage(app);
  await openSection(app, 'account');
  await expect.poll(() => name.inputValue()).toBe(`${before} the`);
  await app.page.locator('.earlier-changes').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => name.inputValue()).toBe(before);
});

test('every change is saved once, and is still there after a restart, at the section last used', async () => {
  const app = await openApp();
  await app.mainView();
  const { page, platform, computer } = app;
  await openSection(app, 'account');
  await enter(app, '#settings-name', '  ');
  await enter(app, '#settings-name', ' Zoe Levi ');
  await app.text('#user-name').toBe('Zoe Levi');
  expect(platform.requests('PUT /api/auth/profile')).toHaveLength(1);

  await openSection(app, 'agents');
  await enter(app, '#settings-company', 'זית');
  await app.text('.write-why').toBe('Use Latin letters (A–Z) for the company name.');
  await expect.poll(() => page.locator('#settings-company').inputValue()).toBe('Olive Street');
  await page.locator('#settings-company').pressSequentially(' Lan');
  await page.keyboard.press('Escape'); // undoes the half-typed name, which would change all agents' addresses
  await expect.poll(() => page.locator('#settings-company').inputValue()).toBe('Olive Street');
  expect(platform.requests('PUT /api/agents/identity-settings')).toHaveLength(1);
  await enter(app, '#settings-company', 'Fig Lane');
  await app.text('#settings-company-desc').toContain('@figlane.practice.example');
  const rules = page.locator('#settings-auto-approve li');
  // only rows whose button already has its name for screen readers: the app sets this attribute together with the name
  const named = rules.filter({ has: page.locator('[aria-labelledby=""]') });
  const second = await named.nth(1).elementHandle();
  for (const left of ['Send an email', 'Nothing runs without asking.']) {
    await rules.first().getByRole('button').click();
    await app.text('#settings-auto-approve li').toContain(left);
    // rows that didn't change aren't replaced, since the owner may be pressing a button there
    expect(await second?.evaluate((one) => one.isConnected)).toBe(left === 'Send an email');
  }

  await openSection(app, 'privacy');
  await page.locator('#settings-export').click();
  await app.text('#settings-export-status').toContain('Being prepared');
  await expect.poll(() => page.locator('#settings-export').isDisabled()).toBe(true);
  platform.setExport('ready');

  await openSection(app, 'appearance');
  await page.locator('#settings-text-size button').last().click();
  await app.text('#settings-text-size output').not.toBe('100%');
  await openSection(app, 'desktop');
  await page.locator('#settings-reset-layout').click();
  await saved(app, '#settings-reset-layout');
  await openSection(app, 'appearance');
  await app.text('#settings-text-size output').toBe('100%');

  await openSection(app, 'notifications');
  await expect.poll(() => page.locator(channel('whatsapp')).isDisabled()).toBe(true);
  await page.locator('.set-gate button').click();
  await enter(app, '#verify-phone', '+15550123');
  await enter(app, '#verify-code', '123456');
  await page.locator(channel('whatsapp')).click();
  await enter(app, '#settings-notify-email', 'office@practice.example');
  await saved(app, '#settings-notify-email');
  await page.locator('#settings-notify-desktop').click();
  await saved(app, '#settings-notify-desktop');
  // the owner changes their mind at once, twice
  for (const [at, isOnNow] of [true, false].entries()) {
    await page.mouse.down({ clickCount: at + 2 });
    await page.mouse.up({ clickCount: at + 2 });
    await isOn(app, '#settings-notify-desktop').toBe(isOnNow);
    await expect.poll(() => page.locator('#settings-notify-desktop').getAttribute('aria-busy')).toBeNull();
  }

  await app.quit();
  const again = await openApp({ platform, computer });
  await again.page.locator('#btn-settings').click();
  await again.text('#modal-settings [aria-selected=true]').toBe('Notifications');
  await isOn(again, channel('whatsapp')).toBe(true);
  await isOn(again, '#settings-notify-desktop').toBe(false);
  await expect
    .poll(() => again.page.locator('#settings-notify-email').inputValue())
    .toBe('office@practice.example');
  await again.text('#settings-export-status').toContain('works until');
});

test('settings can be reached and searched by keyboard, English words find Hebrew rows, and each link opens its view', async () => {
  const app = await sharedApp();
  const { page } = app;
  const labels = '#settings-pane .set-label:visible';
  await page.locator('#btn-settings').click();
  await focus(app).toBe('settings-search');
  await page.keyboard.press('Tab');
  await page.keyboard.press('ArrowUp');
  await app.text('#modal-settings [aria-selected=true]').toBe('Desktop app');

  await speak(app, 'he');
  await page.locator('#settings-search').fill('EMAIL');
  await app.texts(labels).toEqual(expect.arrayContaining(['אימייל', 'כתובת למשלוח']));
  await page.locator('#settings-search').fill('email decline');
  await app.texts(labels).toEqual(['אימייל']);
  await page.locator('#settings-search').fill('telegram');
  await page.locator('#settings-no-results').waitFor();
  await page.keyboard.press('Escape');
  await app.texts(labels).toContain('גרסה');
  await page.keyboard.press('Escape');
  await focus(app).toBe('btn-settings');

  await openSection(app, 'connections');
  await page.locator('#settings-vault').waitFor();
  await openSection(app, 'desktop');
  await page.locator('#btn-shortcuts').click();
  await page.locator('dialog[open]').waitFor();
  await page.keyboard.press('Escape');
  await focus(app).toBe('btn-settings');
});

test('while the platform is away, settings that can’t be read are disabled, and one retry loads them all', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.locator('#plan-card').waitFor();
  const comeBack = platform.goAway();
  await openSection(app, 'billing');
  await app.text(rowOf('#settings-credits-desc')).toContain('Couldn’t load this setting');
  await expect.poll(() => page.locator('#plan-card').isHidden()).toBe(true);
  await openSection(app, 'notifications');
  for (const control of ['#settings-name', '#settings-company', '#settings-export', channel('email')]) {
    await expect.poll(() => page.locator(control).isDisabled(), { message: control }).toBe(true);
  }

  comeBack();
  await page.locator(`${rowOf(channel('email'))} .set-unread button`).click();
  await app.texts('.set-unread').toEqual([]);
  await isOn(app, channel('email')).toBe(true);
  await focus(app).toBe('settings-channel-email');
});

test('if one of three switches changed at once is refused, it goes back, and no later save contains it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  platform.setWhatsAppVerified(true);
  platform.setTelegramChat(true);
  await openSection(app, 'notifications');
  const late = gate();
  platform.answer(`PUT ${notifyRoute}`, { status: 503, until: late.opened, times: 1 });
  for (const name of ['whatsapp', 'telegram', 'email']) await page.locator(channel(name)).click();
  late.open();

  await page.locator('#settings-notify-email-row').waitFor({ state: 'hidden' });
  await app.text(`${rowOf(channel('whatsapp'))} .write-why`).toContain('is having trouble');
  await isOn(app, channel('whatsapp')).toBe(false);
  await isOn(app, channel('telegram')).toBe(true);
  expect((await app.qv2.settingsNotify()).channels).toEqual(['telegram']);
});

test('switches for this computer show their real state, and restore points are deleted only by a second click', async () => {
  const app = await sharedApp();
  const { page, computer } = app;
  const config = join(computer.home, '.config');
  mkdirSync(config, { recursive: true });
  writeFileSync(join(config, 'autostart'), '');
  await openSection(app, 'desktop');
  await page.locator('#autostart-toggle').click();
  await page.locator(`${rowOf('#autostart-toggle')} .write-mark.failed`).waitFor();
  await isOn(app, '#autostart-toggle').toBe(false);
  rmSync(join(config, 'autostart'));
  await page.locator('#autostart-toggle').click();
  await saved(app, '#autostart-toggle');
  expect(await app.qv2.autostart()).toBe(true);

  await openSection(app, 'agents');
  const policyFile = join(computer.profile, 'permissions.json');
  await page.locator('#settings-confine').click();
  await saved(app, '#settings-confine');
  expect(existsSync(policyFile)).toBe(true);
  rmSync(policyFile);
  mkdirSync(policyFile);
  await page.locator('#settings-confine').click();
  await page.locator(`${rowOf('#settings-confine')} .write-why`).waitFor();
  await isOn(app, '#settings-confine').toBe(false);

  const points = '#modal-settings [data-capability=checkpoints] input';
  const warning = page.locator('[data-capability=checkpoints] .write-why');
  await page.locator(points).dblclick();
  await expect.poll(() => warning.innerText()).toContain('deletes all restore points');
  await page.keyboard.press('Escape');
  await warning.waitFor({ state: 'detached' });
  await page.locator(points).click();
  await isOn(app, points).toBe(true);
  await page.keyboard.press('Space');
  await saved(app, '[role=switch][aria-label="Restore points"]');
  const { features } = await app.qv2.featuresList();
  expect(features.find(({ name }) => name === 'checkpoints')?.enabled).toBe(false);
});

test('a closed plan card returns when credits run low, and “Copied” appears only if the link was copied', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const card = page.locator('#plan-card');
  await app.text('#plan-card .plan-credits').toBe('3,480 credits left');
  await page.locator('.plan-close').click();
  for (const [balance, isShown] of [
    [749, true],
    [750, false],
  ] as const) {
    platform.setPlan({ balance });
    await openSection(app, 'billing');
    await expect.poll(() => card.isVisible()).toBe(isShown);
    await page.keyboard.press('Escape');
  }

  platform.answer('GET /api/referral/my-code', { status: 503, times: 1 });
  await openSection(app, 'billing');
  await page.locator('#settings-invite').click();
  await app.text('.invite-status').toContain('is having trouble');
  await page.locator('.invite-status button').click();
  await app.text('.invite-figures').toBe('2 joined through you · 450 credits earned');
  // the app shares only https links, and the practice platform's link is http
  await page.locator('[data-share=linkedin]').click();
  await page.locator('.invite-status .failure').waitFor();

  await page.locator('.invite-link button').click();
  await app.text('.invite-status').toBe('Link copied');
  await breakCopying(app);
  await page.locator('.invite-link button').click();
  await app.text('.invite-status').toContain('Press Ctrl + C');
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toContain('?ref=friend-of-dana');
});

/**
 * Makes copying fail. The page can't replace the functions by which it calls the main process, so the call fails while
 * its message is turned into text.
 */
function breakCopying({ page }: Journey) {
  return page.evaluate(() => {
    const { stringify } = JSON;
    document.execCommand = () => false;
    JSON.stringify = (...given: [unknown]) => {
      const text = stringify(...given);
      if (text?.includes('clipboard:copy')) throw new Error('There is no clipboard');
      return text;
    };
  });
}

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { silence } from '../../practice-platform/media/sample-files.ts';
import { portrait } from '../../practice-platform/media/portraits.ts';
import { saveAs } from '../support/chooser.ts';
import { speak } from '../support/frame.ts';
import { gate, holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { openAsVisitor } from '../support/visitor.ts';
import {
  countScrolled,
  becomeSecondOwner,
  leaveScreen,
  openScreen,
  openTab,
  press,
  profileFilesWith,
} from '../support/screens.ts';

const dialog = 'dialog[open]';
const footer = '.av-footer';
const SECOND = 8000;
const wait = { timeout: 30_000 };
/** These tests have many steps, which take long on a busy machine. */
const long = { timeout: 180_000 };

const field = ({ page }: Journey, name: string) => page.locator(`.avatars [name="${name}"]`).first();
const publish = (app: Journey) => app.page.locator('[data-act=publish]').click();
const save = (app: Journey) => app.page.locator('[data-act=save]').click();

const callsAt = ({ context }: Journey, address: string) =>
  context.pages().filter((one) => one.url() === address);
async function callAt(app: Journey, address: string): Promise<Page> {
  await expect.poll(() => callsAt(app, address).length, wait).toBeGreaterThan(0);
  return callsAt(app, address)[0]!;
}

async function edit(app: Journey, name: string) {
  await openScreen(app, 'avatars');
  await press(app, `Settings: ${name}`);
}

async function pick(app: Journey, button: string, name: string, mimeType: string, buffer: Buffer) {
  const choosing = app.page.waitForEvent('filechooser');
  await press(app, button);
  await (await choosing).setFiles({ name, mimeType, buffer }, { timeout: 60_000 });
}

test('a provider key is taken once it is right, and kept nowhere', long, async () => {
  const app = await openApp();
  await app.mainView();
  await becomeSecondOwner(app);
  await openScreen(app, 'avatars');
  await app.text('.av-library .empty').toContain('No avatars yet');
  await press(app, 'Connect Tavus');
  const type = async (key: string) => {
    await app.page.locator(`${dialog} input[type=password]`).fill(key);
    await press(app, 'Connect', dialog);
  };
  for (const key of ['short', 'wrong-key-of-mine']) {
    await type(key);
    await app.text(`${dialog} .failure`).toContain('This key isn’t valid');
    await expect.poll(() => app.page.locator(`${dialog} input[type=password]`).inputValue()).toBe('');
  }
  expect(app.platform.requests('POST /api/avatars/connection')).toHaveLength(1);
  // while the key is being sent, the field can't be edited
  const slow = gate();
  app.platform.answer('POST /api/avatars/connection', { until: slow.opened, times: 1 });
  const key = app.page.locator(`${dialog} input[type=password]`);
  await key.fill('tavus-key-of-tom-4711');
  await key.press('Enter');
  await expect.poll(() => app.platform.requests('POST /api/avatars/connection').length).toBe(2);
  await expect.poll(() => key.isEditable()).toBe(false);
  slow.open();
  await app.text('.av-chip').toBe('Tavus connected');
  await app.quit();
  expect(profileFilesWith(app, 'tavus-key-of-tom-4711')).toEqual([]);
});

test(
  'an avatar is made from a starter and a ready face, published, and called in one window',
  long,
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    await openScreen(app, 'avatars');
    await press(app, 'New avatar');
    await field(app, 'template').selectOption('support');
    await expect.poll(() => field(app, 'name').inputValue()).toBe('Customer support');
    await page.locator('.av-face', { hasText: 'Carla' }).locator('img').click(wait);
    await publish(app);
    await app.text('.av-live').toContain('Ready to talk');
    const [avatar] = (await platform.area('avatars')).avatars();
    const address = `${platform.address}/avatar/${avatar!.id}`;
    await page.getByRole('button', { name: 'Start live test' }).dblclick();
    const call = await callAt(app, address);
    await expect
      .poll(() => call.locator('#greeting').innerText(), wait)
      .toBe('Hello, I am here to help. What happened?');
    expect(callsAt(app, address)).toHaveLength(1);
    await openTab(app, 'behavior');
    await field(app, 'greeting').fill('Hi!');
    await openTab(app, 'live');
    await app.text('.av-live').toContain('changes that aren’t published');

    await press(app, 'Close');
    await press(app, 'Discard', dialog);
    await press(app, 'Settings: Sonia at the counter');
    await app.text('.av-body').toContain('Rivedo speaks English only');
    await publish(app);
    await app.text('.av-live').toContain('Ready to talk');
    await press(app, 'Start live test');
    const other = (await platform.area('avatars'))
      .avatars()
      .find(({ config }) => config.engine === 'rivedo')!;
    await callAt(app, `${platform.address}/avatar/${other.id}`);
  },
);

test(
  'a part of a long recording becomes one voice, also when its answer is lost; publishing waits for it',
  long,
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    await openScreen(app, 'avatars');
    await press(app, 'New avatar');
    await field(app, 'template').selectOption('sales');
    await press(app, 'Photo');
    await pick(app, 'Upload photo', 'large.png', 'image/png', Buffer.alloc(10 * 1024 * 1024 + 1));
    await app.text(`${footer} [role=alert]`).toContain('larger than 10 MB');
    expect(platform.requests('POST /api/avatars/image')).toEqual([]);
    await pick(app, 'Upload photo', 'noa.png', 'image/png', portrait('Noa'));
    await page.locator('.av-photo').waitFor(wait);
    await page.locator('[name=rights_confirmed]').check();

    await page.getByText('Create a voice from a recording').click();
    await field(app, 'voice_draft_name').fill('Market voice');
    await pick(app, 'Choose a file', 'long.wav', 'audio/wav', silence(44 + 240 * SECOND));
    await app.text('.av-fold[data-fold=new-voice]').toContain('0:00 to 1:00: 60 seconds');
    await press(app, 'Play this part');
    await expect
      .poll(
        () =>
          page
            .locator('.av-body audio')
            .first()
            .evaluate((audio: HTMLAudioElement) => audio.currentTime),
        wait,
      )
      .toBeGreaterThan(0);
    await page.locator('[name=voice_consent]').check();
    (await platform.area('avatars')).loseNextAnswer();
    // "Create voice" first saves the avatar. The answer to that is lost, which must not lead to a second avatar. The
    // button is pressed by key, since the form may be drawn anew between a mouse button's press and its release.
    const create = () =>
      page.locator('.av-fold[data-fold=new-voice] button', { hasText: 'Create voice' }).press('Enter');
    await create();
    await app.text('.av-fold[data-fold=new-voice] .failure').not.toBe('');
    platform.answer('POST /api/avatars/{avatar}/voice', { cut: true, times: 1 });
    await create();
    await expect.poll(() => platform.requests('POST /api/avatars/{avatar}/voice').length, wait).toBe(1);
    await app.text('.av-fold[data-fold=new-voice] .failure').not.toBe('');
    (await platform.area('avatars')).loseNextAnswer();
    await create();
    await expect.poll(() => platform.requests('POST /api/avatars/{avatar}/voice').length, wait).toBe(2);
    await app.text('.av-fold[data-fold=new-voice] .failure').not.toBe('');
    await create();
    await app.text('.av-voice-state').toContain('Being prepared');
    const sent = platform
      .requests('POST /api/avatars/{avatar}/voice')
      .map(({ body }) => body as Record<string, string>);
    expect(new Set(sent.map(({ request_id }) => request_id)).size).toBe(1);
    expect(sent[0]).toMatchObject({ start_seconds: '0', end_seconds: '60' });
    expect(platform.requests('POST /api/avatars').length).toBe(1);
    await expect.poll(() => page.locator('[data-act=publish]').isDisabled()).toBe(true);
    await press(app, 'Check again');
    await app.text('.av-voice-state').toContain('Ready');
    await publish(app);
    await app.text(`${footer} .ck-ok`).toContain('Being created');
  },
);

test(
  'a setting that can’t be published opens its tab and takes the focus; nothing is sent',
  long,
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    await edit(app, 'Maya');
    const focused = () => expect.poll(() => page.evaluate('document.activeElement.name'), wait);
    await openTab(app, 'interactions');
    await page.getByLabel('Let the avatar show things').check();
    await page.getByLabel('Booking page').check();
    await field(app, 'interaction.scheduling_url').fill('http://calendly.com/maya');
    await openTab(app, 'behavior');
    await publish(app);
    await focused().toBe('interaction.scheduling_url');
    await app.text('.av-body .failure').toContain('Calendly link');
    await field(app, 'interaction.scheduling_url').fill('https://calendly.com/maya');
    await field(app, 'interaction.capture_fields.0.label').fill('Full name');
    await press(app, 'Add field');
    await expect
      .poll(() => field(app, 'interaction.capture_fields.0.label').inputValue(), wait)
      .toBe('Full name');
    await openTab(app, 'appearance');
    await publish(app);
    await focused().toBe('interaction.capture_fields.2.label');
    await press(app, 'Remove');
    await openTab(app, 'embed');
    await page.getByLabel('Websites that can show the avatar').selectOption('restricted');
    await field(app, 'allowed_origins').fill('  \n ');
    await openTab(app, 'appearance');
    await publish(app);
    await focused().toBe('allowed_origins');
    expect(platform.requests('PUT /api/avatars/{avatar}')).toEqual([]);
  },
);

const website = async (app: Journey, code: string): Promise<Page> => {
  const site = await openAsVisitor(`${app.platform.secondAddress}/practice/avatars/website`);
  await site.locator('textarea').fill(code);
  await site.getByRole('button', { name: 'Show it on this page' }).click();
  return site;
};

test('the code works twice in one page of another website, in the avatar’s language', long, async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await edit(app, 'טובה, שירות לקוחות');
  await openTab(app, 'experience');
  const label = `</script><b>"שלום"`;
  await field(app, 'experience.start_label').fill(label);
  await page.getByText('Preview', { exact: true }).click();
  const notice = await page.locator('.av-preview-start > span').last().innerText();
  await publish(app);
  await app.text('.av-live').toContain('Ready to talk');
  await openTab(app, 'embed');
  await press(app, 'Copy website code');
  await app.text('.av-share').toContain('Copied');
  const code = await page.evaluate(() => navigator.clipboard.readText());
  const site = await website(app, `${code}\n${code}`);
  const overlays = site.locator('[data-avatar-start]:visible');
  await expect.poll(() => overlays.count(), wait).toBe(2);
  await expect.poll(() => overlays.first().locator('button').innerText()).toBe(label);
  await expect.poll(() => overlays.first().locator('p').innerText()).toBe(notice);
  await expect.poll(() => site.evaluate('playerLoads')).toBe(1);
  await overlays.first().locator('button').dblclick();
  await expect.poll(() => platform.requests('POST /avatar/{avatar}/calls').length, wait).toBe(1);
  await expect.poll(() => overlays.count()).toBe(1);
});

test('the link and the component can be copied, and a landing page created', long, async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  await edit(app, 'Maya');
  await openTab(app, 'embed');
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  await press(app, 'Copy link');
  await expect.poll(copied).toMatch(/\/avatar\/avatar-1$/);
  await page
    .locator('section', { hasText: 'Code for an app you built here' })
    .last()
    .getByText('Copy')
    .click();
  await expect.poll(copied).toMatch(/^import TalkingAvatar/);
  await press(app, 'Create landing page');
  await press(app, 'Open in browser');
  const [app_] = (await platform.area('apps')).appsOf('owner-dana');
  expect(app_).toMatchObject({ name: 'Meet Maya' });
  await expect.poll(computer.opened).toEqual([`${platform.address}/apps/${app_!.id}/editor`]);
});

test('without minutes a publish leads to them; a top-up brings the new balance', long, async () => {
  const app = await sharedApp();
  const { platform } = app;
  (await platform.area('avatars')).setMinutes(0);
  await edit(app, 'Maya');
  await publish(app);
  await app.text(`${footer} [role=alert]`).toContain('You have no minutes left');
  await press(app, 'Minutes', footer);
  await app.text(dialog).toContain('50 more minutes');
  await app.page.locator(dialog).getByRole('button', { name: 'Buy' }).dblclick();
  await app.text(dialog).toContain('Continue in your browser');
  expect(platform.requests('POST /api/avatars/minutes/checkout')).toHaveLength(1);
  expect(platform.finishErrand('checkout')).toBe(true);
  await press(app, 'Close', dialog);
  await app.text('.av-chip').toBe('50 min left');
  await publish(app);
  await app.text('.av-live').toContain('Ready to talk');
});

test(
  'unsaved changes outlive a pause, a refusal and a look elsewhere; a newer version is the owner’s choice',
  long,
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    const avatars = await platform.area('avatars');
    await edit(app, 'Maya');
    await openTab(app, 'behavior');
    const greeting = field(app, 'greeting');
    await greeting.fill('Half a greeting');
    await page.locator('[data-act=pause]').click();
    await page.locator('[data-act=pause]').waitFor({ state: 'detached' });
    await expect.poll(() => greeting.inputValue()).toBe('Half a greeting');
    platform.answer('PUT /api/avatars/{avatar}', { status: 409, body: { detail: 'avatar_busy' }, times: 1 });
    await save(app);
    await app.text(`${footer} [role=alert]`).toContain('being updated');
    await openScreen(app, 'ideas');
    await leaveScreen(app);
    await openScreen(app, 'avatars');
    await expect.poll(() => greeting.inputValue()).toBe('Half a greeting');
    await speak(app, 'he');
    await app.text('.av-head').toContain('שינויים שלא נשמרו');
    await expect.poll(() => greeting.inputValue()).toBe('Half a greeting');
    await speak(app, 'en');
    await app.text('.av-head').toContain('Unsaved changes');

    avatars.saveElsewhere('Maya', { knowledge: 'Closed today' });
    await save(app);
    await app.text(`${footer} .ck-ok`).toContain('Saved');
    expect(avatars.avatars()[0]?.config).toMatchObject({
      ...{ greeting: 'Half a greeting', knowledge: 'Closed today' },
      website_theme: { accent: 'rye', corners: 12 },
    });
    // the platform refused the save above at first, so the app may still read the avatars again. The owner types before
    // the website changes the greeting: a field without unsaved text would just show the website's
    await greeting.fill('Mine');
    avatars.saveElsewhere('Maya', { greeting: 'From the website' });
    await save(app);
    await press(app, 'Use the newer version');
    await expect.poll(() => greeting.inputValue()).toBe('From the website');
  },
);

test('the review tab tells the differences, restores, checks and copies', long, async () => {
  const app = await sharedApp();
  const { page } = app;
  await edit(app, 'טובה, שירות לקוחות');
  const readHistory = holdNext(app, 'GET /api/avatars/{avatar}/config-history');
  await openTab(app, 'review');
  await page.getByText('Duplicate', { exact: true }).click();
  const name = page.getByLabel('Name of the copy');
  await name.fill('Tova');
  await name.press('Home');
  readHistory();
  await page.locator('.av-body ol').waitFor({ state: 'attached' });
  await page.keyboard.type('Second ');
  await expect.poll(() => name.inputValue()).toBe('Second Tova');
  await app.texts('.av-body .av-bullets li').toEqual(['Greeting']);
  await press(app, 'Restore the published settings');
  await app.text('.av-body').toContain('No differences.');
  await press(app, 'Check settings');
  await app.text('.av-body').toContain('Everything is ready to publish.');
  await page.getByText('History').click();
  await app.text('.av-body ol').toContain('Published');
  await press(app, 'Create copy');
  await app.text('.av-head').toContain('Second Tova');

  await openTab(app, 'review');
  const failCheck = holdNext(app, 'POST /api/avatars/readiness', { status: 500 });
  await press(app, 'Check settings');
  await press(app, 'Close', '.av-head');
  await press(app, 'Settings: Maya');
  await app.text('.av-head').toContain('Maya');
  failCheck();
  await page.waitForTimeout(300); // the late answer is about the other avatar
  await expect.poll(() => page.locator('.av-footer [role=alert]').count()).toBe(0);
});

test('what visitors left is found, answered, and saved as a file', long, async () => {
  const app = await sharedApp();
  const { page, platform, computer } = app;
  const avatars = await platform.area('avatars');
  avatars.reportInPart(true);
  await openScreen(app, 'avatars');
  const maya = page.locator('.av-card').first();
  await expect.poll(() => maya.innerText(), wait).toContain('≥ 64');
  await maya.getByRole('button', { name: 'Conversations' }).click();
  await page.locator('.av-work .av-line', { hasText: 'Ended' }).nth(1).getByRole('button').click();
  await page.getByLabel('Search in this conversation').fill('thank');
  await expect.poll(() => page.locator('.av-turns li').count(), wait).toBe(1);
  const saved = async (button: string, name: string) => {
    const path = join(computer.home, name);
    await press(app, button);
    expect(await saveAs(app, path)).toBe(name);
    await expect.poll(() => existsSync(path) && readFileSync(path, 'utf8'), wait).toBeTruthy();
    return readFileSync(path, 'utf8');
  };
  expect(await saved('Save as text', 'conversation-call-0-3.txt')).toContain('Visitor (');
  const { conversation } = JSON.parse(await saved('Save as JSON', 'conversation-call-0-3.json'));
  expect(conversation.id).toBe('call-0-3');

  await press(app, 'Requests', '.av-work');
  await press(app, 'Mark as handled', '.av-work');
  await expect.poll(() => page.locator('.av-work').getByText('Mark as handled').count(), wait).toBe(0);
  await press(app, 'Show older requests', '.av-work');
  const requests = page.locator('.av-work li.ns-card');
  await expect.poll(() => countScrolled(requests), wait).toBeGreaterThan(50);

  await press(app, 'Cases', '.av-work');
  await page.getByLabel('Search cases').fill('call back with a price');
  expect((await saved('Export (1)', 'avatar-requests-30d.csv')).split('\r\n')).toHaveLength(2);
  await page.locator('.av-case-head').click();
  const note = page.locator('.av-review textarea');
  await note.fill('Called. She orders on Monday.');
  await app.text('.av-library').toContain('Unsaved case notes (1)');
  avatars.reviewElsewhere('Maya', 'call-0-4', 'Somebody else was faster');
  await press(app, 'Save', '.av-review');
  await app.text('.av-review').toContain('Somebody else was faster');
  await press(app, 'Keep my changes', '.av-review');
  await press(app, 'Save', '.av-review');
  await app.text('.av-review').toContain('Saved');
  expect(avatars.avatars()[0]?.calls[3]?.review.note).toBe('Called. She orders on Monday.');
});

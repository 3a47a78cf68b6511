// What the owner sends to many people: campaigns, scheduled messages, templates and reports.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveAs } from '../support/chooser.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { countScrolled, openScreen, openTab, press, returnToWindow } from '../support/screens.ts';

const WORKS = { timeout: 30_000 };
const rowOf = (app: Journey, text: string) =>
  app.page.locator('#embed-host tbody tr:visible', { hasText: text });
const toast = (app: Journey) => app.texts('.ns-toast');
const alert = (app: Journey) => app.text('#embed-host [role=alert]:visible');

async function openAudience(app: Journey, path?: string) {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  return openScreen(app, 'outreach', path);
}

test('campaigns and drafts are found and filed, and outlive their folder; a paused one is resumed and reported', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openAudience(app, '/audiences/settings');
  await openTab(app, 'reports');
  // slow, since it is the first request to a new practice platform
  await box.getByLabel('Email addresses').waitFor(WORKS);
  await box.getByLabel('Email addresses').fill('dana@practice.example, dana@practice.example;rita@x.example');
  await press(app, 'Save');
  await box.getByText('Recipients saved').waitFor();

  await openAudience(app, '/audiences/campaigns');
  await rowOf(app, 'Which cake for spring?').waitFor();
  /** Chooses the folder "Spring" in the select with this label, which lists all folders only once it has the focus. */
  async function chooseFolder(label: string) {
    const select = box.getByLabel(label, { exact: true });
    await select.focus();
    await select.selectOption({ label: 'Spring' });
  }
  // the change fails after the owner has scrolled on: the list stays there, though the select gets the focus again
  const filed = box.getByLabel('Folder for Which cake for spring?');
  await expect.poll(() => filed.isEnabled()).toBe(true); // the folders may come after the campaigns
  await filed.focus();
  const fail = holdNext(app, 'PATCH /api/audience/campaign-library/{kind}/{id}/folder', { status: 500 });
  await filed.selectOption({ label: 'Holidays' });
  await box.locator('tbody tr:visible').last().scrollIntoViewIfNeeded();
  fail();
  const isFocusedAbove = () =>
    filed.evaluate((field) => field === document.activeElement && field.getBoundingClientRect().bottom < 0);
  await expect.poll(isFocusedAbove).toBe(true);
  const toldAt = await box.locator('.failure.web-told').evaluate((line) => line.getBoundingClientRect().top);
  expect(toldAt).toBeGreaterThan(0);
  await box.getByLabel('Status', { exact: true }).selectOption('paused');
  await expect.poll(() => box.locator('tbody tr:visible').count()).toBe(2);
  await press(app, 'Check connection and resume');
  await page.locator('dialog[open]').getByText('People who still get it: 32').waitFor();
  expect(platform.requests('POST /api/audience/campaigns/{campaign}/run')).toHaveLength(0);
  (await platform.area('audience')).dropNextAnswer();
  await press(app, 'Resume', 'dialog[open]');
  await rowOf(app, 'Friday pickup reminder').waitFor({ state: 'detached' });
  // the answer was lost, but the list of campaigns shows that the campaign was resumed
  await expect.poll(() => box.locator('.failure:visible').count()).toBe(0);
  await press(app, 'New folder');
  await page.locator('dialog[open]').getByLabel('Folder name').fill('Spring');
  await page.keyboard.press('Enter');
  await page.locator('dialog').waitFor({ state: 'detached' });
  await chooseFolder('Folder for Lunch menu');

  await press(app, 'Drafts');
  const search = box.getByRole('searchbox');
  await search.fill('challah');
  await page.keyboard.press('Enter');
  await chooseFolder('Folder for Holiday challah, draft 1');
  await search.fill('');
  await box.getByLabel('Campaign folders').selectOption({ label: 'Spring · 1' });
  await expect.poll(() => box.locator('tbody tr:visible').count()).toBe(1);
  await press(app, 'Manage folder');
  await press(app, 'Remove folder only', 'dialog[open]');
  await app.text('.web-pager').toContain('1–50 of 60');
  await press(app, 'Campaigns');
  await rowOf(app, 'Lunch menu').waitFor();
  // the largest first: each of two quick clicks counts
  await box.getByRole('button', { name: 'Total', exact: true }).dblclick();
  await expect.poll(() => box.locator('th[aria-sort=descending]').innerText()).toBe('Total');

  const sent = rowOf(app, 'Friday pickup reminder').getByText('Sent', { exact: true });
  await expect
    .poll(async () => {
      await search.fill('pickup');
      await page.keyboard.press('Enter');
      await search.fill('');
      return sent.count();
    }, WORKS)
    .toBe(1);
  await openAudience(app, '/audiences/settings');
  await box.getByText('Sent reports').click();
  await expect
    .poll(async () => {
      await press(app, 'Refresh', '#embed-host details[open]');
      return box.locator('.aud-timeline li', { hasText: 'Friday pickup reminder' }).allInnerTexts();
    }, WORKS)
    .toEqual([expect.stringContaining('+15550123'), expect.anything(), expect.anything()]);
});

test('an opened campaign shows whom it reached, what they were sent and why others weren’t; inbox and profile lead to it', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, '/audiences/conversations?conversation=conversation-1');
  await box.locator('.aud-thread').getByRole('button', { name: 'Details' }).first().click();
  await press(app, 'Open campaign', 'dialog[open]');
  const heading = box.locator('.aud-profile h2:visible');
  await expect.poll(() => heading.innerText()).toBe('Holiday challah');
  await box.getByText('The number isn’t on WhatsApp').first().waitFor();
  await press(app, 'Message copy');
  await box.getByText('Snapshot saved before the send attempt; not a delivery receipt.').waitFor();
  await box.getByText(/^Hi .*,\s*Our holiday challah is back/).waitFor();

  await openAudience(app, '/audiences/campaigns?campaign=campaign-running-test');
  await box.getByText('Test in progress — the remaining audience waits for the observation window').waitFor();
  await openAudience(app, '/audiences/campaigns?campaign=campaign-2');
  await box.getByText('Version B selected').waitFor();
  await press(app, 'Back');
  await rowOf(app, 'Which cake for spring?').waitFor();
  const links = box.locator('tbody tr:visible .web-link');
  await expect.poll(() => countScrolled(links)).toBe(50); // scrolling to the end loads more rows
  const lowest = links.last();
  await lowest.hover(); // scrolls to the row, as an owner does before pressing it
  await lowest.click();
  await press(app, 'Back');
  // the list is scrolled as far as before, and the same row has the focus
  await lowest.and(box.locator(':focus')).waitFor(WORKS);
  await expect
    .poll(() => lowest.evaluate((row) => row.getBoundingClientRect().bottom < innerHeight))
    .toBe(true);

  await openAudience(app, '/audiences/contacts');
  await box
    .getByRole('button', { name: /^Sent: [1-9]/ })
    .first()
    .click();
  const event = box.locator('.aud-timeline .web-link').first();
  const name = await event.innerText();
  await event.click();
  await expect.poll(() => heading.innerText()).toBe(name);
});

test('a list that was made longer stays so when the owner comes back to the window', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openAudience(app, '/audiences/scheduled');
  const drafts = box.locator('summary', { hasText: 'Drafts' });
  await drafts.getByText('50+').click();
  await press(app, 'More drafts');
  const count = () => expect.poll(() => drafts.innerText());
  await count().toMatch(/60$/);
  const reads = () => platform.requests('GET /api/audience/campaign-drafts').length;
  const before = reads();
  await returnToWindow(app);
  await expect.poll(reads).toBe(before + 2);
  await count().toMatch(/60$/);
});

test('a planned send reads as the clock of its zone; it is paused, resumed and canceled, and never leaves then', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const audience = await platform.area('audience');
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setTimezoneOverride', { timezoneId: 'America/New_York' });
  const box = await openAudience(app, '/audiences/scheduled');
  const send = rowOf(app, 'Good morning, Haifa');
  await send.getByText('9:00 AM').waitFor();
  const act = async (name: string) => {
    await press(app, 'More actions: Good morning, Haifa');
    await press(app, name, '.web-popover:popover-open');
  };
  audience.changeSend('campaign-morning');
  await act('Pause');
  await alert(app).toBe('This send was changed elsewhere. Check it and try again.');
  await act('Pause');
  await send.getByText('Paused').waitFor();
  platform.answer('PATCH /api/audience/campaigns/{id}/schedule', { lost: true, times: 1 });
  await act('Resume');
  await box.getByText('Changes saved.').waitFor();
  await send.getByText('Scheduled').waitFor();
  await act('Cancel send');
  await press(app, 'Back');
  await act('Cancel send');
  await press(app, 'Confirm cancellation');
  await send.waitFor({ state: 'detached' });
  audience.bringForward('campaign-morning');
  await box.getByLabel('Include past sends').check();
  await send.getByText('Canceled').waitFor();
  await devtools.send('Emulation.setTimezoneOverride', { timezoneId: '' });
});

test('a template is written, checked, submitted and approved, or rejected with the reason; each account has its own', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openAudience(app, '/audiences/templates');
  await rowOf(app, 'weekly news').getByText('English +1 more').waitFor();
  await press(app, 'New template');
  const text = box.getByRole('textbox', { name: 'Message', exact: true });
  await box.getByLabel('Name', { exact: true }).fill('Spring Bread');
  await text.fill('Spring bread, guaranteed.');
  await press(app, 'Back');
  await press(app, 'Keep editing', 'dialog[open]');
  await box.getByText('Header, footer and buttons').click();
  const buttons = box.getByLabel('Buttons (JSON)');
  await buttons.fill('{}');
  await press(app, 'Submit to WhatsApp');
  await toast(app).toContain('The buttons have to be a list: […]');
  await buttons.fill('[');
  await press(app, 'Check');
  await expect
    .poll(() => page.locator('.ns-toast').last().innerText())
    .toMatch(/^The buttons aren’t valid JSON/);
  expect(platform.requests('POST /api/audience/templates/preview')).toHaveLength(0);
  await buttons.fill('[]');
  const check = 'POST /api/audience/templates/preview';
  let answer = () => {};
  platform.answer(check, { until: new Promise<void>((resolve) => (answer = resolve)), times: 1 });
  await press(app, 'Check');
  await expect.poll(() => platform.requests(check).length).toBe(1);
  await text.fill('Spring bread, guaranteed, every day.');
  answer();
  await box.getByText('Valid', { exact: true }).waitFor();
  await expect.poll(() => box.getByLabel('Name', { exact: true }).inputValue()).toBe('spring_bread');
  await expect.poll(() => text.inputValue()).toBe('Spring bread, guaranteed, every day.');

  const judged = async (sentence: string) =>
    expect
      .poll(async () => {
        const refresh = box.getByRole('button', { name: 'Refresh', exact: true });
        if (await refresh.count()) await refresh.click().catch(() => {});
        return box.getByText(sentence).count();
      }, WORKS)
      .toBeGreaterThan(0);
  await press(app, 'Submit to WhatsApp');
  await box.getByText('WhatsApp is checking this template.').waitFor();
  await expect.poll(() => text.isDisabled()).toBe(true);
  await judged('The message promises a result.');
  await text.fill('Spring bread from Monday on.');
  await press(app, 'Submit new version');
  await box.getByText('WhatsApp is checking this template.').waitFor();
  await expect
    .poll(async () => {
      const refresh = box.getByRole('button', { name: 'Refresh', exact: true });
      if (await refresh.count()) await refresh.click().catch(() => {});
      return text.isEnabled();
    }, WORKS)
    .toBe(true);
  await expect.poll(() => text.inputValue()).toBe('Spring bread from Monday on.');
  await press(app, 'Back');
  await rowOf(app, 'spring bread').getByText('Approved').waitFor();

  // a new version of a template keeps its picture
  await press(app, 'olive bread');
  await text.fill('Our olive bread is here.');
  await press(app, 'Submit new version');
  await box.getByText('WhatsApp is checking this template.').waitFor();
  const { body } = platform.requests('POST /api/audience/templates/official/edit').at(-1)!;
  expect(body).toMatchObject({
    header_format: 'IMAGE',
    components: [{ type: 'HEADER', format: 'IMAGE', example: { header_url: [expect.any(String)] } }, {}, {}],
  });
  await press(app, 'Back');

  // the owner opens another template while the copy is being made, and that one stays open
  const copy = 'POST /api/audience/templates/local';
  platform.answer(copy, { until: new Promise<void>((resolve) => (answer = resolve)), times: 1 });
  await press(app, 'voucher');
  await press(app, 'Duplicate');
  await expect.poll(() => platform.requests(copy).length).toBe(1);
  await press(app, 'Back');
  await press(app, 'price list');
  answer();
  await toast(app).toContain('Copy saved as a draft');
  await expect.poll(() => box.getByLabel('Name', { exact: true }).inputValue()).toBe('price_list');
  await press(app, 'Back');
  await rowOf(app, 'voucher copy').waitFor();

  await press(app, 'Delete · weekly news');
  await box.getByText('It’s deleted in all languages.').waitFor();
  await press(app, 'Delete', '#embed-host .aud-ask');
  await rowOf(app, 'weekly news').waitFor({ state: 'detached' });
  await box.getByText('WhatsApp account', { exact: true }).click();
  await box.getByLabel('Templates of').selectOption({ label: '+1 555 0142' });
  await rowOf(app, 'weekly news').getByText('this week’s catering menu').waitFor();
  await expect.poll(() => rowOf(app, 'olive bread').count()).toBe(0);
  await press(app, 'Load templates from WhatsApp');
  await rowOf(app, 'weekly news').waitFor();
  await expect.poll(() => rowOf(app, 'olive bread').count()).toBe(0);
});

test('the overview agrees with a campaign; a link leads to its clicks, and the saved page holds no formula', async () => {
  const app = await sharedApp();
  const { page, computer } = app;
  const box = await openAudience(app, '/audiences/analytics');
  const cell = (column: string) => rowOf(app, 'Holiday challah').first().locator(`[data-column=${column}]`);
  const [messages, failed] = [await cell('messages').innerText(), await cell('failed').innerText()];
  await openAudience(app, '/audiences/campaigns?campaign=campaign-1');
  await app.texts('#embed-host .aud-metrics:visible strong').toEqual([messages, expect.any(String), failed]);

  await openAudience(app, '/audiences/analytics');
  await box.getByLabel('From').fill('2020-01-01');
  await alert(app).toBe('Choose a valid range of up to one year.');
  const show = (name: string) => press(app, name);
  for (const report of [
    'Event log',
    'Flow performance',
    'Goals',
    'Audience growth',
    'Purchases & conversions',
  ]) {
    await show(report);
    await box.locator('tbody tr:visible').first().waitFor(WORKS);
  }
  await box.locator('.aud-money', { hasText: 'USD' }).waitFor();
  await show('Links');
  await rowOf(app, 'https://bakery.example/חלות').first().getByRole('button').click();
  await box.getByRole('button', { name: 'Clear URL filter' }).waitFor();
  await box.locator('tbody tr:visible').first().waitFor(WORKS);
  await expect
    .poll(async () => new Set(await box.locator('tbody [data-column=event_type]:visible').allInnerTexts()))
    .toEqual(new Set(['Click']));
  const start = new Date(Date.now() - 300 * 86_400_000).toISOString().slice(0, 10);
  await box.getByLabel('From').fill(start);
  await press(app, 'Clear URL filter');
  await box.getByLabel('Channel', { exact: true }).selectOption('');
  const path = join(computer.home, 'clicks.csv');
  const written = async () => {
    await press(app, 'Export page to CSV');
    expect(await saveAs(app, path)).toMatch(/^marketing-events-.*-page-\d+\.csv$/);
    await expect.poll(() => readFileSync(path, 'utf8').length, WORKS).toBeGreaterThan(1000);
    return readFileSync(path, 'utf8');
  };
  const file = await written();
  expect(file.startsWith('\ufeff"')).toBe(true);
  expect(file).toContain('חלות');
  expect(file).not.toMatch(/(^|,)"?=/m);
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(0);
});

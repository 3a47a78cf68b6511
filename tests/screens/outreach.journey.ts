import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { workbook } from '../../practice-platform/documents/office-files.ts';
import { saveAs } from '../support/chooser.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { becomeSecondOwner, openScreen, openTab, press, returnToWindow } from '../support/screens.ts';

const LISTS = '/audiences/lists';
const CONTACTS = '/audiences/contacts';
const INBOX = '/audiences/conversations';
const POLLED = { timeout: 25_000 };

const inDialog = (app: Journey, name: string) => press(app, name, 'dialog[open]');
const toast = (app: Journey) => app.texts('.ns-toast');
const rowOf = (app: Journey, text: string) =>
  app.page.locator('#embed-host tbody tr:visible', { hasText: text });
const alert = (app: Journey) => app.text('#embed-host [role=alert]:visible, dialog[open] [role=alert]');

async function openAudience(app: Journey, path: string) {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  return openScreen(app, 'outreach', path);
}

const sheet = (...rows: string[][]) => ({
  name: 'Customers.xlsx',
  mimeType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  buffer: workbook.file({ Customers: workbook.rows(rows) }),
});

test('a first list comes from a spreadsheet, and says what came in; one with nothing usable fills the same list later', async () => {
  const app = await sharedApp();
  await becomeSecondOwner(app);
  const box = await openAudience(app, LISTS);
  const { page, platform } = app;
  await press(app, 'New list');
  await box.getByLabel('New list name').fill('Friday');
  await press(app, 'Bring in new contacts');
  const choose = async (file: ReturnType<typeof sheet>) => {
    const chooser = page.waitForEvent('filechooser');
    await press(app, 'Choose a file');
    await (await chooser).setFiles(file);
  };
  await choose(sheet(['Name', 'Phone'], ['Nobody', '']));
  await press(app, 'Create and open list');
  await alert(app).toBe('No contacts were added. Check the file or text and retry.');
  await choose(
    sheet(
      ['Name', 'Phone', 'Email'],
      ['נועה כהן', '+972501234567', ''],
      ['Lena', '', 'lena@x.example'],
      ['Tom', '', ''],
    ),
  );
  await press(app, 'Create and open list');
  await toast(app).toContain('2 contacts added. 1 row skipped.');
  await rowOf(app, 'נועה כהן').waitFor();
  expect(platform.requests('POST /api/audience/lists')).toHaveLength(1);
  await expect
    .poll(() => box.getByLabel('List', { exact: true }).locator('option:checked').innerText())
    .toBe('Friday');

  await press(app, 'Add contact');
  await page.locator('dialog[open]').getByLabel('Full name').fill('Nobody');
  await inDialog(app, 'Add');
  await alert(app).toBe('Enter an email address or a phone number.');
  const email = page.locator('dialog[open]').getByLabel('Email');
  await email.fill('yael@x.example');
  // the form is locked: text typed while it saves would be lost, or show up in the form of the next contact
  let answer = () => {};
  platform.answer('POST /api/audience/contacts', {
    ...{ status: 500, until: new Promise<void>((resolve) => (answer = resolve)), times: 1 },
  });
  await page.keyboard.press('Enter');
  await expect
    .poll(() => page.locator('dialog[open]').getByLabel('WhatsApp number').isEditable())
    .toBe(false);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  answer();
  await alert(app).toBe('That didn’t work. Try again.');
  await expect.poll(() => email.evaluate((field) => field === document.activeElement)).toBe(true);
  await inDialog(app, 'Add');
  await rowOf(app, 'yael@x.example').waitFor();

  await openAudience(app, LISTS);
  await press(app, 'New list');
  await box.getByLabel('New list name').fill(' friday ');
  await alert(app).toContain('A list with this name already exists.');
  await press(app, 'Empty list for later');
  await expect.poll(() => box.getByRole('button', { name: 'Create and open list' }).isDisabled()).toBe(true);
});

test('a list holds exactly those that were counted, and archiving it asks once and keeps its contacts', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, LISTS);
  const { page, platform } = app;
  const estimate = box.locator('.aud-estimate strong');
  const countOf = async () => Number((await estimate.innerText()).replace(/\D/g, ''));
  await press(app, 'New list');
  await box.getByLabel('New list name').fill('Loyal');
  await expect.poll(countOf).toBe(5000);
  const tags = box.getByRole('combobox', { name: 'Any of these tags' });
  await tags.click();
  await page.keyboard.type('vi');
  // this Enter only ends a word of an input method, as for Japanese, and chooses no tag
  await tags.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await expect.poll(() => tags.inputValue()).toBe('vi');
  await page.keyboard.press('Enter');
  await expect.poll(countOf).toBeLessThan(1000);
  const tagged = await countOf();
  await press(app, 'Add activity condition');
  await box.getByLabel('Observed activity').selectOption('delivered');
  await box.getByLabel('From', { exact: true }).fill('2020-01-01');
  await expect.poll(async () => (await estimate.count()) && (await countOf()) < tagged).toBe(true);
  const active = await countOf();
  await box.getByText('Filter by score or numeric field').click();
  await box.getByLabel('Custom field name').fill('lead_score');
  await box.getByLabel('Minimum', { exact: true }).fill('50');
  await press(app, 'Add numeric condition');
  await expect.poll(async () => (await estimate.count()) && (await countOf()) < active).toBe(true);
  const count = await countOf();
  await press(app, 'Create and open list');
  await toast(app).toContain(`List created with ${count} contacts.`);
  await app.text('#embed-host .web-toolbar [role=status]').toBe(`Contacts: ${count}`);

  await openAudience(app, LISTS);
  await rowOf(app, 'Loyal').getByRole('button', { name: 'Archive' }).dblclick();
  await app.texts('dialog[open] h2').toEqual(['Archive “Loyal”?']);
  await inDialog(app, 'Archive list');
  await rowOf(app, 'Loyal').waitFor({ state: 'detached' });
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(0);
  expect(platform.requests('DELETE /api/audience/lists/{list}')).toHaveLength(1);
  await openAudience(app, CONTACTS);
  await app.text('#embed-host .web-toolbar [role=status]').toBe('Contacts: 5,000');
});

test('contacts are searched, sorted and paged, chosen columns stay, and a count opens the profile with its reports', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, CONTACTS);
  const { page } = app;
  const firstName = () => app.text('#embed-host tbody tr:first-child [data-column=name]');
  await box.getByRole('button', { name: 'Name', exact: true }).click();
  await firstName().toMatch(/^Aisha/);
  await press(app, 'Next');
  await app.text('.web-pager').toContain('51–100 of 5,000');
  await box.getByRole('searchbox').fill('priya');
  await page.keyboard.press('Enter');
  await app.texts('#embed-host tbody [data-column=name]').toEqual(['Priya Nair']);

  // the focus is in the opened box at once, so that no key of a quick owner is lost
  const focusedAt = (button: HTMLElement) => (
    button.click(),
    !!document.activeElement?.closest('.web-popover')
  );
  expect(await box.getByRole('button', { name: 'Columns', exact: true }).evaluate(focusedAt)).toBe(true);
  await page.locator('.web-popover').getByLabel('Failed sends').click(); // ticked only once the platform has saved it
  await app.text('.web-popover [role=status]').toBe('Saved to your account');
  await page.keyboard.press('Escape');
  await press(app, 'Cards');
  await press(app, 'Refresh', '#embed-pane');
  await openAudience(app, CONTACTS);
  await box.locator('.web-card', { hasText: 'Failed sends' }).first().waitFor();
  await press(app, 'Table');
  await box.getByRole('columnheader', { name: 'Failed sends' }).waitFor();

  await box
    .getByRole('button', { name: /^Sent: [1-9]/ })
    .first()
    .click();
  await box.getByRole('button', { name: 'PDF' }).waitFor();
  await expect.poll(() => box.getByLabel('Activity type').inputValue()).toBe('sent');
  for (const [name, file, start] of [
    ['PDF', 'report.pdf', '%PDF'],
    ['Excel', 'report.xlsx', 'PK'],
    ['HTML', 'report.html', '<!doctype html>'],
  ] as const) {
    await press(app, name);
    const path = join(app.computer.home, file);
    expect(await saveAs(app, path)).toMatch(/^contact-activity\./);
    await expect.poll(() => readFileSync(path, 'latin1').slice(0, start.length)).toBe(start);
  }
});

test('what a customer writes appears by itself, and a reply whose answer was lost reaches them once', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, `${INBOX}?conversation=conversation-2`);
  const { page, platform } = app;
  const audience = await platform.area('audience');
  const thread = box.locator('.aud-thread');
  const scroll = thread.locator('.aud-scroll');
  await thread.getByAltText('Like this one, please').waitFor();
  await thread.getByText('Media is unavailable. It may have expired on WhatsApp.').waitFor();
  const kinds = ['audio', 'video', 'text=Order for Friday.pdf', 'text=12 Olive Street', 'text=Hana Berger'];
  for (const kind of kinds) await thread.locator(kind).waitFor();

  // loading older messages leaves the topmost visible one in its place
  await scroll.evaluate((element) => element.scrollTo(0, -element.scrollHeight));
  const top = thread.locator('li').first();
  const text = await top.getAttribute('data-message');
  const before = (await top.boundingBox())!.y;
  await press(app, 'Earlier messages');
  await expect.poll(() => thread.locator('li').count()).toBe(200);
  const after = (await thread.locator(`li[data-message="${text}"]`).boundingBox())!.y;
  expect(Math.abs(after - before)).toBeLessThan(60);

  const reply = thread.getByLabel('Message to contact');
  await reply.fill('We keep it for you');
  audience.dropNextAnswer();
  await press(app, 'Send');
  await alert(app).toContain('No answer came.');
  await expect.poll(() => reply.inputValue()).toBe('We keep it for you');
  await press(app, 'Send');
  await expect.poll(() => reply.inputValue()).toBe('');
  const sent = thread.locator('li.own', { hasText: 'We keep it for you' });
  await sent.getByText('Read', { exact: true }).waitFor(POLLED);
  await expect.poll(() => sent.count()).toBe(1);

  audience.customerWrites({ text: 'Great, on my way!' }, 'conversation-2');
  await thread.getByText('Great, on my way!').waitFor(POLLED);

  audience.closeReplyWindow('conversation-1');
  await openAudience(app, `${INBOX}?conversation=conversation-1`);
  await thread.getByText('Reply window closed').waitFor();
  await expect.poll(() => reply.isDisabled()).toBe(true);
  await press(app, 'Send Flow');
  await thread.getByLabel('Choose a Flow').selectOption({ label: 'Send the menu' });
  await press(app, 'Start Flow for contact');
  await thread.getByText('Flow started for this contact only.').waitFor();
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(0);
});

test('a rule adds whoever writes "menu" to a list, and STOP shows in inbox, contact and consent', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, '/audiences/settings');
  const { page, platform } = app;
  const audience = await platform.area('audience');
  await openTab(app, 'replies');
  await press(app, 'New rule');
  const form = page.locator('dialog[open]');
  await form.getByLabel('Rule name').fill('Menu');
  await form.getByLabel('Words or phrases').fill('menu');
  await inDialog(app, 'Save rule');
  await alert(app).toBe('Choose what happens.');
  await form.getByLabel(/^Action(?! target)/).selectOption('add_to_list');
  await inDialog(app, 'Save rule');
  await alert(app).toBe('Choose a target for the action.');
  await form.getByLabel('Action target').selectOption({ label: 'Spring tasting' });
  await inDialog(app, 'Save rule');
  await rowOf(app, 'Menu').first().waitFor();
  audience.customerWrites({ text: 'Menu' }, 'conversation-3');
  audience.customerWrites({ text: 'stop' }, 'conversation-4');
  await box.getByText('Rule and opt-out history').click();
  await press(app, 'Refresh');
  await rowOf(app, 'Added to list').filter({ hasText: 'Menu' }).waitFor();

  await openAudience(app, `${INBOX}?conversation=conversation-4`);
  await box.locator('.aud-thread header').getByText('Unsubscribed').waitFor();
  await box.getByText('This contact opted out of WhatsApp messages.').waitFor();
  await expect.poll(() => box.getByRole('button', { name: 'Send Flow' }).isDisabled()).toBe(true);
  const phone = await box.locator('.aud-thread header .web-ltr').innerText();
  await openAudience(app, CONTACTS);
  await box.getByRole('searchbox').fill(phone);
  await page.keyboard.press('Enter');
  await app.texts('#embed-host tbody [data-column=status]').toEqual(['Unsubscribed']);
  await openAudience(app, '/audiences/permissions');
  await box.getByRole('searchbox').fill(phone);
  await expect.poll(() => box.locator('tbody tr:visible').count()).toBe(1);
  await press(app, 'History');
  const change = rowOf(app, 'WhatsApp opt-out');
  await change.getByText('Recipient WhatsApp request').waitFor();
  await change.getByText(phone).waitFor();
});

test('a number connected elsewhere appears, a refused change leaves its switch, and a lost save is in the log once', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, '/audiences/settings');
  const { page, platform } = app;
  const audience = await platform.area('audience');
  await box.getByText('יש לאמת את פרטי העסק').waitFor();
  await box.getByRole('button', { name: 'Edit name and description' }).last().click();
  await box.getByLabel('Name', { exact: true }).fill('Catering');
  await press(app, 'Save');
  await box.getByRole('heading', { name: 'Catering' }).waitFor();
  audience.connectNumber();
  await returnToWindow(app);
  await app.text('#embed-host [role=tabpanel]').toContain('4 numbers in 3 business accounts');
  await openTab(app, 'replies');
  await press(app, 'New rule');
  const numbers = page.locator('dialog[open]').getByLabel('Receiving number').locator('option');
  await expect.poll(() => numbers.count()).toBe(5);
  await inDialog(app, 'Cancel edit');

  await openTab(app, 'general');
  const sending = box.getByRole('switch', { name: 'Send marketing messages' });
  platform.answer('PUT /api/audience/settings', {
    status: 409,
    body: { detail: 'A campaign is being sent' },
    times: 1,
  });
  await sending.click();
  await toast(app).toContain('A campaign is being sent');
  await expect.poll(() => sending.isChecked()).toBe(true);
  await sending.click();
  await expect.poll(() => sending.isChecked()).toBe(false);
  const automation = box.getByRole('switch', { name: 'Remind quiet customers' });
  await automation.click();
  await expect.poll(() => automation.isChecked()).toBe(true);

  await openAudience(app, LISTS);
  await press(app, 'New list');
  await box.getByLabel('New list name').fill('Lost');
  await press(app, 'Empty list for later');
  const comeBack = platform.goAway();
  await press(app, 'Create and open list');
  await app
    .text('.aud-builder .failure')
    .toBe('No answer came. This may have been done, so check before you try again.');
  await expect.poll(() => box.getByLabel('New list name').inputValue()).toBe('Lost');
  comeBack();
  await openAudience(app, '/audiences/settings');
  await openTab(app, 'activity');
  await box.getByLabel('Outcome').selectOption('client_reported');
  await expect
    .poll(async () => {
      await press(app, 'Refresh');
      return rowOf(app, 'audience.post').count();
    })
    .toBe(1);
});

test('a language is found by its English name too', async () => {
  const app = await sharedApp();
  const box = await openAudience(app, LISTS);
  await box.getByRole('button', { name: /: English$/ }).click();
  await app.page.getByRole('searchbox', { name: 'Search language...' }).fill('portuguese');
  await app.texts('.aud-languages li').toEqual(['Português (Brasil)']);
  await app.page.keyboard.press('Escape');
});

import { expect, test } from 'vitest';
import { openAgent } from '../support/chat.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { reloadPage, switchTo } from '../support/sidebar.ts';
import { mailRow } from './team-panels.ts';
import { openPanel, press } from '../support/work-panels.ts';

const badge = '#btn-mail-entry .waiting-count';
const sends = 'POST /api/agents/{agent}/mailbox/send';

async function openMailbox() {
  const app = await sharedApp();
  const { page } = app;
  await page.setViewportSize({ width: 1440, height: 900 });
  await app.text(badge).toBe('5');
  const body = await openPanel(app, 'btn-mailbox');
  return {
    app,
    body,
    ...app,
    toolbar: page.locator('.mail-toolbar'),
    field: (name: string) => page.locator(`.mail-composer [name=${name}]`),
    choose: (hasText: string) => page.locator('.mail-rail .list-row', { hasText }).click(),
    async search(text: string) {
      await body.getByRole('searchbox').fill(text);
      await page.keyboard.press('Enter');
    },
  };
}

test('the inbox is walked, searched and archived from; mail is only ever text, and the counts follow', async () => {
  const { app, page, platform, toolbar, choose, search, field } = await openMailbox();
  await app.text('[data-id=mail-newsletter] .mail-preview').toMatch(/^The new harvest is in Our rye/);
  await page.getByRole('listbox', { name: 'Mailbox' }).focus();
  await page.keyboard.press('ArrowUp');
  await app.text('.mail-detail h2').toBe('שעות פתיחה בחג');
  await page.keyboard.press('ArrowDown');
  await app
    .text('.mail-body')
    .toBe(
      'The new harvest is in\n\nOur rye & spelt are milled this week.\nOrder by Friday.\n\nRye, 25 kg 31.00\nSpelt, 25 kg 44.50',
    );
  await page.keyboard.press('ArrowDown');
  await app.text('.mail-body').toContain('[hidden]');
  await app.text(badge).toBe('2');
  await app.texts('.mail-folders .mail-count').toEqual(['2', '2', '', '', '3']);
  await press(toolbar, 'Forward');
  await expect.poll(() => field('body').inputValue()).toMatch(/^\n\n-{10} Forwarded message[^]*\[hidden\]/);
  await expect
    .poll(async () => (await field('body').inputValue()) + (await page.content()))
    .not.toContain('481516');
  expect(platform.requests('GET /practice/files/opened.png')).toEqual([]);

  await choose('Inbox');
  await search('umbrella');
  await app.texts('.mail-subject').toEqual(['Left my umbrella']);
  // the app knows Leo's name only from his own mail; the name stays, though this search doesn't find that mail
  await app.texts('.mail-boxes bdi').toContain('Leo');
  await page.getByRole('searchbox', { name: 'Search mail' }).fill('');
  await choose('נועה');
  await app.text('.mail-folders .mail-count').toBe('1');
  await app.text(badge).toBe('2');

  platform.answer('PATCH /api/agents/mailbox/{id}', { status: 500, times: 2 });
  await mailRow(app, 'mail-bare').click();
  await expect.poll(() => platform.requests('PATCH /api/agents/mailbox/mail-bare')).toHaveLength(1);
  await page.locator('.mail-row.active.unread').waitFor();
  await press(toolbar, 'Archive');
  await toolbar.getByRole('alert').waitFor();
  await press(toolbar, 'Archive');
  await app.text(badge).toBe('1');
  await choose('Archived');
  await mailRow(app, 'mail-bare').click();
  await app.text('.mail-detail h2').toBe('(No subject)');
  await expect.poll(() => toolbar.innerText()).not.toContain('Archive');

  (await platform.area('mailbox')).receiveMail();
  await page.locator('#btn-workspace-refresh').click();
  await app.text(badge).toBe('2');
});

test('an email that is read stays open when newer ones push it off the list, until the platform no longer has it', async () => {
  const { app, page, platform } = await openMailbox();
  const { receiveMail } = await platform.area('mailbox');
  const refresh = () => page.locator('#btn-workspace-refresh').click();
  await mailRow(app, 'mail-invoice').click();
  for (let at = 0; at < 100; at++) receiveMail({ subject: `Order ${at}` });
  await refresh();
  await app.text('.mail-subject').toBe('Order 99');
  await expect.poll(() => mailRow(app, 'mail-invoice').count()).toBe(0);
  await app.text('.mail-detail h2').toBe('Invoice 2041');
  await page.getByText('Only recent items are shown.').waitFor();

  platform.answer('GET /api/agents/mailbox', { body: { messages: [] } });
  await refresh();
  await page.locator('.mail-pick').waitFor();
});

test('a narrow panel shows one pane at a time, and the focus goes along', async () => {
  const { app, page, toolbar } = await openMailbox();
  await page.setViewportSize({ width: 820, height: 600 });
  await mailRow(app, 'mail-invoice').click();
  await app.texts('.mail-files li').toEqual(['Invoice 2041.pdf', 'Delivery notes.xlsx']);
  await expect.poll(() => page.locator('.mail-column').isVisible()).toBe(false);
  await press(toolbar, 'Back');
  await app.text('.mail-row:focus').toContain('Invoice 2041');
});

test('a reply, a forward and a new mail leave once each, and what is typed outlives all but its discarding', async () => {
  const { app, page, platform, body, toolbar, choose, search, field } = await openMailbox();
  await mailRow(app, 'mail-invoice').click();
  await press(toolbar, 'Reply');
  await press(body, 'Send');
  await page.keyboard.type('Paid today.');
  await search('flour');
  await app.texts('.mail-subject').toEqual(['The new harvest is in']);
  await page.locator('#btn-workspace-refresh').click();
  await mailRow(app, 'mail-newsletter').click();
  await press(page.getByRole('dialog'), 'Keep writing');
  await search('');
  platform.answer(sends, { status: 503, times: 1 });
  await press(body, 'Send');
  await app.text('.mail-composer .failure').toMatch(/\w/);

  const answer = holdNext(app, sends);
  await body.getByRole('button', { name: 'Send', exact: true }).dblclick();
  await page.locator('#btn-workspace-back').click();
  await openPanel(app, 'btn-mailbox');
  await expect.poll(() => field('body').inputValue()).toBe('Paid today.');
  await press(body, 'Send');
  answer();
  await app.text('.mail-flash').toBe('Email sent');

  await mailRow(app, 'mail-invoice').click();
  await press(toolbar, 'Forward');
  await page.keyboard.type('books@office.example');
  await press(body, 'Send');
  await app.text('.mail-detail .mail-flash').toBe('Email sent');

  await press(body, 'New message');
  await field('from').selectOption('agent-iris');
  for (const [name, text] of Object.entries({ to: 'mill@flour.example', subject: 'Rye', body: 'Two sacks.' }))
    await field(name).fill(text);
  await press(body, 'Send');
  await app.text('.mail-pick .mail-flash').toBe('Email sent');
  await choose('Sent');
  await app.text('.mail-subject').toBe('Rye');
  await expect
    .poll(async () => (await page.locator('.mail-subject').allTextContents()).slice(1, 4))
    .toEqual(['Fwd: Invoice 2041', 'Re: Invoice 2041', 'Our offer for Saturday']);
  expect(platform.requests(sends).map(({ path }) => path.split('/')[3])).toEqual([
    ...Array(3).fill('agent-ben'),
    'agent-iris',
  ]);
});

test('a begun email outlives the window, goes into no other, and is gone once it was discarded', async () => {
  const { app, page, body, toolbar, field } = await openMailbox();
  await press(body, 'New message');
  await field('body').fill('Two sacks.');
  await expect.poll(() => page.evaluate('JSON.stringify({ ...localStorage })')).toContain('Two sacks.');
  await reloadPage(app);
  await openPanel(app, 'btn-mailbox');
  await mailRow(app, 'mail-invoice').click();
  await press(toolbar, 'Reply');
  await expect.poll(() => field('body').inputValue()).not.toContain('Two sacks.');
  await press(body, 'Discard draft');

  await press(body, 'New message');
  await expect.poll(() => field('body').inputValue()).toBe('Two sacks.');
  await press(body, 'Discard draft');
  await press(body, 'New message');
  await page.waitForTimeout(300);
  await expect.poll(() => field('body').inputValue()).toBe('');
});

test('a mail is handed to its agent below the draft that is there, also to one the roster doesn’t list', async () => {
  const { app, page, platform, toolbar } = await openMailbox();
  const box = page.locator('#input');
  await openAgent(app, 'agent-ben');
  await box.fill('Be polite.');
  await openPanel(app, 'btn-mailbox');
  await mailRow(app, 'mail-invoice').click();
  await press(toolbar, 'Reply through the agent');
  await expect
    .poll(() => box.inputValue())
    .toMatch(/^Be polite\.\n\n.*northside.*Invoice 2041.*mail-invoice/);

  await openPanel(app, 'btn-mailbox');
  await mailRow(app, 'mail-catering').click();
  await press(toolbar, 'Reply through the agent');
  await app.text('#chat-title').toBe('Leo');
  await expect.poll(() => page.locator('#input:focus').inputValue()).toMatch(/^Please reply.*Lunch for 30/);
  expect(platform.requests('POST /api/agents/{agent}/chat/start')).toEqual([]);
});

test('nothing of one business’s mail is seen in the next', async () => {
  const { app, page, platform, body, field } = await openMailbox();
  await press(body, 'New message');
  await field('subject').fill('Only for the bakery');
  const slow = platform.answer('GET /api/agents/mailbox', { never: true });
  await switchTo(app, 'Levi Garden Design');
  await app.text('#chat-title').toContain('Ruth');
  await page.locator('#btn-mail-entry').click();
  await body.locator('.load-note').waitFor();
  await expect
    .poll(() => page.locator(`${badge}, .mail-row, .mail-composer, .mail-count:not(:empty)`).count())
    .toBe(0);
  await app.texts('.mail-boxes button').toEqual(['All mailboxes']);
  slow();
});

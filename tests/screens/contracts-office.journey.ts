import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { saveAs } from '../support/chooser.ts';
import { openContracts, signs, SLOW } from '../support/contracts.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { becomeOwner, countScrolled, openScreen, press, profileFilesWith } from '../support/screens.ts';
import { openAsVisitor } from '../support/visitor.ts';

const csv = (text: string) => ({ name: 'list.csv', mimeType: 'text/csv', buffer: Buffer.from(text) });

test('many contracts are paged, searched, kept as a view and reminded, exactly those previewed', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { contracts, screen, unfold } = await openContracts(app);
  contracts.addMany();
  const rows = screen.locator('.ct-table tbody tr');
  await screen.getByLabel('Search contracts').fill('Standing order');
  await expect.poll(() => countScrolled(rows), SLOW).toBe(100);
  // a refresh that is answered late doesn't remove the rows that were loaded meanwhile
  const list = 'GET /api/contracts/workspaces/{wid}/envelopes';
  const before = platform.requests(list).length;
  const refresh = holdNext(app, list);
  await press(app, 'Refresh', '#embed-pane');
  await expect.poll(() => platform.requests(list).length).toBe(before + 1);
  await press(app, 'Load more contracts');
  await expect.poll(() => countScrolled(rows), SLOW).toBe(200);
  refresh();
  await expect.poll(() => platform.requests(list).length, SLOW).toBe(before + 3);
  await press(app, 'Load more contracts');
  await expect.poll(() => countScrolled(rows), SLOW).toBe(250);
  await screen.locator('[data-tab=sent]').click();
  await screen.getByLabel('Search contracts').fill('Standing order 1');
  await expect.poll(() => countScrolled(rows), SLOW).toBe(39);
  await unfold('Saved team views');
  await screen.getByLabel('Name for reuse').fill('First orders');
  await press(app, 'Save to library');
  await expect.poll(() => screen.getByLabel('Choose from library').inputValue(), SLOW).not.toBe('');
  await press(app, 'Clear all filters');
  await press(app, 'Apply');
  await expect.poll(() => countScrolled(rows), SLOW).toBe(39);

  await press(app, 'Bulk actions');
  for (const at of [0, 1]) await rows.nth(at).getByRole('checkbox').check();
  await press(app, 'Preview action');
  const confirm = screen.getByRole('button', { name: 'Confirm and run' });
  await confirm.waitFor(SLOW);
  await rows.nth(2).getByRole('checkbox').check();
  await expect.poll(() => confirm.isDisabled()).toBe(true);
  await rows.nth(2).getByRole('checkbox').uncheck();
  await confirm.click();
  await app.text('.contracts section').toContain('Queued for delivery');
  const bulk = platform.requests('POST /api/contracts/workspaces/{wid}/bulk-actions');
  expect(bulk.map(({ body }) => (body as { execute: boolean }).execute)).toEqual([false, true]);
  expect(Reflect.get(Object(bulk[1]!.body), 'ids')).toEqual(Reflect.get(Object(bulk[0]!.body), 'ids'));
  await expect.poll(() => contracts.mails().length, SLOW).toBe(2);
});

test('what is typed about a contract outlives every refresh, and stands where the team looks for it', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { screen, open, unfold } = await openContracts(app);
  await open('Lia Stern');
  await unfold('Manage contract');
  await unfold('Organization and internal follow-up');
  const notes = screen.getByLabel('Internal notes');
  await notes.fill('Call before any change.');
  await screen.getByLabel('Case owner').selectOption({ index: 1 });
  await unfold('Contract term and obligations');
  await screen.getByLabel('Effective date').fill('2026-01-01');
  await press(app, 'Add obligation');
  await screen.getByLabel('Obligation', { exact: true }).fill('Send the order sheet');
  await screen.getByLabel('Due date').fill('2026-02-01');
  const reads = () => platform.requests('GET /api/contracts/envelopes/{id}').length;
  const before = reads();
  await expect.poll(reads, SLOW).toBeGreaterThan(before + 2);
  await expect.poll(() => notes.inputValue()).toBe('Call before any change.');
  await press(app, 'Save contract tracking');
  await press(app, 'Save management details');
  await app.texts('.ns-toast').toContainEqual('Changes saved');
  await unfold('Contract AI assistant');
  await screen.getByLabel('What would you like to check?').fill('When is the invoice paid?');
  await press(app, 'Analyze contract');
  await screen.locator('summary', { hasText: 'catering-agreement.pdf · Page 1' }).click(SLOW);
  await app.text('.ct-detail blockquote').toContain('within 30 days of the invoice');

  await screen.getByRole('tab', { name: 'Dates and obligations' }).click();
  await screen.getByRole('tab', { name: 'Needs attention' }).click();
  await app.text('.ct-body').toContain('Send the order sheet');
  const calendar = join(app.computer.home, 'contracts.ics');
  await Promise.all([press(app, 'Export to calendar'), saveAs(app, calendar)]);
  await expect
    .poll(() => existsSync(calendar) && readFileSync(calendar, 'utf8'), SLOW)
    .toContain('order sheet');
  await screen.getByLabel('Tools and settings').selectOption('work_queue');
  await app.text('.ct-body').toContain('Bread for Café Luna');
  platform.answer('GET /api/contracts/workspaces/{wid}/work-queue', { status: 500 });
  await press(app, 'Refresh');
  await screen.getByRole('alert').waitFor();
  await app.text('.ct-body').toContain('Bread for Café Luna');
});

test('a save that is slow, lost or overtaken by a colleague costs no word', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { contracts, screen, open, unfold } = await openContracts(app);
  await open('Lia Stern');
  await unfold('Manage contract');
  await unfold('Organization and internal follow-up');
  const stored = () => contracts.contracts().find(({ spec }) => spec.title === 'Bread for Café Luna')!;
  const notes = screen.getByLabel('Internal notes');
  const save = 'PUT /api/contracts/envelopes/{id}/management';
  const saved = (text: string) => expect.poll(() => stored().management.notes, SLOW).toBe(text);
  const pressSave = () =>
    screen.locator('button:not([aria-busy])', { hasText: 'Save management details' }).click(SLOW);

  await notes.fill('Call first');
  platform.answer(save, { lost: true, times: 1 });
  await pressSave();
  await app.texts('.ns-toast.error').toContainEqual(expect.stringContaining('No answer came'));
  await notes.fill('Call first, then write');
  let answer = () => {};
  platform.answer(save, { until: new Promise<void>((resolve) => (answer = resolve)), times: 1 });
  await pressSave();
  await expect.poll(() => platform.requests(save).length, SLOW).toBe(2);
  await notes.fill('Call first, then write and wait');
  answer();
  await saved('Call first, then write');
  await pressSave();
  await saved('Call first, then write and wait');

  await notes.fill('Mine');
  const changeNotes = (change: object) =>
    Object.assign(stored(), { management_revision: stored().management_revision + 1, ...change });
  changeNotes({ folder: 'Theirs' });
  await pressSave();
  await saved('Mine');
  expect(stored().folder).toBe('Theirs');
  await notes.fill('Mine again');
  changeNotes({ management: { ...stored().management, notes: 'Theirs' } });
  await pressSave();
  await press(app, 'Save mine over it', 'dialog[open]');
  await saved('Mine again');

  await unfold('Contract term and obligations');
  await press(app, 'Add obligation');
  const obligation = screen.getByLabel('Obligation', { exact: true });
  await obligation.fill('Send the order sheet');
  platform.answer('PUT /api/contracts/envelopes/{id}/lifecycle', { lost: true, times: 1 });
  await press(app, 'Save contract tracking');
  await app.texts('.ns-toast').toContainEqual('Tracking details saved');
  await obligation.fill('Send the price list');
  stored().tracking_revision++;
  stored().tracking!.obligations![0]!.title = 'Send the invoice';
  await press(app, 'Save contract tracking');
  await press(app, 'Use the newer version', 'dialog[open]');
  await expect.poll(() => obligation.inputValue(), SLOW).toBe('Send the invoice');
});

test('who types on while a clause saves goes on in the open form, and saves that too', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { screen } = await openContracts(app);
  await screen.getByLabel('Tools and settings').selectOption({ label: 'Clause library' });
  await screen.getByRole('button', { name: 'Open and revisions' }).first().click(SLOW);
  const content = screen.getByLabel('Content');
  const save = 'PUT /api/contracts/workspaces/{wid}/clauses/{id}';
  let answer = () => {};
  platform.answer(save, { until: new Promise<void>((resolve) => (answer = resolve)), times: 1 });
  await content.fill('First');
  await press(app, 'Save new revision');
  await expect.poll(() => platform.requests(save).length, SLOW).toBe(1);
  await content.fill('First and second');
  answer();
  await screen.locator('button:not([aria-busy])', { hasText: 'Save new revision' }).click(SLOW);
  await expect.poll(() => content.count(), SLOW).toBe(0);
  await app.text('.ct-body').toContain('First and second');
});

test('after “Use template” was pressed on two templates, the second one opens', async () => {
  const app = await sharedApp();
  const { screen } = await openContracts(app);
  await screen.getByRole('tab', { name: 'Templates' }).click();
  app.platform.answer('GET /api/contracts/workspaces/{wid}/files', { delay: 1500, times: 2 });
  for (const at of [0, 1]) await screen.getByRole('button', { name: 'Use template' }).nth(at).click();
  const title = screen.getByLabel('Contract title');
  await expect.poll(() => title.inputValue(SLOW), SLOW).toBe('Monthly bread delivery');
});

test('a signed contract becomes a template without its customer; a stranger gets their own, a sheet makes three', async () => {
  const app = await sharedApp();
  const { contracts, screen, choose, open, unfold, newest } = await openContracts(app);
  await open('Rami Golan');
  await unfold('Manage contract');
  await screen.getByLabel('Save as a reusable template').fill('Flour, any mill');
  await press(app, 'Save template');
  await app.text('.ct-notice').toContain('Template saved');
  await screen.getByRole('tab', { name: 'Templates' }).click();
  const card = screen.locator('article', { hasText: 'Flour, any mill' });
  const within = (name: string) => card.getByRole('button', { name, exact: true }).first().click();
  await card.locator('summary', { hasText: 'Edit template and revisions' }).click();
  await within('Edit template');
  await screen.getByLabel('Contract title').fill('Flour, every week');
  const list = holdNext(app, 'GET /api/contracts/workspaces/{wid}/templates');
  await press(app, 'Save new template revision');
  const renamed = screen.locator('article', { hasText: 'Flour, every week' });
  const compare = renamed.getByRole('button', { name: 'Compare with current revision' });
  await renamed.getByText('Revision 2').waitFor(SLOW);
  await expect.poll(() => compare.count(), SLOW).toBe(0); // it would compare the newest revision with itself
  list();
  // the part of the card with this button was open before the owner edited the template, and still is
  await compare.click(SLOW);
  await app.text('.ct-compare').toContain('Contract title · Changed');

  await renamed.locator('summary', { hasText: 'Public signing link' }).click();
  await renamed.getByRole('switch').or(renamed.getByLabel('Allow anyone with the link')).check();
  await press(app, 'Save link settings');
  const link = await renamed.getByLabel('Public signing intake').inputValue(SLOW);
  const stranger = await openAsVisitor(link);
  await stranger.locator('[name=name]').fill('Gil Mor');
  await stranger.locator('[name=email]').fill('gil@mor.example');
  await stranger.getByRole('button').click();
  await stranger.locator('#sent').waitFor(SLOW);
  expect(JSON.stringify(newest().spec)).not.toMatch(/Rami|golanmill/);

  await renamed.locator('summary', { hasText: 'customer spreadsheet' }).click();
  const before = contracts.contracts().length;
  const [signer] = newest().spec.recipients;
  const head = `${signer!.id}:name,${signer!.id}:email`;
  await choose('Upload CSV spreadsheet', csv(`${head}\nAda,ada@a.example\nBen,nobody\nCleo,cleo@c.example`));
  await press(app, 'Validate all rows');
  await app.text('.ct-body').toContain('Row 3: Check recipient email addresses.');
  await press(app, 'Replace file');
  await choose(
    'Upload CSV spreadsheet',
    csv(`${head}\nAda,ada@a.example\nBen,b@b.example\nCleo,cleo@c.example`),
  );
  await press(app, 'Validate all rows');
  await press(app, 'Create drafts');
  await expect.poll(() => screen.getByRole('button', { name: 'Open draft' }).count(), SLOW).toBe(3);
  expect(contracts.contracts().length - before).toBe(3);
});

test('each role has its own controls; another system makes a contract and verifies the event; nothing secret is kept', async () => {
  const app = await openApp();
  await app.mainView();
  const { page, platform } = app;
  const { contracts, screen } = await openContracts(app);
  const arrived: { headers: Record<string, unknown>; body: string }[] = [];
  const crm = createServer(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    arrived.push({ headers: request.headers, body });
    response.end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void crm.close());
  await once(crm, 'listening');

  await screen.getByLabel('Tools and settings').selectOption('integrations');
  await screen.getByLabel('Key name').fill('CRM');
  await press(app, 'Create key');
  const key = await screen.locator('.ns-secret code').first().innerText();
  await screen.getByLabel('Webhook URL').fill(`http://127.0.0.1:${(crm.address() as AddressInfo).port}/hook`);
  await screen.getByLabel('Enable integration').check();
  // "Refresh" keeps choices that the owner hasn't saved
  const reads = () => platform.requests('GET /api/contracts/workspaces/{wid}/webhook').length;
  const before = reads();
  await page.locator('#btn-embed-reload').click();
  await expect.poll(reads).toBeGreaterThan(before);
  await press(app, 'Save integration');
  const secret = await screen.locator('.ns-secret code', { hasText: 'cws_' }).innerText(SLOW);

  const call = async (path: string, body?: object) => {
    const answer = await fetch(`${platform.address}/api/contracts/v1${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${key}`, 'idempotency-key': 'order-1024' },
      body: body && JSON.stringify(body),
    });
    return answer.json();
  };
  const { templates } = await call('/templates');
  const order = { values: { 'Full name': 'Dana Cohen' }, locked: ['Full name'], external_ref: 'order-1024' };
  const made = await call(`/templates/${templates[0].id}/envelopes`, order);
  expect(await call(`/templates/${templates[0].id}/envelopes`, order)).toMatchObject({ id: made.id });
  const signer = await openAsVisitor(made.signing_url);
  await expect.poll(() => signer.locator('input[placeholder="Full name"]').isDisabled(SLOW)).toBe(true);
  await signer.locator('input[type=date]').fill('2026-01-02');
  await signs(signer, 'Dana Cohen');
  await expect.poll(() => arrived.length, SLOW).toBe(1);
  const [{ headers, body }] = arrived as [(typeof arrived)[0]];
  const digest = createHmac('sha256', secret)
    .update(`${String(headers['x-contract-timestamp'])}.${body}`)
    .digest('hex');
  expect(headers['x-contract-signature']).toBe(`v1=${digest}`);

  const newRequest = screen.getByRole('button', { name: 'New signing request' });
  const offered = async () => [
    await newRequest.count(),
    await screen.getByRole('button', { name: 'Signing link' }).count().then(Math.sign),
    await screen.locator('option[value=team]').count(),
  ];
  const second = practiceAccounts[1]!;
  const seen: Record<string, number[]> = {};
  contracts.giveRole('viewer');
  await becomeOwner(app, second);
  for (const role of ['viewer', 'editor', 'sender']) {
    contracts.giveRole(role);
    await page.evaluate('closeEmbed()');
    await openScreen(app, 'contracts');
    await screen.getByText('Lia Stern').first().waitFor(SLOW);
    seen[role] = await offered();
  }
  expect(seen).toEqual({ viewer: [0, 0, 0], editor: [1, 0, 0], sender: [0, 1, 0] });
  await app.quit();
  const token = made.signing_url.split('token=')[1];
  expect([key, secret, token].flatMap((text) => profileFilesWith(app, text))).toEqual([]);
});

// Calling campaigns: their form, their lists of people to call, the consent that they need, and their calls.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveAs } from '../support/chooser.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

const LONG = { timeout: 40_000 };
const WHOLE_ROAD = 180_000;
const ROUTE = '/api/voice-campaigns';

const workspace = ({ page }: Journey) => page.getByRole('dialog', { name: 'Voice campaigns' });
const pressIn = (app: Journey, name: string) =>
  workspace(app).getByRole('button', { name, exact: true }).first().click();
const question = ({ page }: Journey) => page.locator('dialog.confirm-dialog[open]');
const answer = (app: Journey, name: string) => question(app).getByRole('button', { name }).click();
const status = (app: Journey) => workspace(app).locator('.vc-title .ns-badge');
const isShown = (app: Journey, text: string) => workspace(app).getByText(text).first().waitFor(LONG);

async function openCampaigns(app: Journey) {
  await app.page.setViewportSize({ width: 1440, height: 900 });
  await openScreen(app, 'phone');
  await app.page.locator('#embed-host').getByRole('button', { name: 'Campaigns', exact: true }).click();
  await status(app).waitFor(LONG);
  return workspace(app);
}

const choose = (app: Journey, name: string) =>
  workspace(app).locator('.vc-list').getByRole('button', { name }).click();

async function ask(app: Journey, method: string, path: string, body?: object) {
  const request = {
    ...{ method, path: ROUTE + path, headers: { 'content-type': 'application/json' } },
    body: body && { text: JSON.stringify(body) },
  };
  const given = await app.qv2.webScreenFetch(request);
  return JSON.parse(Buffer.from(Object.values(given.body)).toString());
}

/** Adds a campaign like the practice platform's own, with these people. */
async function addCampaign(app: Journey, name: string, people: string[], changes: object = {}) {
  const { config } = await ask(app, 'GET', '/campaign-feedback');
  const pace = { max_concurrent: 8, calls_per_second: 10 };
  const { id } = await ask(app, 'POST', '', { config: { ...config, name, ...pace, ...changes } });
  const csv = people.map((phone, at) => `Person ${at + 1},${phone}`).join('\n');
  const list = { csv, default_country: 'US', consent_source: 'form', preview: false };
  if (people.length) await ask(app, 'POST', `/${id}/contacts`, list);
  return id as string;
}

const phones = (from: number, count: number) =>
  Array.from({ length: count }, (_, at) => `+1646555${String(from + at).padStart(4, '0')}`);

async function chooseFile(app: Journey, file: string) {
  const choosing = app.page.waitForEvent('filechooser');
  await workspace(app).locator('.vc-fields button').first().click();
  await (await choosing).setFiles(file);
}

/** Copies one of the practice platform's sample lists of people to call into the owner's home folder. */
async function sampleList({ platform, computer }: Journey, name: string) {
  const file = join(computer.home, name);
  const given = await fetch(`${platform.address}/practice/call-lists/${name}`);
  writeFileSync(file, Buffer.from(await given.arrayBuffer()));
  return file;
}

test(
  'a campaign is written with two openings and its own outcomes; what was typed stays until the owner lets it go',
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    const dialog = await openCampaigns(app);
    await pressIn(app, 'New campaign');
    await pressIn(app, 'Save');
    await isShown(app, 'Fill in this field.');
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.closest('label')?.innerText))
      .toBe('Campaign name');
    await page.keyboard.type('Honey cakes');
    await dialog.getByLabel('Business name').fill('Levi Bakery');
    await dialog.getByLabel('Call goal').fill('Offer honey cakes');
    const points = dialog.getByLabel('Talking points, one per line');
    await points.pressSequentially('Fresh today \n\nFree delivery');
    await expect.poll(() => points.inputValue()).toBe('Fresh today \n\nFree delivery');
    await pressIn(app, 'Outcome');
    await dialog.getByLabel('Outcome name').last().fill('Wants a sample');
    await pressIn(app, 'Version to test');
    const pace = dialog.getByLabel('New calls per second');
    await pace.fill('');
    await pace.pressSequentially('0.5');
    await dialog.getByText(/^\$\d/).first().waitFor(LONG);
    const [estimate] = platform.requests(`POST ${ROUTE}/estimate`).slice(-1);
    expect(estimate?.body).toMatchObject({ config: { calls_per_second: 0.5 } });

    // the owner buys a number in a dialog over the form, which keeps everything typed
    (await platform.area('phone')).setBalance('owner-dana', 3000);
    const numbers = page.locator('dialog.vn-numbers');
    await pressIn(app, 'Get another number');
    await numbers.getByRole('button', { name: 'Get a number' }).click();
    await numbers.getByRole('button', { name: 'Find numbers' }).click();
    await numbers.getByRole('button', { name: /^Buy / }).click();
    await page.getByRole('button', { name: 'Buy number', exact: true }).click();
    await numbers.getByText('is yours.').waitFor(LONG);
    await page.keyboard.press('Escape');
    await numbers.waitFor({ state: 'detached' });
    const callers = dialog.getByRole('group', { name: 'Caller numbers' }).getByRole('checkbox');
    await expect.poll(() => callers.count(), LONG).toBe(4);
    for (const caller of await callers.all()) await caller.check();

    for (const leave of [() => page.keyboard.press('Escape'), () => choose(app, 'Catering feedback')]) {
      await leave();
      await answer(app, 'Keep editing');
      await expect.poll(() => dialog.getByLabel('Campaign name').inputValue()).toBe('Honey cakes');
    }
    const callback = dialog.getByLabel('Your business’s call-back number (required)');
    await callback.fill('+12125550142');
    await pressIn(app, 'Save');
    await isShown(app, 'It can’t be one of the caller numbers.');
    await callback.fill('+97225550100');
    await pressIn(app, 'Save');
    await status(app).getByText('Draft').waitFor(LONG);
    const [saved] = platform.requests(`POST ${ROUTE}`).slice(-1);
    expect(saved?.body).toMatchObject({
      config: {
        agent: { talking_points: ['Fresh today', 'Free delivery'] },
        outcomes: expect.arrayContaining([{ id: 'o5', label: 'Wants a sample', success: false }]),
        variants: [{ weight: 50 }, { id: 'b', weight: 50 }],
        caller_numbers: expect.objectContaining({ length: 4 }),
      },
    });
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
  },
  WHOLE_ROAD,
);

test(
  'a campaign that finishes saving after the owner has left doesn’t replace the one that is open now',
  async () => {
    const app = await sharedApp();
    const dialog = await openCampaigns(app);
    const left = await addCampaign(app, 'Left', []);
    await addCampaign(app, 'Next', []);
    await app.page.keyboard.press('Escape');
    await openCampaigns(app);
    await choose(app, 'Left');
    await pressIn(app, 'Edit');
    const name = dialog.getByLabel('Campaign name');
    await name.fill('Left behind');
    app.platform.answer(`PUT ${ROUTE}/{campaign}`, { delay: 5000, times: 1 });
    await pressIn(app, 'Save');
    await choose(app, 'Next');
    await answer(app, 'Leave anyway');
    await dialog.getByRole('heading', { name: 'Next' }).waitFor(LONG);
    await pressIn(app, 'Edit');
    await name.fill('Next, half written');
    await dialog.locator('.vc-list').getByText('Left behind').waitFor(LONG);
    await expect.poll(() => name.inputValue()).toBe('Next, half written');
    expect((await ask(app, 'GET', `/${left}`)).config.name).toBe('Left behind');
    await app.page.keyboard.press('Escape');
    await answer(app, 'Leave without saving');
    await dialog.waitFor({ state: 'detached' });
  },
  WHOLE_ROAD,
);

test(
  'contacts come from a workbook, an old Hebrew file and pasted rows; what can’t be read is named',
  async () => {
    const app = await sharedApp();
    await addCampaign(app, 'Fresh list', []);
    const dialog = await openCampaigns(app);
    await choose(app, 'Fresh list');
    await pressIn(app, 'Add a list');
    const large = join(app.computer.home, 'large.csv');
    writeFileSync(large, Buffer.alloc(7 * 1024 * 1024 + 1, 'a'));
    await chooseFile(app, large);
    await isShown(app, 'The file is over 7MB. Split it into smaller files.');
    const broken = join(app.computer.home, 'broken.xlsx');
    writeFileSync(broken, 'no workbook');
    await chooseFile(app, broken);
    await pressIn(app, 'Preview');
    await isShown(app, 'This file couldn’t be read. Save it as Excel (.xlsx) or CSV and try again.');

    await chooseFile(app, await sampleList(app, 'customers.xlsx'));
    await dialog.getByLabel('Country for local numbers').selectOption('US');
    await pressIn(app, 'Preview');
    await isShown(app, '7 valid numbers');
    await dialog.getByText('Unreadable rows').click();
    await isShown(app, 'Row 10: Europe/Atlantis (unknown time zone)');
    const add = dialog.getByRole('button', { name: 'Add to campaign' });
    await dialog.getByLabel('Country for local numbers').selectOption('GB');
    await expect.poll(() => add.isDisabled()).toBe(true);
    await dialog.getByLabel('Country for local numbers').selectOption('US');
    await pressIn(app, 'Preview');
    await add.click(LONG);
    await isShown(
      app,
      'Added 5 contacts. 1 were already listed, 1 are on the do-not-call list, 3 rows could not be read.',
    );
    await dialog.getByRole('cell', { name: 'Sofia Rossi' }).waitFor(LONG);
    await pressIn(app, 'Done');

    await pressIn(app, 'Add a list');
    await chooseFile(app, await sampleList(app, 'hebrew-customers.csv'));
    await pressIn(app, 'Preview');
    await dialog.getByRole('cell', { name: 'נועה כהן' }).first().waitFor(LONG);
    await dialog.locator('.vc-inset').getByRole('button', { name: 'Close' }).click();

    await pressIn(app, 'Add a list');
    await dialog
      .getByLabel('Or paste rows here (name, phone)')
      .fill('Emma,+1 212 555 0110\nNora Quinn,+1 646 555 0169');
    await pressIn(app, 'Preview');
    await add.click(LONG);
    await isShown(app, 'Added 1 contacts. 1 were already listed');
  },
  WHOLE_ROAD,
);

test(
  'marketing calls need a source, no Israeli numbers and the owner’s word; a new list needs the word again',
  async () => {
    const app = await sharedApp();
    await app.mainView();
    const marketing = { purpose: 'marketing' };
    await addCampaign(app, 'Winter sale', [], marketing);
    const autumn = await addCampaign(app, 'Autumn sale', []);
    await ask(app, 'POST', `/${autumn}/contacts`, { csv: 'Nora,+16465550169', preview: false });
    const { version, config } = await ask(app, 'GET', `/${autumn}`);
    await ask(app, 'PUT', `/${autumn}`, { version, config: { ...config, ...marketing } });
    const dialog = await openCampaigns(app);
    await choose(app, 'Winter sale');
    await pressIn(app, 'Start');
    const start = dialog.getByRole('button', { name: 'Confirm and start' });
    await isShown(app, 'This campaign has no contacts to call. Add a list first.');
    await expect.poll(() => start.isDisabled()).toBe(true);
    await dialog.getByLabel('Service', { exact: false }).first().check();
    await isShown(app, 'This campaign was set up for the other type of calls.');
    await dialog.locator('.vc-inset').getByRole('button', { name: 'Cancel' }).click();

    const paste = async (rows: string, way = 'Add a list') => {
      await pressIn(app, way);
      await dialog.getByLabel('Or paste rows here (name, phone)').fill(rows);
      await pressIn(app, 'Preview');
      await isShown(app, '1 valid numbers');
      await expect
        .poll(() => dialog.getByRole('button', { name: 'Add to campaign' }).isDisabled())
        .toBe(true);
      await dialog
        .getByLabel('Where the people on this list agreed to be called (required)')
        .selectOption('form');
      await pressIn(app, 'Preview');
      await pressIn(app, 'Add to campaign');
      await pressIn(app, 'Done');
    };
    await paste('Dana,+97225550155');
    await pressIn(app, 'Start');
    await isShown(app, 'The list has Israeli numbers, which can be called for service only.');
    await dialog.locator('.vc-inset').getByRole('button', { name: 'Cancel' }).click();

    await choose(app, 'Autumn sale');
    await pressIn(app, 'Start');
    await isShown(app, 'Some people on the list have no consent source');
    await paste('Nora,+16465550169', 'Add the list with its consent source');
    await pressIn(app, 'Start');
    await dialog.getByLabel('I confirm this statement').check();
    await expect.poll(() => start.isEnabled(), LONG).toBe(true);
    await dialog.locator('.vc-inset').getByRole('button', { name: 'Cancel' }).click();

    const id = await addCampaign(app, 'Summer sale', phones(150, 1), { ...marketing, max_attempts: 1 });
    await leaveScreen(app);
    await openScreen(app, 'phone');
    await choose(app, 'Summer sale');
    await pressIn(app, 'Start');
    await start.waitFor(LONG);
    await expect.poll(() => start.isDisabled()).toBe(true);
    await dialog.getByLabel('I confirm this statement').check();
    app.platform.answer(`POST ${ROUTE}/{campaign}/status`, { lost: true, times: 1 });
    await start.click();
    // the answer was lost, but the campaign's state shows that it has started
    await start.waitFor({ state: 'detached', ...LONG });
    await status(app).getByText('Completed · Every contact was handled').waitFor(LONG);
    await pressIn(app, 'Resume');
    await isShown(app, 'Consent was confirmed on');
    await dialog.locator('.vc-inset').getByRole('button', { name: 'Cancel' }).click();
    await paste('Nora,+16465550169');
    await pressIn(app, 'Resume');
    await start.waitFor(LONG);
    expect(app.platform.requests(`POST ${ROUTE}/${id}/status`)).toHaveLength(1);
  },
  WHOLE_ROAD,
);

test(
  'a campaign is rehearsed, calls, pauses for want of balance and completes; its results are saved under its name',
  async () => {
    const app = await sharedApp();
    const { computer, platform } = app;
    (await platform.area('calling')).keepRules(false);
    await addCampaign(app, 'Spring A/B calls', phones(100, 40));
    const dialog = await openCampaigns(app);
    await choose(app, 'Spring A/B calls');
    await pressIn(app, 'Rehearsal call to me');
    await isShown(app, 'Calling you now on');
    await dialog.getByText('Do you have a minute?').waitFor(LONG);

    await pressIn(app, 'Start');
    await status(app).getByText('Running').waitFor(LONG);
    await dialog.locator('.vc-calls li').first().waitFor(LONG);
    let answerNow = () => {};
    const until = new Promise<void>((done) => void (answerNow = done));
    platform.answer(`POST ${ROUTE}/{campaign}/rehearsal`, { until, times: 1 });
    await pressIn(app, 'Rehearsal call to me');
    platform.answer(`POST ${ROUTE}/{campaign}/status`, { lost: true, times: 1 });
    await pressIn(app, 'Pause'); // pausing doesn't wait for the answer about the rehearsal call
    await status(app).getByText('Paused').waitFor(LONG);
    await expect.poll(() => dialog.getByText('No answer came').count()).toBe(0);
    answerNow();
    await dialog.locator('.vc-outcomes li').first().waitFor(LONG);
    (await platform.area('phone')).setBalance('owner-dana', 0);
    await pressIn(app, 'Resume');
    await status(app).getByText('Paused · Not enough call balance').waitFor(LONG);
    await expect.poll(() => dialog.getByRole('cell', { name: 'In a call' }).count()).toBe(0);

    await pressIn(app, 'Export results');
    const file = join(computer.home, 'results.csv');
    expect(await saveAs(app, file)).toBe('Spring A-B calls.csv');
    await expect.poll(() => readFileSync(file, 'utf8')).toContain('+16465550100');

    await pressIn(app, 'Stop');
    await answer(app, 'Cancel');
    expect(platform.requests(`POST ${ROUTE}/{campaign}/status`)).toHaveLength(3);
    await pressIn(app, 'Stop');
    await answer(app, 'Stop');
    await status(app).getByText('Stopped').waitFor(LONG);
    await expect.poll(() => dialog.locator('.vc-actions button').allInnerTexts()).toEqual(['Export results']);
  },
  WHOLE_ROAD,
);

test(
  'whoever asks not to be called is on the list, and the next campaign skips them; numbers come and go by hand',
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    (await platform.area('calling')).keepRules(false);
    const people = ['+16465550139', '+16465550130'];
    await addCampaign(app, 'First round', people);
    const second = await addCampaign(app, 'Second round', people);
    const dialog = await openCampaigns(app);
    await choose(app, 'First round');
    await pressIn(app, 'Start');
    await status(app).getByText('Completed').waitFor(LONG);
    await choose(app, 'Second round');
    await pressIn(app, 'Start');
    await status(app).getByText('Completed').waitFor(LONG);
    await dialog.getByRole('row', { name: '+16465550139' }).getByText('Do not call').waitFor(LONG);
    const { contacts } = await ask(app, 'GET', `/${second}/contacts`);
    expect(contacts.find(({ phone }: { phone: string }) => phone === people[0]).attempts).toBe(0);

    await pressIn(app, 'Do-not-call list');
    await dialog.getByRole('row', { name: '+16465550139' }).getByText('Asked on a call').waitFor(LONG);
    await dialog.getByLabel('Phone number').fill('12');
    await page.keyboard.press('Enter');
    await isShown(app, 'That isn’t a phone number.');
    await dialog.getByLabel('Phone number').fill('+1 646 555 0188');
    await pressIn(app, 'Add'); // waits until the list was read again after the refusal
    const added = dialog.getByRole('row', { name: '+16465550188' });
    await added.getByText('Added by hand').waitFor(LONG);
    await added.getByRole('button').click();
    await answer(app, 'Cancel');
    await added.getByRole('button').click();
    await answer(app, 'Allow calls');
    await added.waitFor({ state: 'detached' });
    expect(platform.requests(`DELETE ${ROUTE}/dnc/{phone}`)).toHaveLength(1);
  },
  WHOLE_ROAD,
);

test(
  'with the platform away a campaign keeps its last picture and recovers; nothing is asked once it is closed',
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    const dialog = await openCampaigns(app);
    const figures = dialog.locator('.vc-figures');
    await figures.getByText('1,000', { exact: true }).waitFor(LONG);
    const comeBack = platform.answer(`GET ${ROUTE}/{campaign}/stats`, { status: 503 });
    await isShown(app, 'Updates are delayed. Showing the last snapshot.');
    await figures.getByText('1,000', { exact: true }).waitFor();
    comeBack();
    await dialog.getByText('Updates are delayed.').waitFor({ state: 'detached', ...LONG });

    const asked = () => platform.requests(`GET ${ROUTE}/{campaign}/stats`).length;
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
    await page.waitForTimeout(500); // requests already made have arrived by then
    const before = asked();
    await page.waitForTimeout(3000);
    expect(asked()).toBe(before);
  },
  WHOLE_ROAD,
);

// A record's unsaved edits wait for the owner, and are gone everywhere once they were saved or discarded.
import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { openPanel } from '../support/work-panels.ts';

const LONG = { timeout: 120_000 };
const LINE = 'Your unsaved changes are here';
const kept = ({ page }: Journey) =>
  page.evaluate<string[]>('Object.keys(localStorage).filter((key) => key.startsWith("typed:"))');

test('what is typed for a new entry in a panel is still there after leaving', LONG, async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const open = () => openPanel(app, 'btn-goals');
  const own = async () => (await open()).getByLabel('New goal').last();
  const company = page.locator('#workspace-body').getByLabel('New goal').first();
  await (await own()).fill('Call back');
  await page.locator('#btn-workspace-back:visible').click();
  await expect.poll(async () => (await own()).inputValue()).toBe('Call back');
  await expect.poll(() => company.inputValue()).toBe('');
  await reloadPage(app);
  await expect.poll(async () => (await own()).inputValue()).toBe('Call back');

  platform.answer('POST /api/agents/{agent}/goals', { delay: 1500, times: 1 });
  await page.locator('#workspace-body .goal-composer').last().getByRole('button', { name: 'Create' }).click();
  await page.locator('#btn-workspace-back:visible').click(); // leaves the panel before the platform has answered
  await expect.poll(async () => (await own()).inputValue()).toBe('');
  await expect.poll(() => kept(app)).toEqual([]);
  // the form opened meanwhile is empty too
  await expect
    .poll(() => page.locator('#workspace-body').getByLabel('New goal').last().inputValue())
    .toBe('');
  await reloadPage(app);
  await expect.poll(async () => (await own()).inputValue()).toBe('');
});

test('what is typed while a form is being saved is kept as unsaved', LONG, async () => {
  const app = await sharedApp();
  const save = 'PUT /api/auth/workspace';
  let answer = () => {};
  app.platform.answer(save, { until: new Promise<void>((go) => (answer = go)), times: 1 });
  const open = async () => (await openScreen(app, 'workspace')).getByRole('textbox').first();
  const name = await open();
  await expect.poll(() => name.inputValue()).not.toBe('');
  await name.fill('Olive');
  await press(app, 'Save');
  await expect.poll(() => app.platform.requests(save).length).toBe(1);
  await name.fill('Olive press');
  answer();
  await expect.poll(() => kept(app)).toHaveLength(1);
  await app.text('#embed-host .acc-status').toMatch(/saved/i);
  await reloadPage(app);
  await open();
  await expect.poll(() => name.inputValue()).toBe('Olive press');
  await press(app, 'Discard');
  await expect.poll(() => name.inputValue()).toBe('Olive');
  await expect.poll(() => kept(app)).toEqual([]);
});

test('a large editor keeps unsaved texts and choices in every tab', LONG, async () => {
  const app = await sharedApp();
  const { page } = app;
  const field = (name: string) => page.locator(`.avatars [name="${name}"]`).first();
  const line = page.locator('.avatars .earlier-changes');
  async function edit() {
    await openScreen(app, 'avatars');
    await press(app, 'Settings: Maya');
    await openTab(app, 'behavior');
  }
  await edit();
  const before = await field('greeting').inputValue();
  const begin = async () => {
    await field('greeting').fill('We close for good');
    await field('language').selectOption('de');
  };
  await begin();
  await openTab(app, 'appearance');
  await reloadPage(app);
  await edit();
  await expect.poll(() => field('greeting').inputValue()).toBe('We close for good');
  await expect.poll(() => field('language').inputValue()).toBe('de');
  await expect.poll(() => line.innerText()).toContain(LINE);
  await line.getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => field('greeting').inputValue()).toBe(before);
  await expect.poll(async () => [await line.count(), await kept(app)]).toEqual([0, []]);

  await begin();
  await openTab(app, 'appearance');
  await press(app, 'Close');
  await press(app, 'Discard', 'dialog[open]');
  await reloadPage(app);
  await edit();
  await expect.poll(() => field('greeting').inputValue()).toBe(before);
  await field('greeting').fill('Shalom');
  await page.locator('[data-act=save]').click();
  await expect.poll(() => kept(app)).toEqual([]);
});

test(
  'if a dialog was left before its answer, its text is back after a refusal and gone after a success',
  LONG,
  async () => {
    const app = await sharedApp();
    const { page, platform } = app;
    const route = 'POST /api/contracts/workspaces/{wid}/assets/contact';
    const name = page.getByRole('dialog').getByLabel('Full name');
    async function begin() {
      const box = await openScreen(app, 'contracts');
      await box.locator('[data-places]').selectOption('contacts');
      await press(app, 'New contact');
    }
    async function send(answer: { status?: number }) {
      platform.answer(route, { ...answer, delay: 1500, times: 1 });
      const before = platform.requests(route).length;
      await page.keyboard.press('Enter');
      await expect.poll(() => platform.requests(route).length).toBe(before + 1);
      await leaveScreen(app);
    }
    await begin();
    await name.fill('Ruth Adler');
    await page.getByRole('dialog').getByLabel('Email').fill('ruth@adler.example');
    await reloadPage(app);
    await begin();
    await expect.poll(() => name.inputValue()).toBe('Ruth Adler');
    await send({ status: 500 });
    await begin();
    // the form was opened before the refusal arrived, and gets the text back too
    await expect.poll(() => name.inputValue()).toBe('Ruth Adler');
    await send({});
    await expect.poll(() => kept(app)).toEqual([]);
    await begin();
    await expect.poll(() => name.inputValue()).toBe('');
    await name.fill('Noa');
    await page.keyboard.press('Escape');
    await press(app, 'Discard', 'dialog.confirm-dialog');
    await expect.poll(() => kept(app)).toEqual([]);
    await begin();
    await name.fill('Noa');
    await press(app, 'Cancel', 'dialog[open]');
    await expect.poll(() => kept(app)).toEqual([]);

    // when a record with unsaved edits opens, the field has the focus, not "Discard", which Enter would press
    await press(app, 'Edit');
    await name.fill('Noa');
    await reloadPage(app);
    const box = await openScreen(app, 'contracts');
    await box.locator('[data-places]').selectOption('contacts');
    await press(app, 'Edit');
    await app.text('dialog[open] .earlier-changes').toContain(LINE);
    await expect.poll(() => page.locator('dialog[open] :focus').inputValue()).toBe('Noa');
  },
);

test('a web screen’s form keeps unsaved text for each record separately', LONG, async () => {
  const app = await sharedApp();
  const { page } = app;
  const role = page.getByRole('dialog').getByLabel('Role');
  async function open(at: number) {
    const box = await openScreen(app, 'timeclock', '/time-clock/employees');
    await box.locator('tbody tr button').nth(at).click();
  }
  await open(0);
  const before = await role.inputValue();
  await role.fill('Night baker');
  await reloadPage(app);
  await open(1);
  await expect.poll(() => role.inputValue()).not.toBe('Night baker');
  await page.keyboard.press('Escape');
  await open(0);
  await expect.poll(() => role.inputValue()).toBe('Night baker');
  await page.locator('.earlier-changes').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => role.inputValue()).toBe(before);
  await expect.poll(() => kept(app)).toEqual([]);
});

test(
  'unsaved changes to a planned send are kept for that send only, until they are saved or discarded',
  LONG,
  async () => {
    const app = await sharedApp();
    const { page } = app;
    const name = page.locator('.cmp').getByLabel('Campaign name');
    async function edit(how = 'Edit: Good morning, Haifa') {
      await page.setViewportSize({ width: 1900, height: 1000 });
      await openScreen(app, 'outreach', '/audiences/scheduled');
      await press(app, how);
      if (how.startsWith('More')) await press(app, 'Duplicate send', '.web-popover:popover-open');
      await page.locator('.cmp-steps').getByRole('button', { name: 'Message' }).click();
      return name.inputValue();
    }
    async function leave(answer?: string) {
      await press(app, 'Close setup');
      if (answer) await press(app, answer, 'dialog[open]');
      await page.locator('.cmp').waitFor({ state: 'detached' });
    }
    const before = await edit();
    await name.fill('We close for good');
    await reloadPage(app);
    expect(await edit()).toBe('We close for good');
    await app.text('.cmp .earlier-changes').toContain(LINE);
    await leave('Leave without saving');
    await expect.poll(() => kept(app)).toEqual([]);
    expect(await edit()).toBe(before);
    await name.fill('We close for good');
    await reloadPage(app);
    expect(await edit('More actions: Good morning, Haifa')).toBe(before);

    (await app.platform.area('audience')).changeSend('campaign-morning', 'Good evening, Haifa');
    await reloadPage(app);
    expect(await edit('Edit: Good evening, Haifa')).toBe('We close for good');
    await page.locator('.cmp-steps').getByRole('button', { name: 'Review' }).click();
    await press(app, 'Save changes');
    await app.text('dialog.confirm-dialog h2').toBe('This was changed elsewhere');
    await press(app, 'Keep editing', 'dialog[open]');
    await press(app, 'Discard', '.earlier-changes');
    await expect.poll(() => kept(app)).toEqual([]);

    // the platform sends the message before a change to it was saved: the change can become a new message
    await page.locator('.cmp-steps').getByRole('button', { name: 'Message' }).click();
    await name.fill('We open again');
    await reloadPage(app);
    (await app.platform.area('audience')).bringForward('campaign-morning');
    const sends = await openScreen(app, 'outreach', '/audiences/scheduled');
    await app.text('.earlier-changes').toContain('Good evening, Haifa');
    await sends.locator('.earlier-changes').getByRole('button', { name: 'Duplicate send' }).click();
    await page.locator('.cmp-steps').getByRole('button', { name: 'Message' }).click();
    await expect.poll(() => name.inputValue()).toBe('We open again');
    await expect.poll(() => kept(app)).toEqual([]);
  },
);

test('each unsent reply in a list is kept until it is sent or discarded', LONG, async () => {
  const app = await sharedApp();
  const { page } = app;
  const comment = (text: string) => page.locator('tr.hub-comment', { hasText: text });
  const answers = page.locator('.hub-answer-row:not([hidden]) input');
  const reply = (text: string) => comment(text).getByRole('button', { name: 'Reply', exact: true }).click();
  async function open() {
    await openScreen(app, 'social');
    await openTab(app, 'inbox');
    await comment('How much butter').waitFor();
  }
  await open();
  await reply('How much butter');
  await answers.fill('Half a pound');
  await reply('What time does the rye');
  await expect.poll(() => answers.count()).toBe(2);
  await reloadPage(app);
  await open();
  await expect
    .poll(() => answers.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value)))
    .toEqual(['Half a pound']);
  await page.locator('.hub-answer-row:not([hidden])').getByRole('button', { name: 'Cancel' }).click();
  await expect.poll(() => kept(app)).toEqual([]);
  await reply('How much butter');
  await answers.fill('One pound');
  await answers.press('Enter');
  await expect.poll(() => comment('How much butter').innerText()).toContain('Replied');
  await expect.poll(() => kept(app)).toEqual([]);
});

test('choices and tasks come back after a restart, but not after “Discard”', LONG, async () => {
  const app = await sharedApp();
  const { page } = app;
  const shape = page.locator('.vd-form').getByRole('button', { name: '9:16' });
  const studio = async () => {
    await openScreen(app, 'video');
    await shape.waitFor();
  };
  await studio();
  await shape.click();
  await reloadPage(app);
  await studio();
  await expect.poll(() => shape.getAttribute('aria-pressed')).toBe('true');

  const task = page.locator('dialog.wr-library .wr-rows', { hasText: 'Order ribbons' });
  const library = page.locator('dialog.wr-library');
  async function notebook() {
    const answer = holdNext(app, 'GET /api/tandrel/bootstrap');
    await openScreen(app, 'workroom');
    await press(app, 'Library');
    await library.getByRole('tab', { name: 'Conversations' }).click();
    answer(); // the library was open before the conversations were there
    await library.getByRole('button', { name: 'Ideas for the gift boxes', exact: true }).click();
    await library.waitFor({ state: 'detached' });
    await press(app, 'Library');
    await library.getByRole('tab', { name: 'Notebook' }).click();
    await library.getByLabel('Add task').waitFor();
  }
  await notebook();
  await library.getByLabel('Add task').fill('Order ribbons');
  await library.getByLabel('Add task').press('Enter');
  await reloadPage(app);
  await notebook();
  await task.waitFor();
  await library.locator('.earlier-changes').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => task.count()).toBe(0);
  await reloadPage(app);
  await notebook();
  await expect.poll(() => task.count()).toBe(0);
});

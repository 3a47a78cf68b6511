import { expect, test } from 'vitest';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { speak } from '../support/frame.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { becomeOwner, becomeSecondOwner, leaveScreen, openScreen, press } from '../support/screens.ts';

const POST = 'POST /api/apphub/tenders';
const PROPOSE = 'POST /api/apphub/proposals';
const SHEET = '.sheet-cover dialog';
const QUESTION = 'dialog:modal';

const tab = ({ page }: Journey, id: string) => page.locator(`[data-tab=${id}]`).click();
const holding = ({ page }: Journey, selector: string, hasText: string) => page.locator(selector, { hasText });

test('one owner posts a tender, the other answers it, and the first chooses the winner', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const deadline = `${new Date().getFullYear() + 2}-03-01`;
  const box = await openScreen(app, 'app_hub');
  await app.text('[data-tab=browse]').toBe('Browse tenders (5)');
  await tab(app, 'create');
  await box.getByLabel('Title').fill('  ');
  await expect.poll(() => box.getByRole('button', { name: 'Post tender' }).isDisabled()).toBe(true);
  await box.getByLabel('Title').fill('Cake orders');
  for (const feature of ['Photos', ' ', 'Wrong', 'Deposit']) {
    await box.getByLabel('Features').fill(feature);
    await page.keyboard.press('Enter');
  }
  await press(app, 'Delete: Wrong');
  await leaveScreen(app);
  await openScreen(app, 'app_hub'); // the half-filled tender is still in the form
  await tab(app, 'create');
  await box.getByLabel('Budget').fill('1.200'); // may mean 1,200 or 1.2, which only the owner knows
  await press(app, 'Post tender');
  await app.text('#embed-host [role=alert]').toBe('Enter an amount like 1250 or 1250.50.');
  await box.getByLabel('Budget').fill('1,200');
  await box.getByLabel('Deadline').fill('2020-01-01');
  await press(app, 'Post tender');
  await app.text('#embed-host [role=alert]').toBe('The deadline has already passed.');

  await box.getByLabel('Deadline').fill(deadline);
  platform.answer(POST, { delay: 300 });
  await box.getByRole('button', { name: 'Post tender' }).dblclick();
  await app.text('.app-hub-rows li').toMatch(/^Cake orders\s+Open\s+Budget: .\$1,200. · 0 proposals/);
  expect(platform.requests(POST)).toMatchObject([
    {},
    { body: { features: ['Photos', 'Deposit'], budget: 1200, deadline } },
  ]);

  await becomeSecondOwner(app);
  const zone = await page.context().newCDPSession(page);
  for (const timezoneId of ['America/New_York', 'Asia/Tokyo']) {
    await zone.send('Emulation.setTimezoneOverride', { timezoneId });
    await openScreen(app, 'app_hub');
    await app.text('.app-hub-card').toContain(`Due Mar 1, ${deadline.slice(0, 4)}`);
  }
  await zone.detach();
  await holding(app, '.app-hub-card', 'Cake orders').click();
  await press(app, 'Make a proposal');
  await box.getByLabel('Price').fill('950');
  await box.getByLabel('Built by').selectOption('agent');
  await box.getByLabel('Demo link').fill('https://demo.example/cakes');
  await press(app, 'Send proposal');
  await app.text(`${SHEET} [role=alert]`).toBe('A proposal needs a title.');
  await box.getByLabel('Title').fill('Cake builder');
  await press(app, 'Send proposal');
  await app.text('.app-hub-proposal').toMatch(/^Cake builder\s+Agent\s+Submitted\s+By .Tom Becker.*\$950/s);
  expect(platform.requests(PROPOSE).at(-1)?.body).toMatchObject({ price: 950, app_id: null });
  await expect.poll(() => box.getByRole('button', { name: 'Choose as winner' }).count()).toBe(0);
  await press(app, 'Back');
  await tab(app, 'proposals');
  await app.texts('.app-hub-rows li').toEqual([expect.stringContaining('Cake orders')]);

  await becomeOwner(app, practiceAccounts[0]!);
  await openScreen(app, 'app_hub');
  await holding(app, '.app-hub-card', 'Cake orders').click();
  await press(app, 'View demo');
  await expect.poll(app.computer.opened).toEqual(['https://demo.example/cakes']);
  await expect.poll(() => box.getByRole('button', { name: 'Make a proposal' }).count()).toBe(0);
  await press(app, 'Choose as winner');
  await press(app, 'Choose as winner', QUESTION);
  await app.text('.app-hub-proposal.winner').toMatch(/^Cake builder\s+Agent\s+Winner/);
  await page.keyboard.press('Escape');
  await app.texts(SHEET).toEqual([]);
  await app.text('[data-tab=browse]').toBe('Browse tenders (5)');
  await app.texts('.app-hub-tile strong').toEqual(['10', '5', '9', '2', expect.stringContaining('$1,590')]);
});

test('a tender is canceled only after a yes, and a winner that was chosen elsewhere is not chosen again', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await openScreen(app, 'app_hub');
  await tab(app, 'mine');
  await press(app, 'Cancel tender');
  await leaveScreen(app);
  await app.texts(QUESTION).toEqual([]);
  await openScreen(app, 'app_hub');
  await tab(app, 'mine');
  await press(app, 'Cancel tender');
  await press(app, 'Cancel tender', QUESTION);
  await app.text('.app-hub-rows li').toMatch(/^Loyalty card for our bakery\s+Canceled/);
  expect(platform.requests('DELETE /api/apphub/tenders/{tender}')).toHaveLength(1);

  await holding(app, '.app-hub-rows li', 'Wholesale').getByRole('button').click();
  await press(app, 'Choose as winner');
  await page.keyboard.press('Escape'); // closes the confirmation, not the sheet behind it
  await press(app, 'Choose as winner');
  await app.qv2.screen.api('POST', '/api/apphub/proposals/proposal-5/select');
  await press(app, 'Choose as winner', QUESTION);
  await app.text('.ns-toast.error').toBe('This tender already has a winner.');
});

test('the arrow keys follow the visible order of the tabs, also right to left, and each tab keeps what was typed', async () => {
  const app = await sharedApp();
  const { page } = app;
  async function walk(...keys: string[]) {
    const reached = [];
    await page.locator('[data-tab=browse]').click();
    for (const key of keys) {
      await page.keyboard.press(key);
      reached.push(await page.locator('.ns-tab[aria-selected=true]:focus').getAttribute('data-tab'));
    }
    return reached;
  }
  const box = await openScreen(app, 'app_hub');
  await tab(app, 'create');
  await box.getByLabel('Title').fill('Half');
  const keys = ['ArrowLeft', 'ArrowRight', 'End', 'Home', 'ArrowRight'];
  expect(await walk(...keys)).toEqual(['proposals', 'browse', 'proposals', 'browse', 'create']);
  await page.keyboard.press('Tab');
  await expect.poll(() => box.locator(':focus').inputValue()).toBe('Half');

  await speak(app, 'he');
  await openScreen(app, 'app_hub');
  expect(await walk('ArrowLeft', 'ArrowLeft', 'ArrowRight')).toEqual(['create', 'mine', 'create']);
});

test('if the platform’s refusal contains a plain sentence, the owner reads that sentence', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'app_hub');
  await tab(app, 'create');
  await box.getByLabel('Title').fill('Cake orders');
  for (const [detail, told] of [
    [
      { code: 'too_many', message: 'You have five open tenders already.' },
      /^You have five open tenders already\.$/,
    ],
    [[{ loc: ['body', 'title'], msg: 'field required' }], /^(?!.*(five|field|api|422))\w.*\.$/],
  ] as const) {
    app.platform.answer(POST, { status: 422, body: { detail }, times: 1 });
    await press(app, 'Post tender');
    await app.text('#embed-host [role=alert]').toMatch(told);
  }
});

test('a hub without tenders counts zero', async () => {
  const app = await sharedApp();
  (await app.platform.area('libraries')).empty();
  await openScreen(app, 'app_hub');
  await expect
    .poll(() => app.page.locator('.app-hub-tile strong').allInnerTexts())
    .toEqual(['0', '0', '0', '0', expect.stringContaining('$0')]);
});

// Agents, colleagues and phones change things that the owner has open.
import { describe, expect, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { sharedApp } from '../support/journey.ts';
import { openScreen, press, returnToWindow } from '../support/screens.ts';
import { areas } from './changed-elsewhere/areas.ts';

const places = areas.flatMap((area) => area.places);
/** Matches objects that contain all fields of `both`, at every depth. */
const holding = (both: unknown): unknown =>
  both && both.constructor === Object
    ? expect.objectContaining(
        Object.fromEntries(Object.entries(both).map(([key, one]) => [key, holding(one)])),
      )
    : both;
const LONG = { timeout: 90_000 };

describe('if somebody else has changed a record, the owner sees that before anything is saved, sent or paid', () => {
  test.each(places)('$name', LONG, async ({ sends, open, change, press, holds, isGone }) => {
    const app = await sharedApp();
    const { page, platform } = app;
    await open(app);
    await change(app);
    const before = platform.requests(sends).length;
    const left = () => platform.requests(sends).length - before;
    await press(app);
    if (holds) return expect.poll(() => holds.read(app)).toEqual(holding(holds.both));
    await page
      .getByText(isGone ? 'This was already handled' : 'This changed since')
      .first()
      .waitFor();
    expect(left()).toBe(0);
    if (isGone) return;
    await page.locator('[data-changed]').first().waitFor();
    await press(app);
    await expect.poll(left).toBe(1);
  });
});

describe('if nobody else has changed anything, the first press is enough', () => {
  test.each(places)('$name', LONG, async ({ sends, open, press }) => {
    const app = await sharedApp();
    await open(app);
    const before = app.platform.requests(sends).length;
    await press(app);
    await expect.poll(() => app.platform.requests(sends).length).toBe(before + 1);
    await expect.poll(() => app.page.locator('[data-changed], .clashes').count()).toBe(0);
  });
});

test('every change that the platform takes has its place in the table, or a reason why it needs none', async () => {
  const platform = await startPracticePlatform();
  const taken = (await platform.routes()).filter((route) => /^(POST|PUT|PATCH) \/api\//.test(route));
  await platform.stop();
  const isOf = (entry: string) =>
    entry.endsWith('*')
      ? (one: string) => one.startsWith(entry.slice(0, -1))
      : (one: string) => one === entry;
  const entries = [
    ...places.map(({ sends }) => sends),
    ...areas.flatMap(({ apart }) => Object.values(apart).flat()),
  ];
  const missing = taken.filter((route) => !entries.some((entry) => isOf(entry)(route)));
  expect(missing, 'an editor, or what sends, pays, approves or locks, needs a place').toEqual([]);
  expect(
    entries.filter((entry) => !taken.some(isOf(entry))),
    'the platform takes no such change',
  ).toEqual([]);
});

test('who comes back to the window sees what is there now, and keeps what they had begun', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'workspace');
  const [name, about] = [box.getByRole('textbox').nth(0), box.getByRole('textbox').nth(1)];
  await expect.poll(() => name.inputValue()).not.toBe('');
  await about.fill('Bread and cakes');
  const record = await app.qv2.screen.api('GET', '/api/auth/workspace');
  await app.qv2.screen.api('PUT', '/api/auth/workspace', { ...(record as object), name: 'Dana & Co' });
  await returnToWindow(app);
  await expect.poll(() => name.inputValue()).toBe('Dana & Co');
  await expect.poll(() => about.inputValue()).toBe('Bread and cakes');
}, 60_000);

test('an open form shows changes by others, except in fields that the owner has edited', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'timeclock', '/time-clock/employees');
  await box.locator('tbody tr button', { hasText: 'Lena Fischer' }).first().click();
  const [phone, role] = ['Phone', 'Role'].map((name) => app.page.getByRole('dialog').getByLabel(name));
  await phone!.fill('+97250');
  await app.qv2.screen.api('PATCH', '/api/time-clock/employees/employee-5', { title: 'Shop lead' });
  await returnToWindow(app);
  await expect.poll(() => role!.inputValue()).toBe('Shop lead');
  await expect.poll(() => phone!.inputValue()).toBe('+97250');
}, 60_000);

test('the reason why a change was refused stays visible, even if its row disappears', async () => {
  const app = await sharedApp();
  app.platform.answer('PUT /api/notes/one', { status: 404, body: { detail: 'This note is gone' } });
  await app.page.evaluate(`screens.offer('core', async () => ({
    mount(root, ctx) {
      root.innerHTML = '<ul><li><button>Pin</button></li></ul>';
      const say = () => root.querySelector('li').insertAdjacentHTML('beforeend', '<p role="alert">It’s gone</p>');
      root.querySelector('button').onclick = () => ctx.api('PUT', '/api/notes/one', {}).catch(say);
      ctx.whenOutdated(() => root.replaceChildren('No notes'));
    },
  }))`);
  await openScreen(app, 'core');
  await press(app, 'Pin');
  await app.text('#embed-host').toContain('No notes');
  await app.text('.ns-toast').toBe('It’s gone');
});

import { expect, test } from 'vitest';
import type { ScreenContext } from '../../app/src/renderer/screens/host/index.ts';
import { speak } from '../support/frame.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen } from '../support/screens.ts';

/** Opens an empty screen and returns the context that the window has given to it. */
async function openBareScreen(app: Journey, argument?: unknown) {
  await app.page.evaluate(`screens.offer('core', async () => ({
    mount(root, ctx) { window.ctx = ctx; root.append(JSON.stringify(ctx.argument ?? null)); }
  }))`);
  await openScreen(app, 'core', argument);
  return app.page.evaluateHandle<ScreenContext>('ctx');
}

test('a screen gets its argument once; a change it makes after it was left goes to its own business, and a failure is shown', async () => {
  const app = await sharedApp();
  app.platform.answer('* /api/notes/{rest*}', { body: {} });
  const ctx = await openBareScreen(app, { tab: 'log' });
  await app.text('#embed-host').toBe('{"tab":"log"}');
  await speak(app, 'he');
  await app.text('#embed-host').toBe('null');

  await ctx.evaluate((left) => left.get('/api/notes/1').then(() => left.api('PUT', '/api/notes/1')));
  const businessId = await ctx.evaluate(({ business }) => business);
  expect(app.platform.requests('* /api/notes/{rest*}')).toMatchObject([
    { method: 'GET', path: '/api/notes/1', businessId },
    { method: 'PUT', path: '/api/notes/1', businessId },
  ]);

  app.platform.answer('PUT /api/letters/1', { status: 409, body: { detail: 'Somebody else changed it.' } });
  const toasts = '.ns-toast';
  await ctx.evaluate((left) => void left.api('PUT', '/api/letters/1').catch(() => {}));
  await app.texts(toasts).toEqual([expect.stringMatching(/^הפעולה שהתחלת/)]);
  app.platform.answer('PUT /api/letters/1', { status: 409, body: { detail: 'The letter is gone.' } });
  await ctx.evaluate((left) =>
    left
      .api('PUT', '/api/letters/1')
      .catch((failure: unknown) => left.toastFailure(failure, 'In its own words')),
  );
  await app
    .texts(toasts)
    .toSatisfy((texts: string[]) => /In its own words/.test(texts.join()) && !/is gone/.test(texts.join()));
  await ctx.evaluate(({ window }) => window.backToChat()); // calls of a screen that is already closed change nothing
  await app.text('#embed-host').toBe('null');
});

test('questions and sheets work by keyboard and close with their screen, while a toast stays', async () => {
  const app = await sharedApp();
  const { page } = app;
  const ctx = await openBareScreen(app);
  const ask = async (keys: string[]) => {
    const answer = ctx.evaluate(({ ask }) => ask({ title: 'Rename', value: 'Old' }));
    await page.locator('dialog[open] input:focus').waitFor();
    for (const key of keys) await page.keyboard.press(key);
    return answer;
  };
  expect([
    await ask(['a', ' ', 'Enter']),
    await ask(['Delete', 'Enter']),
    await ask(['a', 'Escape']),
  ]).toEqual(['a ', '', null]);

  await ctx.evaluate(({ sheet }) => void sheet({ title: 'Log', body: '<b>text</b>' }));
  await app.text('.side-sheet .ns-dialog-body').toBe('<b>text</b>');
  await page.mouse.click(300, 300);
  await page.locator('.side-sheet').waitFor({ state: 'detached' });

  const answers = ctx.evaluate(({ sheet, confirm, ask, toast }) => {
    const all = [sheet({ title: 'Log', body: '' }).closed, ask({ title: 'Name' }), confirm('Delete?')];
    toast('Not saved', 'error');
    return Promise.all(all);
  });
  await page.locator('.ns-toast').waitFor();
  await leaveScreen(app);
  expect(await answers).toEqual([undefined, null, false]);
  expect(await ctx.evaluate(({ confirm }) => confirm('Too late?'))).toBe(false);
  await page.keyboard.press('Control+k');
  await page.locator('.command-palette').waitFor();
  await expect
    .poll(async () => [await page.locator('dialog:is(.ns-dialog, .confirm-dialog)').count()])
    .toEqual([0]);
});

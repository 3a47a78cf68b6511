import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, press } from '../support/screens.ts';

const SHEET = '.sheet-cover dialog';

const cards = ({ page }: Journey) => expect.poll(() => page.locator('.idea-card').count());

test('ideas scroll on past the first page, are filtered, and ten are generated', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openScreen(app, 'ideas');
  await cards(app).toBe(60);
  for (const count of [120, 150]) {
    await box.evaluate((box) => box.scrollTo(0, box.scrollHeight));
    await cards(app).toBe(count);
  }
  await expect.poll(() => page.locator('.ideas-more').isVisible()).toBe(false);

  platform.answer('GET /api/ideas', { status: 500, times: 1 });
  await press(app, 'Food');
  await app.text('.ideas-trouble p').toBe('Couldn’t load the ideas.');
  await cards(app).toBe(0);
  await press(app, 'Try again');
  await cards(app).toBe(7);

  const direction = box.getByRole('textbox');
  await direction.fill('???');
  await direction.press('Enter');
  await app.text('.ideas-trouble p').toMatch(/^Couldn’t generate ideas/);
  await expect.poll(() => box.locator(':focus').inputValue()).toBe('???');
  await direction.fill(' dog groomers ');
  await direction.press('Enter');
  await cards(app).toBe(17);
  await app.text('.idea-title').toBe('Client portal for dog groomers');
  await expect.poll(() => direction.inputValue()).toBe('');
  await press(app, 'Food');
  await cards(app).toBe(70); // the ideas that were generated before stay

  // the owner leaves the screen and comes back before the ideas arrive: they still appear, and the field for the
  // direction is empty again
  const letIdeasCome = holdNext(app, 'POST /api/ideas/generate-by-direction');
  await direction.fill('bakers');
  await direction.press('Enter');
  await app.text('.ideas-direction button').toBe('Generating…');
  await leaveScreen(app);
  await openScreen(app, 'ideas');
  await app.text('.ideas-direction button').toBe('Generating…');
  letIdeasCome();
  await app.text('.idea-title').toBe('Client portal for bakers');
  await expect.poll(() => direction.isEnabled()).toBe(true);
  await expect.poll(() => direction.inputValue()).toBe('');
});

test('a start puts the prompt into the composer, asks before replacing a draft, and sends nothing', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const composer = page.locator('#input');
  const box = await openScreen(app, 'ideas');
  await app.text('#chat-title').toBe('Omar');
  const first = box.locator('.idea-card').first();
  await first.press('Enter');
  await app.text(`${SHEET} :focus`).toBe('Start this app');
  await page.keyboard.press('Escape');
  await app.text('.idea-card:focus').toContain('Client portal for bakeries');

  await page.keyboard.press('Enter');
  await composer.fill('Half a thought'); // the owner can still write in the chat beside the open sheet
  await press(app, 'Start this app');
  await press(app, 'Cancel', 'dialog:modal');
  await expect.poll(() => composer.inputValue()).toBe('Half a thought');
  await press(app, 'Start this app');
  await press(app, 'Replace', 'dialog:modal');
  await app.texts(SHEET).toEqual([]);
  await expect
    .poll(() => page.locator('#input:focus').inputValue())
    .toMatch(
      /^Build a system: Client portal for bakeries, .*\n\nAdditional notes:\n- Problem: .+\n- Concept: .+\n- Business model: .+$/,
    );

  await composer.fill('');
  await first.click();
  await box.getByText('Edit the build prompt').click();
  await box.locator('textarea').fill(' Only the invoices ');
  await press(app, 'Start this app');
  await expect.poll(() => composer.inputValue()).toBe('Build a system: Only the invoices');
  expect(platform.requests('POST /api/agents/{agent}/chat/start')).toEqual([]);
});

test('without an agent a start leads to making one, and the idea stays open', async () => {
  const app = await sharedApp();
  app.platform.answer('GET /api/agents/operations', { body: { agents: [] } });
  app.platform.answer('POST /api/agents/manager', { body: {} });
  await Promise.all([
    app.page.waitForEvent('load', { timeout: 40_000 }),
    app.page.evaluate('void setTimeout(() => location.reload())'),
  ]);
  await app.page.locator('#plan-card').waitFor();
  const box = await openScreen(app, 'ideas');
  await box.locator('.idea-card').first().click();
  await press(app, 'Start this app');
  await app.text('.ns-toast').toBe('Create an agent first to build this app.');
  await app.page.locator('dialog:modal').waitFor();
  await app.text(SHEET).toContain('Start this app');
  await expect.poll(() => app.page.locator('#input').inputValue()).toBe('');
});

// Long lists, of which only the rows read so far are drawn, where other things lie beside them or rows move.
import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { answerAllCalls, countScrolled, openScreen, openTab } from '../support/screens.ts';

test('far up in a long chat, what is read stays where it is while earlier messages come', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const messages = Array.from({ length: 300 }, (_, at) => {
    const time = new Date(Date.UTC(2026, 0, 1, 0, at)).toISOString();
    return { id: `said-${at}`, role: 'user', body: `Message ${at}`, created_at: time, updated_at: time };
  });
  platform.answer('GET /api/content/chat', { body: { messages } });
  await openScreen(app, 'social', { view: 'chat' });
  const rows = page.locator('.hub-messages > li');
  await expect.poll(() => rows.count()).toBe(30);
  await page.locator('.hub-conversation').hover();
  await page.mouse.wheel(0, -9000);
  await expect.poll(() => rows.count()).toBeGreaterThan(30);
  await page.waitForTimeout(500);
  await expect.poll(() => rows.count()).toBeLessThan(messages.length);
});

test('the work of an avatar comes into sight below any number of cards', async () => {
  const app = await sharedApp();
  const { page } = app;
  answerAllCalls(app, { longer: 100 });
  await openScreen(app, 'avatars');
  await page.locator('.av-figures button').first().click();
  const top = () => page.locator('.av-work').evaluate((work) => work.getBoundingClientRect().top);
  await expect.poll(top).toBeLessThan(200);
  await page.waitForTimeout(500);
  await expect.poll(top).toBeLessThan(200);
  await expect.poll(() => page.locator('.av-cards > li').count()).toBeLessThan(50);
});

test('when connections turn out to be gone, those below them come all the same', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const instances = Array.from({ length: 30 }, (_, at) => ({ id: `one-${at}`, provider: 'notes' }));
  platform.answer('GET /api/connections/instances', { body: { instances } });
  for (const { id } of instances)
    platform.answer(
      `GET /api/connections/instances/${id}/grants`,
      /^one-([0-4]|29)$/.test(id) ? { body: { agent_ids: [] } } : { status: 404 },
    );
  await openScreen(app, 'channels');
  await openTab(app, 'sharing');
  await page.locator('[data-connection=one-29]').waitFor();
  await expect.poll(() => countScrolled(page.locator('[data-connection]'))).toBe(6);
});

import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

const GENERATE = 'POST /api/video-studio/generate';

test('an admin talks a campaign through, approves three concepts and gets three videos; a fourth brings one more', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  (await platform.area('video')).makeAdmin(true);
  await openScreen(app, 'video');
  await openTab(app, 'campaign');
  const box = page.getByLabel('Write to the agent…');
  await box.fill('please fail');
  await box.press('Enter');
  await app.text('.vd-campaign [role=alert]').toBe('The campaign agent didn’t answer.');
  await expect.poll(() => box.inputValue()).toBe('please fail');

  await box.fill('Sell more rye bread');
  await box.press('Enter');
  await app.text('.vd-messages').toContain('Who should see it');
  await box.fill('Neighbors, before Friday');
  await box.press('Enter');
  const concepts = page.locator('.vd-concept');
  await expect.poll(() => concepts.count()).toBe(5);
  await expect.poll(() => concepts.locator('img').count()).toBe(5);

  const approve = (at: number) => concepts.nth(at).getByRole('button', { name: 'Approve' }).click();
  for (const at of [0, 1, 2, 3]) await approve(at);
  await concepts.nth(4).getByRole('button', { name: 'Revise' }).click();
  await page.getByRole('textbox', { name: 'What should change' }).fill('It rains.');
  await press(app, 'Send', 'dialog[open]');
  await expect.poll(() => concepts.nth(4).innerText()).toContain('It rains.');

  // the owner withdraws one of four approvals while the first video is still being made
  let goOn = () => {};
  platform.answer(GENERATE, { until: new Promise<void>((resolve) => (goOn = resolve)), times: 1 });
  await page.getByRole('button', { name: 'Generate all (4 videos)' }).dblclick();
  await approve(3);
  goOn();
  await expect.poll(() => concepts.locator('video').count(), { timeout: 60_000 }).toBe(3);
  expect(platform.requests(GENERATE)).toHaveLength(3);

  await approve(3);
  await page.getByRole('button', { name: 'Generate all (1 videos)' }).click();
  await expect.poll(() => concepts.locator('video').count(), { timeout: 60_000 }).toBe(4);
  expect(platform.requests(GENERATE)).toHaveLength(4);
  expect(platform.requests(GENERATE).at(-1)?.body).toMatchObject({
    duration: 15,
    concept_title: 'Grandma approves',
  });

  // after a visit to another tab the campaign is unchanged
  await openTab(app, 'studio');
  await openTab(app, 'campaign');
  await expect.poll(() => concepts.locator('video').count()).toBe(4);
  await press(app, 'New');
  await box.fill('Half a thought');
  await press(app, 'History');
  await page.getByRole('button', { name: /Sell more rye bread/ }).click();
  await expect.poll(() => concepts.locator('video').count()).toBe(4);
  await press(app, 'New');
  await expect.poll(() => box.inputValue()).toBe('Half a thought');
});

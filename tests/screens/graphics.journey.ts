import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chartPicture } from '../../practice-platform/documents/chart-picture.ts';
import { saveAs } from '../support/chooser.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { switchTo } from '../support/sidebar.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

const IMAGE = 'POST /api/creative-generator/generate-image';
const SAVE = 'PUT /api/creative-generator/workspace';
const images = '.ck-columns:visible';
const cards = `${images} .gr-card`;
const saved = '.gr-saved';
/** These tests have many steps, which take long on a busy machine. */
const long = { timeout: 180_000 };

async function inStudio(app: Journey) {
  await openScreen(app, 'graphics');
  await app.text(saved).toContain('Your earlier work is saved');
  return app;
}

async function makeConcepts(app: Journey, goal: string, count = 2) {
  const { page } = app;
  await page.getByLabel('Campaign goal').fill(goal);
  await page.locator(images).getByLabel('Number of images').fill(String(count));
  await press(app, 'Create prompts and edit before generating');
  await app.text('.graphics > .ck-told').toContain(`Generated ${count} final prompts`);
}

const picturesIn = async ({ page }: Journey, within = cards) =>
  page.locator(`${within} .gr-enlarge img`).count();

test(
  'a landing page fills the brief; its concepts become images, one of them corrected, set back, adapted and saved',
  long,
  async () => {
    const app = await inStudio(await sharedApp());
    const { page, platform, computer } = app;
    await page.getByText('Start from your website').click();
    await page.getByLabel('Landing page URL').fill('olivestreet.example/workshop');
    await page.getByLabel('Landing page URL').press('Enter');
    await app.text('.graphics > .ck-told').toContain('3 website images loaded');
    await expect.poll(() => page.getByLabel('Campaign goal').inputValue()).toContain('sourdough workshop');
    await expect
      .poll(() => page.locator('.gr-site-picture[aria-pressed=true]').innerText())
      .toContain('Recommended');

    await press(app, 'Generate images now and edit later');
    await expect.poll(() => page.locator(cards).count()).toBeGreaterThan(0);
    await app.text('.graphics > .ck-told').toBe('Images created: 4');
    await expect.poll(() => picturesIn(app)).toBe(4);
    const [asked] = platform.requests(IMAGE);
    expect(asked?.body).toMatchObject({ language: 'en', suppress_result_email: true });
    expect(String(Object(asked?.body).source_image_data_url)).toMatch(/^data:image\/png/);

    const first = page.locator(cards).first();
    await first.getByText('Correct this image').click();
    await first.getByLabel('What should change?').fill('A larger headline');
    await first.getByRole('button', { name: /Apply/ }).click();
    await app.text('.graphics > .ck-told').toContain('Image generated.');
    await expect.poll(() => first.getByLabel('Choose a version').locator('option').count()).toBe(2);
    expect(platform.requests(IMAGE).at(-1)?.body).toMatchObject({
      prompt: expect.stringContaining(
        'Apply only these user notes:\nA larger headline\nOriginal image prompt:',
      ),
    });
    const corrected = await first.locator('img').getAttribute('src');
    await first.getByLabel('Choose a version').selectOption('0');
    await expect.poll(() => first.locator('img').getAttribute('src')).not.toBe(corrected);

    await first.getByText('More', { exact: true }).click();
    await first.getByLabel('Adapt to another placement').selectOption('instagram_story');
    await first.getByRole('button', { name: 'Add', exact: true }).click();
    const story = page.locator(cards, { hasText: 'Instagram Story / Reel' }).last();
    await story.getByRole('button', { name: /Create image/ }).click();
    await story.locator('.gr-enlarge img').waitFor();
    const isUpright = () =>
      story
        .locator('img')
        .evaluate((image: HTMLImageElement) => image.naturalHeight > image.naturalWidth * 1.7);
    await expect.poll(isUpright).toBe(true);

    const place = join(computer.home, 'story.png');
    await Promise.all([story.getByRole('button', { name: 'Save image' }).click(), saveAs(app, place)]);
    await app.text('.ns-toast').toBe('Saved: 1');
    expect(readFileSync(place).subarray(1, 4).toString()).toBe('PNG');
  },
);

test('credits that run out end the queue; a refusal for content marks only its card', async () => {
  const app = await inStudio(await sharedApp());
  const { page, platform } = app;
  await makeConcepts(app, 'Weekend bread', 3);
  await page.locator(cards).nth(0).getByLabel('Image description').fill('A forbidden scene');
  const refuse = () =>
    platform.answer(IMAGE, {
      status: 402,
      body: {
        detail: { error: 'insufficient_credits', message: 'Your credits are used up.', credits_remaining: 0 },
      },
    });
  await page
    .locator(cards)
    .nth(0)
    .getByRole('button', { name: /Create image/ })
    .click();
  await app.text(`${cards} .failure`).toContain('content policy');
  await expect.poll(() => page.locator(`${cards} .failure:visible`).count()).toBe(1);

  const takeBack = refuse();
  await press(app, 'Create missing images (3) · 3 credits');
  await app.text('.graphics > .ck-told').toContain('Your credits are used up.');
  await expect
    .poll(() => page.locator('.graphics > .ck-told').getByRole('button', { name: 'Upgrade' }).count())
    .toBe(1);
  expect(platform.requests(IMAGE).length).toBeLessThanOrEqual(3);
  takeBack();
});

test('a brief that is still being written goes on after a look elsewhere', async () => {
  const app = await inStudio(await sharedApp());
  const goal = app.page.getByLabel('Campaign goal');
  await goal.fill('A loaf for');
  await openTab(app, 'bulk');
  await app.page.getByLabel('Ideas').fill('Ten loaves');
  await app.text(saved).toBe('Saved');
  await leaveScreen(app);
  await openScreen(app, 'graphics');
  await expect.poll(() => goal.inputValue()).toBe('A loaf for');
  await openTab(app, 'bulk');
  await expect.poll(() => app.page.getByLabel('Ideas').inputValue()).toBe('Ten loaves');
});

test('an image that arrives after the leave is in the history of its business alone; "Resume" brings the brief back', async () => {
  const app = await inStudio(await sharedApp());
  const { page, platform } = app;
  await makeConcepts(app, 'A loaf for later');
  let arrive = () => {};
  platform.answer(IMAGE, { until: new Promise<void>((resolve) => (arrive = resolve)), times: 1 });
  await page
    .locator(cards)
    .nth(0)
    .getByRole('button', { name: /Create image/ })
    .click();
  await expect.poll(() => platform.requests(IMAGE).length).toBe(1);
  await leaveScreen(app);
  const writes = platform.requests(SAVE).length;
  arrive();
  await expect.poll(() => platform.requests(SAVE).length).toBeGreaterThan(writes);
  expect(new Set(platform.requests(SAVE).map(({ businessId }) => businessId)).size).toBe(1);

  await openScreen(app, 'graphics');
  await app.text(saved).toContain('Your earlier work is saved');
  await expect.poll(() => page.getByLabel('Campaign goal').inputValue()).toBe('');
  await press(app, 'Resume');
  await expect.poll(() => page.getByLabel('Campaign goal').inputValue()).toBe('A loaf for later');
  const later = page.locator(cards, { has: page.locator('.gr-enlarge') });
  await expect.poll(() => later.count()).toBe(7);

  (await platform.area('graphics')).saveElsewhere();
  await page.getByLabel('Campaign goal').fill('Mine');
  await app.text(saved).toContain('A newer copy was saved elsewhere');
  await press(app, 'Keep mine');
  await app.text(saved).toBe('Saved');
  expect(platform.requests(SAVE).at(-1)?.body).toMatchObject({ state: { form: { goal: 'Mine' } } });
  await openTab(app, 'history');
  await expect.poll(() => page.locator('.gr-results:visible .gr-card').count()).toBe(13);
});

test('the business is changed while an image is made: only its own business has it later', async () => {
  const app = await inStudio(await sharedApp());
  const { page, platform } = app;
  const made = page.locator('.gr-results:visible .gr-card', { has: page.locator('.gr-enlarge') });
  await openTab(app, 'history');
  await expect.poll(() => made.count()).toBeGreaterThan(0);
  const before = await made.count();
  await openTab(app, 'images');
  await makeConcepts(app, 'A loaf for later');
  let arrive = () => {};
  platform.answer(IMAGE, { until: new Promise<void>((resolve) => (arrive = resolve)), times: 1 });
  await page
    .locator(cards)
    .nth(0)
    .getByRole('button', { name: /Create image/ })
    .click();
  await expect.poll(() => platform.requests(IMAGE).length).toBe(1);

  await switchTo(app, 'Levi Garden Design');
  const history = page.locator('#embed-host [data-tab=history] .ns-badge');
  await expect.poll(() => history.innerText()).toBe('0');
  await page.getByLabel('Campaign goal').fill('Spring gardens');
  const writes = platform.requests(SAVE).length;
  arrive();
  await expect.poll(() => platform.requests(SAVE).length).toBeGreaterThan(writes + 1);
  const graphics = await platform.area('graphics');
  expect(JSON.stringify(graphics.savedWork('business-garden'))).not.toContain('A loaf for later');

  await switchTo(app, 'Olive Street Bakery');
  await expect.poll(() => history.innerText()).not.toBe('0');
  await openTab(app, 'history');
  await expect.poll(() => made.count()).toBe(before + 1);
  expect(JSON.stringify(graphics.savedWork('business-bakery'))).not.toContain('Spring gardens');
});

test('a bulk run asks for three at a time; "Stop" lets those finish, and a failed one is tried again alone', async () => {
  const app = await inStudio(await sharedApp());
  const { page, platform } = app;
  await openTab(app, 'bulk');
  const bulk = page.locator('.ck-columns:visible');
  const picture = (name: string) => ({ name, mimeType: 'image/png', buffer: chartPicture() });
  const choosing = page.waitForEvent('filechooser');
  await press(app, 'Add images', '.ck-columns:visible');
  await (await choosing).setFiles([picture('one.png'), picture('two.png')]);
  await expect.poll(() => bulk.innerText()).toContain('Reference images (2/6)');
  await bulk.getByLabel('Ideas').fill('All our breads; one fails');
  await bulk.getByLabel('Number of images').fill('30');
  await page.keyboard.press('Tab');
  let release = () => {};
  const takeBack = platform.answer(IMAGE, { until: new Promise<void>((resolve) => (release = resolve)) });
  await press(app, 'Create images (30)', '.ck-columns:visible');
  await expect.poll(() => bulk.locator('.gr-card').count()).toBe(30);
  await expect.poll(() => platform.requests(IMAGE).length).toBe(3);
  expect(Object(platform.requests(IMAGE)[0]?.body).source_image_data_urls).toHaveLength(2);
  await press(app, 'Stop', '.ck-columns:visible');
  takeBack();
  release();
  await app.text('.graphics > .ck-told').toBe('Images created: 2 · Failed: 1 · Stopped');
  expect(platform.requests(IMAGE)).toHaveLength(3);
  const failed = bulk.locator('.gr-card').nth(2);
  platform.answer(IMAGE, { body: { url: '/api/uploads/photo.png' }, times: 1 });
  await failed.getByRole('button', { name: 'Try again' }).click();
  await failed.locator('.gr-enlarge').waitFor();
  expect(platform.requests(IMAGE)).toHaveLength(4);
});

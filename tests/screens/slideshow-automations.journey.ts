import { expect, test } from 'vitest';
import { chartPicture } from '../../practice-platform/documents/chart-picture.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

const CREATE = 'POST /api/slideshow-automations';
const form = '.au-form';
const message = '.automations > .ck-told';
/** These tests have many steps, which take long on a busy machine. */
const long = { timeout: 180_000 };

async function inAutomations(app: Journey) {
  await openScreen(app, 'video');
  await openTab(app, 'automation');
  await saved(app, 'A bread tip every morning').waitFor();
  return app;
}

const saved = ({ page }: Journey, name: string) =>
  page.locator('section[aria-label="Your automations"] > ol > li', { hasText: name });
const save = ({ page }: Journey) => page.getByRole('button', { name: 'Save automation' });

test(
  'an automation starts from an earlier slideshow, is saved once it is ready, and a run of it is approved and published',
  long,
  async () => {
    const app = await inAutomations(await sharedApp());
    const { page, platform } = app;
    await page.getByPlaceholder('Search earlier slideshows').fill('SOURDOUGH');
    await expect.poll(() => page.locator('.ss-item', { hasText: 'Why sourdough' }).count()).toBe(7);
    await press(app, 'Use settings');
    await app.text(message).toContain('The settings are in the form.');
    await expect
      .poll(() => page.locator(form).getByLabel('Goal', { exact: true }).inputValue())
      .toBe('Why sourdough takes 24 hours');

    // with only one value for each setting, every run would make the same slideshow
    await expect.poll(() => save(app).isDisabled()).toBe(true);
    await app.text(form).toContain('choose more than one option');
    await page.locator(form).getByRole('button', { name: 'Storytelling', exact: true }).click();
    await app.text(form).toContain('Possible combinations: 2');
    await page.getByLabel('Automation name').fill('Sourdough weekly');
    await page.locator(form).getByLabel('Every', { exact: true }).fill('7');
    await page.getByLabel('New note').fill('Mention the workshop');

    const choosing = page.waitForEvent('filechooser');
    await press(app, 'Add group');
    await press(app, 'Upload images');
    await (await choosing).setFiles({ name: 'shop.png', mimeType: 'image/png', buffer: chartPicture() });
    await page.locator(`${form} .ck-tile img`).waitFor();

    await save(app).dblclick();
    await app.text(message).toContain('Automation saved');
    expect(platform.requests(CREATE)).toHaveLength(1);
    expect(platform.requests(CREATE)[0]?.body).toMatchObject({
      source_mode: 'form_mix',
      interval_minutes: 10_080,
      approval_phone: '972501234567',
      destination_ids: ['social-instagram'],
      destination_type: 'zernio',
      note: 'Mention the workshop',
      configuration: { choices: { content_style: ['x_ways', 'storytelling'], slide_count: [7] } },
    });

    const own = saved(app, 'Sourdough weekly');
    await own.getByRole('button', { name: 'Run now' }).click();
    await expect.poll(() => own.innerText(), { timeout: 40_000 }).toContain('1 waiting for you');
    await own.getByRole('button', { name: 'Runs (1)' }).click();
    await expect.poll(() => own.locator('.au-run').innerText()).toContain('Waiting for your approval');
    expect(platform.finishErrand('consent')).toBe(true);
    // the open list of runs updates itself
    await expect
      .poll(() => own.locator('.au-run').innerText(), { timeout: 60_000 })
      .toContain('✓ Olive Street Bakery (Instagram)');
    await expect.poll(() => own.locator('.au-run').innerText()).toContain('Published');
  },
);

test('a saved automation is edited, given a note, paused, duplicated and deleted; its 60 runs are paged', async () => {
  const app = await inAutomations(await sharedApp());
  const { page, platform } = app;
  const own = saved(app, 'A bread tip every morning').first();
  await own.getByRole('button', { name: 'Runs (60)' }).click();
  for (const [shown, left] of [
    [25, 35],
    [50, 10],
  ]) {
    await expect.poll(() => own.locator('.au-run').count()).toBe(shown);
    await own.getByRole('button', { name: `Show more runs (${left})` }).click();
  }
  await expect.poll(() => own.locator('.au-run').count()).toBe(60);
  await expect.poll(() => own.getByRole('button', { name: /Show more runs/ }).count()).toBe(0);

  await own.getByRole('button', { name: 'Edit' }).click();
  await app.text('.au-editing').toContain('A bread tip every morning');
  await page.getByLabel('New note').fill('Keep it under 30 words');
  await press(app, 'Add note');
  await app.text(message).toContain('Note added');
  await expect.poll(() => page.getByLabel('Note', { exact: true }).count()).toBe(3);
  await page.getByLabel('Automation name').fill('A tip every second day');
  await page.locator(form).getByLabel('Every', { exact: true }).fill('2');
  await press(app, 'Save changes');
  await app.text(message).toContain('Changes saved');
  const renamed = saved(app, 'A tip every second day').first();
  await expect.poll(() => renamed.innerText()).toContain('Every 2 days');

  platform.answer('PATCH /api/slideshow-automations/{id}', {
    status: 409,
    body: { detail: 'A run is being published.' },
    times: 1,
  });
  await renamed.getByRole('button', { name: 'Pause' }).click();
  await app.text(`${message} [role=alert]`).toBe('A run is being published.');
  await renamed.getByRole('button', { name: 'Pause' }).click();
  await expect.poll(() => renamed.innerText()).toContain('Paused');

  await renamed.getByRole('button', { name: 'Duplicate' }).click();
  await app.text('.au-editing').toContain('(copy)');
  const copy = saved(app, '(copy)');
  await copy.getByRole('button', { name: 'Delete automation' }).click();
  await press(app, 'Delete automation', 'dialog[open]');
  await expect.poll(() => copy.count()).toBe(0);
  await expect.poll(() => page.locator('.au-editing').count()).toBe(0);

  // "Edit" would replace the text in the form, so the app asks first
  const goal = page.locator(form).getByLabel('Goal', { exact: true });
  await goal.fill('Half-written');
  for (const [answer, left] of [
    ['Keep editing', /^Half-written$/],
    ['Leave without saving', /^(?!Half-written)/],
  ] as const) {
    await renamed.getByRole('button', { name: 'Edit' }).click();
    await press(app, answer, 'dialog[open]');
    await expect.poll(() => goal.inputValue()).toMatch(left);
  }
  await renamed.getByRole('button', { name: 'Edit' }).click();
  await expect.poll(() => page.locator('dialog[open]').count()).toBe(0);
  const name = page.getByLabel('Automation name');
  await name.fill('Half a name');
  await renamed.getByRole('button', { name: 'Edit' }).click();
  await press(app, 'Leave without saving', 'dialog[open]');
  await expect.poll(() => name.inputValue()).toBe('A tip every second day');

  // the note has a save button of its own: "Save changes" doesn't save it, but mustn't discard it either
  const note = page.getByLabel('Note', { exact: true }).first();
  await note.fill('Never say cheap');
  await press(app, 'Save changes');
  await app.text(message).toContain('Changes saved');
  await renamed.getByRole('button', { name: 'Edit' }).click();
  await press(app, 'Keep editing', 'dialog[open]');
  await expect.poll(() => note.inputValue()).toBe('Never say cheap');
});

test('who comes back to an automation that was saved meanwhile is told so, and doesn’t save it twice', async () => {
  const app = await inAutomations(await sharedApp());
  const { page, platform } = app;
  await press(app, 'Use settings');
  await app.text(message).toContain('The settings are in the form.');
  await page.locator(form).getByRole('button', { name: 'Storytelling', exact: true }).click();
  const letSave = holdNext(app, CREATE);
  await save(app).click();
  await expect.poll(() => platform.requests(CREATE)).toHaveLength(1);
  await leaveScreen(app);
  letSave();
  await inAutomations(app);
  await app.text(message).toContain('Automation saved');
  await saved(app, 'My slideshows').waitFor();
});

test('what is written while an automation is copied or saved stays, and where it belongs', async () => {
  const app = await inAutomations(await sharedApp());
  const { page, platform } = app;
  const own = saved(app, 'A bread tip every morning').last();
  const goal = page.locator(form).getByLabel('Goal', { exact: true });
  const letCopy = holdNext(app, 'POST /api/slideshow-automations/{id}/duplicate');
  await own.getByRole('button', { name: 'Duplicate' }).click();
  await goal.fill('A goal of my own');
  letCopy();
  await saved(app, '(copy)').first().waitFor();
  await expect.poll(() => save(app).isVisible()).toBe(true);
  await expect.poll(() => goal.inputValue()).toBe('A goal of my own');

  await own.getByRole('button', { name: 'Edit' }).click();
  await press(app, 'Leave without saving', 'dialog[open]');
  await app.text('.au-editing').toContain('A bread tip every morning');
  await goal.fill('First');
  const changes = 'PATCH /api/slideshow-automations/{id}';
  const letSave = holdNext(app, changes);
  await press(app, 'Save changes');
  await expect.poll(() => platform.requests(changes).length).toBe(1); // the save reads the list before it sends
  await goal.fill('First and second');
  letSave();
  await app.text(message).toContain('Changes saved');
  await app.text('.au-editing').toContain('A bread tip every morning');
  await press(app, 'Save changes');
  await expect.poll(() => page.locator('.au-editing').count()).toBe(0);
  expect(JSON.stringify(platform.requests(changes).at(-1)?.body)).toContain('First and second');
});

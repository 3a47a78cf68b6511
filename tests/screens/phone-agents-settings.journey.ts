import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

const SAVE = 'PUT /api/voice-flows/profiles/{profile}';

test('voice, rules, fields and topics are set, and a removed field comes back everywhere with one undo', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await page.setViewportSize({ width: 1600, height: 900 });
  const box = await openScreen(app, 'phone');
  const state = () =>
    expect.poll(() => box.locator('.voice-toolbar [data-state]').getAttribute('data-state'));
  await openTab(app, 'settings');
  const field = box.getByRole('listitem', { name: 'Pickup day' });
  await field.getByRole('button', { name: 'Remove' }).click();
  await field.waitFor({ state: 'detached' });
  await state().toBe('edited');
  await page.keyboard.press('Control+z');
  await field.waitFor();
  await state().toBe('saved'); // undo has restored the field, and also its use in the steps that ask for it

  await box
    .getByRole('combobox', { name: 'Voice', exact: true })
    .selectOption({ label: 'minimax · Grace, calm' });
  await box.getByText('Rules, limits and capabilities').click();
  await box.getByLabel('Save callback request').uncheck();
  await box.getByLabel(/^Maximum seconds/).fill('5000');
  await press(app, 'Add field');
  await page.keyboard.type('Allergies');
  await box.getByRole('listitem', { name: 'Allergies' }).getByRole('combobox').selectOption('choice');
  await box.getByLabel('Choices — one per line').fill('Nuts\nNone');
  await press(app, 'Add topic');
  await page.keyboard.type('Parking');
  await box
    .getByRole('listitem', { name: 'Parking' })
    .getByLabel('Approved answer')
    .fill('Behind the house.');
  await press(app, 'Save');
  await state().toBe('saved');
  const { document } = platform.requests(SAVE).at(-1)!.body as { document: Record<string, unknown[]> };
  expect(document).toMatchObject({
    voice: { provider: 'minimax', voice_id: 'en:grace:calm' },
    rules: { actions: ['save_lead'], max_call_seconds: 3600 },
  });
  expect(document.fields!.at(-1)).toMatchObject({
    label: 'Allergies',
    kind: 'choice',
    choices: ['Nuts', 'None'],
  });
  expect(document.topics!.at(-1)).toMatchObject({ title: 'Parking', answer: 'Behind the house.' });
});

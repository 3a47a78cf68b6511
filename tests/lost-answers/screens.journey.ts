import { expect, test } from 'vitest';
import { sharedApp } from '../support/journey.ts';
import { openScreen, press } from '../support/screens.ts';

const LETTER = 'POST /api/auth/support';

test('a letter whose answer was lost is found, and one that nobody can find is repeated only when the owner says so', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const box = await openScreen(app, 'help');
  const sent = () => platform.requests(LETTER).length;
  const write = async (subject: string) => {
    await box.getByLabel('Subject').fill(subject);
    await box.getByLabel('Message').fill('Since this morning.');
    await press(app, 'Send');
  };
  platform.answer(LETTER, { lost: true, times: 1 });
  await write('The oven is cold');
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  await write('The mixer stands still');
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  expect(sent()).toBe(2);

  platform.answer(LETTER, { cut: true, times: 1 });
  await write('No light');
  await expect.poll(() => box.getByText('No answer came.').count(), { timeout: 10_000 }).toBe(1);
  await press(app, 'Send');
  const question = app.page.getByRole('dialog', { name: 'This may already be done' });
  await expect.poll(() => question.innerText()).toContain('You pressed “\u2068Send\u2069”');
  await question.getByRole('button', { name: 'Check first' }).click();
  await expect.poll(() => box.getByText('Not done again.').count(), { timeout: 10_000 }).toBe(1);
  expect(sent()).toBe(3);
  await press(app, 'Send');
  await question.getByRole('button', { name: 'Do it again' }).click();
  await expect.poll(() => box.getByLabel('Subject').inputValue()).toBe('');
  expect(sent()).toBe(4);
});

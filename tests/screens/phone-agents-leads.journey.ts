import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveAs } from '../support/chooser.ts';
import { makeFolder } from '../support/folders.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press } from '../support/screens.ts';

const LONG = { timeout: 30_000 };
const LEAD = '/api/voice-flows/leads/{lead}';

async function openLeads(app: Journey) {
  await app.page.setViewportSize({ width: 1600, height: 900 });
  const box = await openScreen(app, 'phone');
  await openTab(app, 'leads');
  await box.locator('.voice-leads .web-row').first().waitFor(LONG);
  return box;
}
const status = (app: Journey) => app.text('#embed-host .voice-leads [role=status]');
const leads = ({ page }: Journey) => page.locator('.voice-leads .web-row');

test('among 120 leads the owner filters, searches, pages and exports a file', async () => {
  const app = await sharedApp();
  const box = await openLeads(app);
  await status(app).toBe('120 matching leads');
  // the owner can open the next lead while the app still reads the list again
  await leads(app).first().click();
  let letGo = () => {};
  const until = new Promise<void>((resolve) => (letGo = resolve));
  app.platform.answer('GET /api/voice-flows/leads', { until, times: 1 });
  await press(app, 'Back to workspace');
  await leads(app).nth(1).click();
  await box.getByRole('button', { name: 'Back to workspace' }).waitFor();
  letGo();
  await press(app, 'Back to workspace');
  await press(app, 'Next');
  await app.text('#embed-host .web-pager [role=status]').toBe('51–100 of 120');
  await press(app, 'Won 31');
  await status(app).toBe('31 matching leads · Won');
  await box.getByRole('button', { name: /^\d+ Overdue$/ }).click();
  await expect.poll(() => box.getByLabel('Lead ordering').inputValue()).toBe('due');
  await box.getByRole('button', { name: /All leads$/ }).click();
  await status(app).toBe('120 matching leads');

  await box.getByRole('searchbox', { name: 'Search leads' }).fill('rossi');
  await app.page.keyboard.press('Enter');
  await expect.poll(() => leads(app).count()).toBeLessThan(50);
  const found = await leads(app).count();
  await press(app, 'Business insights');
  await press(app, 'Lead workspace');
  await expect.poll(() => box.getByRole('searchbox', { name: 'Search leads' }).inputValue()).toBe('rossi');
  const file = join(makeFolder(), 'leads.csv');
  await Promise.all([press(app, 'Export'), saveAs(app, file)]);
  await app.text('#embed-host .web-told').toBe(`Exported ${found} matching leads.`);
  const lines = readFileSync(file, 'utf8').split('\r\n');
  expect(lines).toHaveLength(found + 1);
  expect(lines[1]).toMatch(/Rossi.*"\+972/);
});

test('a follow-up is saved and assessed, keeps a due time that was not touched, and refuses one that no clock shows', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const tools = await page.context().newCDPSession(page);
  await tools.send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Jerusalem' });
  const box = await openLeads(app);
  const saved = () => platform.requests(`PUT ${LEAD}`).map(({ body }) => body as Record<string, unknown>);
  const save = () => press(app, 'Save follow-up');

  const focused = () => app.text('#embed-host :focus');
  await leads(app).first().press('Enter');
  await focused().toBe('Back to workspace');
  const due = box.getByLabel('Follow-up due');
  await due.fill('2027-03-26T02:30');
  await save();
  await app.text('#embed-host .web-told').toBe('That time doesn’t exist on that day. Choose another one.');
  expect(saved()).toHaveLength(0);
  await due.fill('2027-03-26T09:30');
  await save();
  await app.text('#embed-host .voice-follow-up [role=status]').toBe('Follow-up saved.');
  await box.getByLabel('Next step').fill('Send the price list');
  await save();
  await expect.poll(() => saved().length).toBe(2);
  expect(saved().map(({ due_at }) => due_at)).toEqual(Array(2).fill('2027-03-26T06:30:00.000Z'));

  await press(app, 'Assess using saved criteria');
  await press(app, 'Replace next-step draft with recommendation');
  await expect.poll(() => box.getByLabel('Next step').inputValue()).not.toBe('Send the price list');
  await press(app, 'Undo replacement');
  await expect.poll(() => box.getByLabel('Next step').inputValue()).toBe('Send the price list');

  // edits of a lead stay while the owner reads its conversation, and the app asks before it discards them
  await box.getByLabel('Business notes').fill('Has a dog');
  await press(app, 'Source conversation');
  await box.getByText('Turn 1 ·').waitFor();
  await press(app, 'Back to lead');
  await press(app, 'Back to workspace');
  await press(app, 'Keep editing', 'dialog[open]');
  await expect.poll(() => box.getByLabel('Business notes').inputValue()).toBe('Has a dog');
  await press(app, 'Back to workspace');
  await press(app, 'Discard', 'dialog[open]');
  await status(app).toBe('120 matching leads');
  await focused().toContain('New');
  await tools.detach();
});

test('insights lead to a sample call and into the chat', async () => {
  const app = await sharedApp();
  const box = await openLeads(app);
  await press(app, 'Business insights');
  await box.getByRole('img', { name: /^Daily trend/ }).waitFor(LONG);
  // while the owner types the year, the date field reports the years 2, 20 and 202 first
  const from = new Date(Date.now() - 20 * 86_400_000).toISOString().slice(0, 10);
  const [year, month, day] = from.split('-');
  await box.getByLabel('From').focus();
  await app.page.keyboard.type(`${month}${day}${year}`);
  await expect.poll(() => box.getByLabel('From').inputValue()).toBe(from);
  await press(app, 'Inspect call');
  await box.getByText('Conversation review').waitFor();
  await press(app, 'Back to insights');
  await press(app, 'Suggest improvements with AI');
  await press(app, 'Prepare change in editor');
  const message = box.getByRole('textbox', { name: 'Agent instructions' });
  await expect.poll(() => message.inputValue()).toMatch(/^Propose a draft improvement using this/);
  await openTab(app, 'leads');
  await press(app, 'Business insights');
  await press(app, 'Review in editor');
  await expect.poll(() => message.inputValue()).toContain('Review step "');
});

import { expect, test } from 'vitest';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

const LONG = { timeout: 30_000 };
const AGENT = '/api/voice-flows/profiles/{profile}';

const card = ({ page }: Journey, name: string) => page.locator(`.graph-card[data-name="${name}"]`);
const title = (app: Journey) => app.text('.voice-toolbar h2');
const about = (app: Journey) => app.text('.voice-toolbar p');
const notice = (app: Journey) => app.text('.voice-notice');
const question = (app: Journey) => app.texts('dialog[open] h2');
const answer = (app: Journey, name: string) => press(app, name, 'dialog[open]');

async function openAgents(app: Journey) {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  const box = await openScreen(app, 'phone');
  await card(app, 'Pickup').waitFor(LONG);
  return box;
}

async function choose({ page }: Journey, list: 'Business' | 'Voice agent', label: string) {
  const switcher = page.locator('.voice-switcher');
  await switcher.evaluate((details: HTMLDetailsElement) => void (details.open = true));
  await switcher.getByRole('combobox', { name: list, exact: true }).selectOption({ label });
}

test('a template is searched, looked into and made into one agent, also in a business that was just made', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const { page, platform } = app;
  await press(app, 'Templates');
  await box.getByLabel('Search templates').fill('CLINIC ');
  await app.texts('.voice-template strong').toEqual(['Clinic appointments']);
  await page.locator('.voice-template').click();
  await page.locator('.voice-template-detail summary', { hasText: 'Save the request' }).click();
  await page.getByRole('button', { name: 'Create agent from template' }).dblclick();
  await about(app).toBe('Draft 1 · Not published');
  expect(platform.requests('POST /api/voice-flows/profiles')).toHaveLength(1);

  await page.locator('.voice-switcher > summary').click();
  const shown = page.locator('.voice-switcher > summary');
  const before = await shown.innerText();
  await press(app, 'New business');
  const make = holdNext(app, 'POST /api/agents/businesses');
  await box.getByLabel('Business name').fill('Rosemary Events');
  await box.getByLabel('Business name').press('Enter');
  await page.locator('.voice-title').click(); // the owner goes on with something else
  make();
  await box.locator('option', { hasText: 'Rosemary Events' }).waitFor({ state: 'attached' });
  await expect.poll(() => shown.innerText()).toBe(before);
  await press(app, 'New business');
  await box.getByLabel('Business name').fill('Olive Catering');
  await box.getByLabel('Business name').press('Enter');
  await press(app, 'Create your first agent');
  await page.locator('.voice-template').first().click();
  await app.text('.voice-template-detail .ns-row').toContain('New draft in: Olive Catering');
  await expect.poll(() => page.locator('#business-switcher').textContent()).toContain('Olive Catering');
  (await platform.area('voice-agents')).switchAccess(false);
  await page.locator('#btn-embed-reload').click();
  await app.text('#embed-host [role=alert]').toBe('This feature is unavailable for this account.');
});

test('a flow saved as a template serves in the other business, and is archived and restored', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const { page } = app;
  const templates = app.texts('.voice-template strong');
  await press(app, 'More actions');
  await press(app, 'Save as template');
  await page.getByLabel('Template name').fill('Our order line');
  await press(app, 'Save template', 'dialog[open]');
  await notice(app).toBe('Template saved to your library: Our order line');

  await choose(app, 'Business', 'Levi Garden Design');
  await press(app, 'Create your first agent');
  await openTab(app, 'saved');
  await page.locator('.voice-template').click();
  await press(app, 'Create agent from template');
  await title(app).toBe('Order line');
  await card(app, 'Pickup').waitFor();

  await press(app, 'Templates');
  await openTab(app, 'saved');
  await page.locator('.voice-template').click();
  await press(app, 'Archive template');
  await box.getByRole('button', { name: 'Restore template' }).waitFor();
  await expect.poll(() => box.getByRole('button', { name: 'Create agent from template' }).count()).toBe(0);
  await press(app, 'Back to library');
  await templates.toEqual([]);
  await openTab(app, 'archived');
  await page.locator('.voice-template').click();
  await press(app, 'Restore template');
  await box.getByRole('button', { name: 'Create agent from template' }).waitFor();
  await press(app, 'Back to library');
  await templates.toEqual([]);
});

test('steps are added, moved, connected, edited and deleted, also by keyboard alone; one drag is one undo', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const { page } = app;
  const undo = box.getByRole('button', { name: 'Undo' });
  await card(app, 'Pickup').hover({ position: { x: 8, y: 8 } }); // waits until the steps stand still
  const from = (await card(app, 'Pickup').boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(from.x + 80, from.y + 60, { steps: 8 });
  await page.mouse.up();
  await about(app).toContain('Unsaved changes');
  await page.keyboard.press('Control+z');
  await about(app).not.toContain('Unsaved changes');
  await expect.poll(() => undo.isDisabled()).toBe(true);

  await box.getByRole('button', { name: 'Step', exact: true }).press('Enter');
  const name = box.getByLabel('Step name');
  await name.focus();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('Gift wrap');
  await card(app, 'Gift wrap').waitFor();
  const before = await card(app, 'Gift wrap').boundingBox();
  await card(app, 'Gift wrap').focus();
  await page.keyboard.press('Shift+ArrowRight');
  await expect.poll(async () => (await card(app, 'Gift wrap').boundingBox())!.x).not.toBe(before!.x);

  const edges = page.locator('.react-flow__edge');
  const count = await edges.count();
  await page.locator('[aria-label="Connect from Gift wrap"]').focus();
  await page.keyboard.press('Enter');
  await card(app, 'Goodbye').focus();
  await page.keyboard.press('Enter');
  await expect.poll(() => edges.count()).toBe(count + 1);
  await box.getByLabel('Transition condition').fill('Wrapped');
  await page.locator('.react-flow__edge-text', { hasText: 'Wrapped' }).waitFor();

  // in a text field, Ctrl+Z undoes only the typing and leaves the flow as it is
  await name.focus();
  await page.keyboard.press('Control+z');
  await card(app, 'Gift wrap').waitFor();
  await box.getByRole('button', { name: 'Delete step' }).press('Enter');
  await card(app, 'Gift wrap').waitFor({ state: 'detached' });
  await expect.poll(() => name.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.locator('.graph').focus();
  await page.keyboard.press('Control+z');
  await card(app, 'Gift wrap').waitFor();

  // texts typed for two steps are undone one by one
  await card(app, 'Gift wrap').click();
  await name.fill('Gift box');
  await card(app, 'Pickup').click();
  await name.fill('Collect');
  await undo.click();
  await card(app, 'Pickup').waitFor();
  await card(app, 'Gift box').waitFor();
  await undo.click();
  await press(app, 'Arrange flow');
  await expect
    .poll(async () => (await card(app, 'Gift wrap').boundingBox())!.y)
    .toBeGreaterThan((await card(app, 'Goodbye').boundingBox())!.y);
});

test('a dead end is found and mended, the change is compared and published, and an older revision only changes the draft', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const { page, platform } = app;
  await card(app, 'Birthday cake').click();
  await press(app, 'Remove connection');
  await press(app, 'Save');
  await page.locator('.voice-report button', { hasText: 'Connect this step to the next' }).first().waitFor();
  expect(platform.requests(`PUT ${AGENT}`)).toHaveLength(0);
  await card(app, 'Welcome').click();
  await page.locator('.voice-report button', { hasText: 'Birthday cake' }).first().click();
  await expect.poll(() => box.getByLabel('Step name').inputValue()).toBe('Birthday cake');

  await page.locator('[aria-label="Connect from Birthday cake"]').focus();
  await page.keyboard.press('Enter');
  await card(app, 'Pickup').focus();
  await page.keyboard.press('Enter');
  await box.getByRole('button', { name: 'Save', exact: true }).dblclick();
  await notice(app).toBe('Draft saved');
  expect(platform.requests(`PUT ${AGENT}`)).toHaveLength(1);
  await about(app).toBe('Draft 8 · Published revision available');

  await press(app, 'Review & publish');
  await app.texts('.voice-changes summary').toEqual(['Steps / Birthday cake / Transitions']);
  await press(app, 'Publish draft for new calls');
  await notice(app).toBe('Published for new calls. Active calls keep their revision.');
  await app.text('.voice-revision:has(.ns-badge)').toContain('Revision 4');
  await page.locator('.voice-revision', { hasText: 'Revision 1' }).click();
  await page.locator('.voice-revision[aria-pressed=true]', { hasText: 'Revision 1' }).waitFor();
  await press(app, 'Restore revision to draft');
  await notice(app).toBe('Revision restored to draft. It is not published yet.');
  await app.text('.voice-revision:has(.ns-badge)').toContain('Revision 4');
  await app.text('.voice-changes > p').toBe('No changes from this revision');

  (await platform.area('voice-agents')).changeElsewhere();
  await openTab(app, 'flow');
  await card(app, 'Welcome').click();
  await box.getByLabel('Step name').fill('Hello');
  await press(app, 'Save');
  await app.text('.voice-editor > [role=alert]').toContain('This was changed somewhere else');
  await card(app, 'Hello').waitFor();
  await about(app).toContain('Unsaved changes');

  // after a refresh the edits are applied to the newer version; where both sides changed the same, the owner chooses
  await openTab(app, 'settings');
  await box.getByLabel('Opening — identify as an AI assistant').fill('Shalom!');
  await page.locator('#btn-embed-reload').click();
  await page.locator('.earlier-changes').waitFor();
  await press(app, 'Save');
  await app.text('dialog.ns-dialog h2').toBe('This was changed elsewhere');
  await press(app, 'Save mine over it', 'dialog.ns-dialog');
  await notice(app).toBe('Draft saved');
  await openTab(app, 'settings');
  await expect
    .poll(() => box.getByLabel('Opening — identify as an AI assistant').inputValue())
    .toBe('Shalom!');
});

test('the chat proposes a change that is read, previewed and saved, and not applied over a later edit', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const ask = async (text: string) => {
    await openTab(app, 'author');
    await box.getByLabel('Agent instructions').fill(text);
    await press(app, 'Send');
  };
  const preview = box.getByRole('button', { name: 'Preview proposal in graph' });
  await ask('Ask for an email too');
  await app.texts('.voice-proposal summary').toContain('Fields / Email address');
  await preview.click();
  await about(app).toContain('Unsaved changes');
  await press(app, 'Save');
  await notice(app).toBe('Draft saved');

  await ask('Ask where to deliver');
  await preview.waitFor();
  await card(app, 'Welcome').click();
  await box.getByLabel('Step name').fill('Hello');
  await openTab(app, 'author');
  await app.text('.voice-warning').toContain('The draft changed since this proposal.');
  await expect.poll(() => preview.isDisabled()).toBe(true);
});

test('unsaved edits outlast the chat and another theme, and are asked about before they would be lost', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const { page } = app;
  await card(app, 'Welcome').click();
  await box.getByLabel('Step name').fill('Hello');
  await card(app, 'Hello').waitFor();
  await leaveScreen(app);
  await page.evaluate('desktopTheme.set("light")');
  await openScreen(app, 'phone');
  await card(app, 'Hello').waitFor();
  await about(app).toContain('Unsaved changes');

  await page.locator('#btn-embed-reload').click();
  await page.locator('.earlier-changes').waitFor();
  await card(app, 'Hello').waitFor();
  await choose(app, 'Voice agent', 'Catering desk');
  await question(app).toHaveLength(1);
  await answer(app, 'Keep editing');
  await card(app, 'Hello').waitFor();
  await choose(app, 'Voice agent', 'Catering desk');
  await question(app).toEqual(['You have unsaved edits. Leave and discard them?']);
  await answer(app, 'Discard');
  await title(app).toBe('Catering desk');
  await choose(app, 'Voice agent', 'Order line');
  await card(app, 'Welcome').waitFor();

  // if the owner has changed nothing, a colleague's changes show when the screen is opened again
  await about(app).toContain('Draft 7');
  await leaveScreen(app);
  (await app.platform.area('voice-agents')).changeElsewhere();
  await openScreen(app, 'phone');
  await about(app).toBe('Draft 8 · Published revision available');
});

test('a follow-up outlasts the chat, and another language too, and is asked about before another tab or another agent', async () => {
  const app = await sharedApp();
  const box = await openAgents(app);
  const { page } = app;
  await openTab(app, 'leads');
  await page.locator('.voice-leads .web-row').first().click(LONG);
  const notes = box.getByLabel('Business notes');
  await notes.fill('Has a dog');
  await leaveScreen(app);
  await openScreen(app, 'phone');
  await expect.poll(() => notes.inputValue()).toBe('Has a dog');

  for (const [leave, asked] of [
    [() => openTab(app, 'flow'), 'Discard unsaved follow-up edits?'],
    [() => choose(app, 'Voice agent', 'Catering desk'), 'You have unsaved edits. Leave and discard them?'],
  ] as const) {
    await leave();
    await question(app).toEqual([asked]);
    await answer(app, 'Keep editing');
    await expect.poll(() => notes.inputValue()).toBe('Has a dog');
  }
  // edits that weren't saved survive a change of language
  for (const language of ['he', 'en']) {
    await page.locator('#lang-select').selectOption(language, { force: true });
    await expect.poll(() => page.locator('html').getAttribute('lang')).toBe(language);
  }
  await expect.poll(() => notes.inputValue()).toBe('Has a dog');
  await openTab(app, 'flow');
  await answer(app, 'Discard');
  await card(app, 'Pickup').waitFor();
  await choose(app, 'Voice agent', 'Catering desk');
  await title(app).toBe('Catering desk');
});

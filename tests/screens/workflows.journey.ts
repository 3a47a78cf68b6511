import { expect, test } from 'vitest';
import { speak } from '../support/frame.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { openScreen, openTab, press, profileFilesWith } from '../support/screens.ts';

const WORKFLOWS = '/audiences/workflows';
const LONG = { timeout: 30_000 };

const toast = (app: Journey) => app.texts('.ns-toast');
const card = ({ page }: Journey, name: string) => page.locator(`.graph-card[aria-label="${name}"]`);
const cards = ({ page }: Journey) =>
  page.locator('.graph-card').evaluateAll((all) => all.map((one) => one.ariaLabel));
const question = (app: Journey) => app.texts('dialog[open] h2');
const answer = (app: Journey, name: string) => press(app, name, 'dialog[open]');
const keys = async ({ page }: Journey, ...all: string[]) => {
  for (const key of all) await page.keyboard.press(key);
};

async function openWorkflows(app: Journey) {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  return openScreen(app, 'outreach', WORKFLOWS);
}

test('a workflow is mended, approved and launched, and a contact’s run is paused, resumed and stopped', async () => {
  const app = await sharedApp();
  const box = await openWorkflows(app);
  const { page, platform } = app;
  await press(app, 'Blank workflow');
  await card(app, 'WhatsApp template').waitFor();
  await press(app, 'Approve');
  await toast(app).toContain('Fix the errors before you approve this workflow.');
  await card(app, 'WhatsApp template').locator('.ns-badge.bad').waitFor();
  expect(platform.requests('PUT /api/audience/workflows/{journey}')).toHaveLength(0);

  await press(app, 'WhatsApp template: choose a template');
  await box
    .getByRole('combobox', { name: 'Template', exact: true })
    .selectOption({ label: 'weekly_news / en / Approved' });
  await press(app, 'Approve');
  await press(app, 'WhatsApp template: Fill in every personalized value.');
  await box.getByRole('textbox', { name: 'Values as JSON' }).fill('["{{first_name}}"]');
  await card(app, 'Wait for reply').click();
  await press(app, 'Add a reminder');
  await box.getByRole('textbox', { name: 'Message', exact: true }).fill('Still hungry?');
  await openTab(app, 'launch');
  await app.text('#embed-host .journey-warning').toBe('Approve the workflow before launching it.');
  await press(app, 'Approve');
  await toast(app).toContain('Workflow approved');

  await box.getByRole('combobox', { name: 'List', exact: true }).selectOption({ index: 1 });
  await page.locator('.journey-panel input[type=checkbox]').first().check();
  await page.locator('.journey-panel').getByRole('button', { name: 'Launch' }).dblclick();
  await page.locator('dialog[open]').getByText('People who get it:').waitFor();
  await answer(app, 'Launch');
  await toast(app).toContain('Workflow launched');
  expect(platform.requests('POST /api/audience/workflows/{journey}/launch')).toHaveLength(1);
  await expect.poll(() => page.locator('.graph-card .journey-figures').count(), LONG).toBeGreaterThan(1);
  const contacts = box.getByRole('combobox', { name: 'Contact' });
  const last = await contacts.locator('option').last().getAttribute('value');
  await contacts.selectOption(last);
  await press(app, 'Pause');
  await box.getByRole('button', { name: 'Resume' }).click(LONG);
  await box.getByRole('button', { name: 'Pause' }).waitFor(LONG);
  await press(app, 'Stop');
  await box.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached', ...LONG });
});

test('the run on display stays when a newer one comes, and a description takes no text while it is drafted', async () => {
  const app = await sharedApp();
  const box = await openWorkflows(app);
  const { page, platform } = app;
  const RUNS = 'GET /api/audience/workflows/{journey}/runs';
  const ada = { id: 'ada', status: 'active', contact_full_name: 'Ada' };
  platform.answer(RUNS, { body: { runs: [ada] }, times: 1 });
  await press(app, 'Send the menu');
  await openTab(app, 'runs');
  const contacts = box.getByRole('combobox', { name: 'Contact' });
  await expect.poll(() => contacts.inputValue()).toBe('ada');
  platform.answer(RUNS, { body: { runs: [{ ...ada, id: 'ben' }, ada] } });
  platform.answer('* /api/audience/data/runs/{run}', { body: {} });
  await press(app, 'Pause');
  await expect.poll(() => contacts.locator('option').count()).toBe(2);
  await expect.poll(() => contacts.inputValue()).toBe('ada');

  await press(app, 'All workflows');
  await box.getByText('Create with an agent').click();
  const text = page.locator('.journey-more textarea');
  await text.fill('Greet new customers');
  const draft = holdNext(app, 'POST /api/audience/workflows/draft');
  await press(app, 'Create draft');
  await expect.poll(() => text.isEditable()).toBe(false);
  draft();
  await card(app, 'Wait for reply').waitFor(LONG);
});

test('the keyboard alone adds, moves, connects and deletes steps, undo brings them back, and a circle is arranged', async () => {
  const app = await sharedApp();
  const box = await openWorkflows(app);
  const { page, platform } = app;
  await press(app, 'Catering inquiry');
  await card(app, 'End').waitFor();
  await page.locator('.graph:focus').waitFor(); // the editor reacts to keys only once it has the focus
  await keys(app, 'l');
  await app.text('#embed-host .journey-head').toContain('Not saved');
  await keys(app, 'Control+z');
  await keys(app, 'Control+k');
  await page.locator('dialog input:focus').waitFor();
  await page.keyboard.type('split');
  await keys(app, 'Enter');
  await card(app, 'Split').waitFor();
  const before = await card(app, 'Split').boundingBox();
  await card(app, 'Split').focus();
  await keys(app, 'ArrowDown', 'ArrowDown');
  await expect.poll(async () => (await card(app, 'Split').boundingBox())!.y).toBeGreaterThan(before!.y);

  const edges = page.locator('.react-flow__edge');
  const count = await edges.count();
  await page.locator('[aria-label="Connect from Split"]').focus();
  await keys(app, 'Enter');
  await card(app, 'End').focus();
  await keys(app, 'Enter');
  await expect.poll(() => edges.count()).toBe(count + 1);
  await box.getByLabel('Branch weight').fill('3');
  await page.locator('.react-flow__edge-text', { hasText: /^3$/ }).waitFor();

  await card(app, 'Split').focus();
  await keys(app, 'Enter', 'Delete');
  await card(app, 'Split').waitFor({ state: 'detached' });
  // the deleted step had the focus, which stays in the editor
  await page.locator('.journey-editor:focus-within').waitFor();
  await keys(app, 'Control+z');
  await card(app, 'Split').waitFor();
  await box.getByLabel('Name', { exact: true }).first().focus();
  await keys(app, 'Delete', 'v');
  await expect.poll(() => cards(app)).toContain('Split');

  // the field is locked while the app saves, and gets the focus back afterwards
  await card(app, 'End').click();
  const name = box.getByLabel('Name', { exact: true }).last();
  await name.focus();
  platform.answer('PUT /api/audience/workflows/{journey}', { delay: 500, times: 1 });
  await keys(app, 'End', '1', 'Control+s');
  await toast(app).toContain('Saved');
  await expect.poll(() => name.evaluate((field) => field === document.activeElement)).toBe(true);
});

test('unsaved edits are still there after leaving and after a restart, until the owner discards them', async () => {
  const app = await sharedApp();
  const box = await openWorkflows(app);
  const { page, platform } = app;
  const kept = page.locator('.earlier-changes');
  await press(app, 'Send the menu');
  await card(app, 'End').click();
  await box.getByLabel('Name', { exact: true }).last().fill('Goodbye');
  await card(app, 'Goodbye').waitFor();
  await openScreen(app, 'outreach', '/audiences/lists');
  await openScreen(app, 'outreach', WORKFLOWS);
  await card(app, 'Goodbye').waitFor();
  await page.locator('#btn-embed-reload').click();
  await openWorkflows(app);
  await press(app, 'Send the menu');
  await card(app, 'Goodbye').waitFor();
  await kept.waitFor();

  await press(app, 'All workflows');
  await question(app).toEqual(['Leave without saving?']);
  await answer(app, 'Keep editing');
  await card(app, 'Goodbye').waitFor();
  await press(app, 'All workflows');
  await answer(app, 'Leave without saving');
  await press(app, 'Send the menu');
  await card(app, 'End').waitFor();
  await expect.poll(() => kept.count()).toBe(0);

  // saving keeps the step that an agent adds while the owner edits
  await card(app, 'End').click();
  await box.getByLabel('Name', { exact: true }).last().fill('Bye');
  const elsewhere = async (method: string, path: string, body?: object) => {
    const answer = await app.qv2.webScreenFetch({
      ...{ method, path, headers: { 'content-type': 'application/json' } },
      body: body && { text: JSON.stringify(body), type: 'application/json' },
    });
    return JSON.parse(Buffer.from(Object.values(answer.body)).toString());
  };
  const all = '/api/audience/workflows';
  const { workflows } = await elsewhere('GET', `${all}?limit=50&offset=0&search=Send%20the%20menu`);
  const [{ id, graph, ...others }] = workflows;
  const step = { id: 'new', type: 'delay', label: 'An hour later', position: { x: 0, y: 0 }, data: {} };
  await elsewhere('PUT', `${all}/${id}`, { ...others, graph: { ...graph, nodes: [...graph.nodes, step] } });
  await press(app, 'Save');
  await toast(app).toContain('Saved');
  await card(app, 'An hour later').waitFor();
  expect(platform.requests('PUT /api/audience/workflows/{journey}').at(-1)?.body).toMatchObject({
    graph: { nodes: expect.arrayContaining([expect.objectContaining({ id: 'new' })]) },
  });

  // half-typed JSON is still in its step after a reload, until the owner discards all edits
  await card(app, 'Bye').click();
  await box.getByLabel('Name', { exact: true }).last().fill('See you');
  await card(app, 'Weekly news').click();
  const list = box.getByLabel('Values as JSON');
  const stood = await list.inputValue();
  await list.fill('[{');
  await page.locator('#btn-embed-reload').click();
  await openWorkflows(app);
  await press(app, 'Send the menu');
  await card(app, 'Weekly news').click();
  await expect.poll(() => list.inputValue()).toBe('[{');
  await press(app, 'Discard', '.earlier-changes');
  await card(app, 'Bye').waitFor();
  await expect.poll(() => list.inputValue()).toBe(stood);
});

test('a workflow that was only described runs from right to left in Hebrew, keeps its places, and comes back as a version', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await speak(app, 'he');
  const box = await openWorkflows(app);
  await box.getByText('יצירה בעזרת סוכן').click();
  await box.locator('.journey-more textarea').fill('לברך לקוחות חדשים');
  await press(app, 'יצירת טיוטה');
  await card(app, 'המתנה לתשובה').waitFor(LONG);
  const at = async (name: string) => (await card(app, name).boundingBox())!;
  await expect.poll(async () => (await at('המתנה לתשובה')).x).toBeLessThan((await at('פתיחה')).x);

  await card(app, 'המתנה לתשובה').hover({ position: { x: 20, y: 10 } }); // waits until the steps stand still
  const { x, y } = await at('המתנה לתשובה');
  await page.mouse.down();
  await page.mouse.move(x - 40, y + 90, { steps: 5 });
  await page.mouse.up();
  await openTab(app, 'versions');
  await press(app, 'שמירת גרסה');
  await box.locator('.journey-issues li').waitFor(LONG);
  const [saved] = platform.requests('PUT /api/audience/workflows/{journey}');
  const { nodes } = (
    saved!.body as { graph: { nodes: { id: string; position: { x: number; y: number } }[] } }
  ).graph;
  const { position } = nodes.find(({ id }) => id === 'wait')!;
  // the saved position is that of the left-to-right drawing, although Hebrew shows it mirrored
  expect(position.x).toBeGreaterThan(500);
  expect(position.y).toBeGreaterThan(220);

  await card(app, 'המתנה לתשובה').click();
  await keys(app, 'Delete');
  await card(app, 'המתנה לתשובה').waitFor({ state: 'detached' });
  await openTab(app, 'versions');
  await press(app, 'שחזור הגרסה הזו');
  await card(app, 'המתנה לתשובה').waitFor();
  await press(app, 'שמירה');
  await expect.poll(() => platform.requests('PUT /api/audience/workflows/{journey}').length).toBe(2);
});

test('merge fields fill a preview and are restored, and a notice that was lost on its way is queued once', async () => {
  const app = await sharedApp();
  const box = await openScreen(app, 'outreach', '/audiences/settings');
  const { page, platform } = app;
  const said = () => app.text('#embed-host .aud-form > [role=status]');
  await openTab(app, 'data');
  const link = box.getByLabel('Shared value').first();
  await link.fill('https://bakery.example/rye');
  await press(app, 'Save');
  await said().toBe('Saved. Messages not yet prepared will use the new values.');
  await page.getByText('Preview variables', { exact: true }).click();
  await box.getByRole('textbox', { name: 'Preview variables' }).fill('Join: {{global.workshop_link}}');
  await press(app, 'Preview saved data');
  await app.text('#embed-host .aud-rendered').toBe('Join: https://bakery.example/rye');
  await page.getByText('History and restore', { exact: true }).click();
  await box.getByRole('button', { name: 'Restore' }).nth(1).click();
  await expect.poll(() => link.inputValue()).toBe('https://bakery.example/workshop');
  await press(app, 'Add field');
  // while the owner types this key, it is the same as the first field's for a moment
  await box.getByLabel('Stable key').last().pressSequentially('workshop_link_2');
  await expect.poll(() => link.inputValue()).toBe('https://bakery.example/workshop');

  await page.getByText('Contact values', { exact: true }).click();
  await box.getByLabel('Find by email').fill(' Noa.Cohen@customers.example');
  await press(app, 'Find');
  await box.getByLabel('Favorite bread').fill('rye');
  await press(app, 'Save contact');
  await said().toBe('Contact saved');

  await page.getByText('Notify owner or team', { exact: true }).click();
  await box.getByLabel('Subject').fill('New order');
  await box.getByLabel('Message (variables supported)').fill('Look at it today.');
  await (await platform.area('audience')).dropNextAnswer();
  await press(app, 'Send notification');
  await app.text('#embed-host .aud-form > [role=alert]').toContain('No answer came.');
  await press(app, 'Send notification');
  await said().toBe('Queued. This is not yet a delivery receipt.');
  const ids = platform
    .requests('POST /api/audience/data/notifications')
    .map(({ body }) => (body as { request_id: string }).request_id);
  expect([ids.length, new Set(ids).size]).toEqual([2, 1]);
  expect((await platform.area('audience')).mailsSent().length).toBe(1);
});

test('an event from outside adds a contact and starts a workflow once, and its old secret no longer works', async () => {
  const app = await openApp();
  await app.mainView();
  const box = await openScreen(app, 'outreach', '/audiences/settings');
  const { page } = app;
  await openTab(app, 'events');
  await box.getByLabel('Connection name').fill('Workshop page');
  await box.getByLabel('Target list').selectOption({ label: 'Newsletter' });
  await box.getByLabel('What happens after joining?').selectOption({ label: 'Start Flow: Send the menu' });
  await press(app, 'Save connection draft');
  const told = box.locator('.ns-secret code');
  const secret = await told.innerText();
  await expect.poll(() => box.getByRole('button', { name: 'Activate connection' }).isDisabled()).toBe(true);
  await press(app, 'Test mapping and conditions');
  await press(app, 'Activate connection');
  await box.getByRole('button', { name: 'Pause' }).waitFor();

  const address = await page.locator('#embed-host code.literal').innerText();
  const post = async (key: string) => {
    const { pathname } = new URL(address);
    const response = await fetch(new URL(pathname, app.platform.address), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` },
      body: JSON.stringify({ event_id: 'seat-1', email: 'new@guests.example' }),
    });
    return response.status;
  };
  expect([await post(secret), await post(secret)]).toEqual([202, 200]);
  await press(app, 'Refresh history');
  await app.texts('#embed-host .aud-events > li > span').toHaveLength(1);
  await press(app, 'Rotate secret (invalidates the previous one)');
  await expect.poll(() => told.allInnerTexts()).not.toEqual([secret]);
  const next = await told.innerText();
  expect([await post(secret), await post(next)]).toEqual([401, 200]);
  await press(app, 'Close', '.ns-secret');
  await app.quit();
  expect([secret, next].flatMap((text) => profileFilesWith(app, text))).toEqual([]);
});

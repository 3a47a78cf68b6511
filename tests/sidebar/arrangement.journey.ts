import { expect, test } from 'vitest';
import { answered, openAgent, write } from '../support/chat.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { agentRow, reloadPage, switchTo, takeClock } from '../support/sidebar.ts';

const read = 'GET /api/agents/sidebar-layout';
const save = 'PUT /api/agents/sidebar-layout';
const office = {
  sections: [{ id: 'sec_office', name: 'Office', collapsed: false, sort: 'name' }],
  placement: { 'agent-ben': 'sec_office' },
  aliases: { 'agent-ben': 'Books' },
  pinned: ['agent-clara'],
  made_by_an_agent: true,
};

/** The agents in the order of the sidebar, without the agent manager, with the names of sections in brackets. */
const listed = ({ page }: Journey) =>
  expect.poll(async () => {
    const names = await page
      .locator('#agent-list :is(.agent-item:not(.manager) .name, .side-section-name)')
      .evaluateAll((all) =>
        all.map((one) => (one.matches('.name') ? one.textContent : `[${one.textContent}]`)),
      );
    return names.join(' ');
  });
const header = ({ page }: Journey, name: string) => page.locator('.side-section', { hasText: name });
const choose = ({ page }: Journey, name: string) =>
  page.locator('.floating-menu').getByText(name, { exact: true }).click();
const stored = (app: Journey) => expect.poll(async () => (await app.qv2.sidebarLayout()).layout);

async function fromMenu(app: Journey, agentId: string, entry: string) {
  await agentRow(app, agentId).click({ button: 'right' });
  await choose(app, entry);
}

async function type({ page }: Journey, name: string) {
  await page.locator('.name-field:focus').fill(name);
  await page.keyboard.press('Enter');
}

test('agents are arranged with the mouse, the menus and the keys, and stand so after a restart', async () => {
  const app = await openApp();
  await app.mainView();
  const { page } = app;
  await page.locator('#btn-new-section').click();
  await type(app, ' Front   shop ');
  await agentRow(app, 'agent-ben').dragTo(page.locator('.side-empty'));
  await agentRow(app, 'agent-iris').dragTo(agentRow(app, 'agent-ben'));
  await fromMenu(app, 'agent-omar', 'New section');
  await page.keyboard.press('Escape');
  await fromMenu(app, 'agent-clara', 'Pin');
  await header(app, 'Section 2').dragTo(header(app, 'Front shop'));
  await listed(app).toBe('[Pinned] Clara [Section 2] Omar [Front shop] Iris Ben [Agents] נועה');

  await agentRow(app, 'agent-ben').press('F2');
  await type(app, 'Accounts');
  await app.text(':focus .sub').toBe('Ben · Bookkeeping');
  await page.keyboard.press('Shift+F10');
  await page.keyboard.press('ArrowUp');
  await app.text(':focus').toBe('New section');
  await page.keyboard.press('Escape');
  await app.text(':focus .name').toBe('Accounts');
  await app.text('#chat-title').toContain('Maya');
  for (const key of ['Tab', 'Tab', 'Enter']) await page.keyboard.press(key);
  await app.text(':focus').toBe('Pin');
  await page.keyboard.press('Escape');
  await page.locator('.side-more:focus').waitFor();

  await header(app, 'Front shop').click({ button: 'right' });
  await choose(app, 'Name');
  await header(app, 'Section 2').getByRole('button').first().press('Enter');
  const arranged = '[Pinned] Clara [Section 2] [Front shop] Accounts Iris [Agents] נועה';
  await listed(app).toBe(arranged);

  await app.quit();
  const again = await openApp({ platform: app.platform, computer: app.computer });
  await listed(again).toBe(arranged);

  // the narrow sidebar shows every agent, even if its section is closed or the search doesn't find it
  await again.page.locator('#agent-search').fill('iris');
  await again.page.locator('#btn-side-fold').click();
  await agentRow(again, 'agent-clara').press('ArrowDown');
  await again.page.locator('[data-agent=agent-omar]:focus').waitFor();
  await again.page.keyboard.press('F2');
  await type(again, 'Oscar');
  await listed(again).toBe('Iris');
  await again.page.locator('#agent-search').fill('');
  await listed(again).toBe(arranged);

  // when a row disappears, the focus stays in the list
  await agentRow(again, 'agent-ben').press('Shift+F10');
  await choose(again, 'Section 2');
  await again.text(':focus .name').toBe('Iris');
});

test('a pin made while the arrangement cannot be read is added to it, and wipes nothing', async () => {
  const app = await sharedApp();
  await app.qv2.sidebarSave(office);
  const recover = app.platform.answer(read, { status: 503 });
  const refresh = await takeClock(app);
  await fromMenu(app, 'agent-iris', 'Pin');
  await app.text('#activity-text').toBe('The sidebar arrangement could not be saved');
  expect(app.platform.requests(save)).toHaveLength(1);

  recover();
  await refresh();
  await listed(app).toMatch(/^\[Pinned] Clara Iris \[Office] Books \[Agents]/);
  await stored(app).toMatchObject({ ...office, pinned: ['agent-clara', 'agent-iris'] });
});

test('a move made just before a switch of business is saved for its own business', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await app.qv2.sidebarSave(office);
  await takeClock(app);
  await page.clock.pauseAt(Date.now() + 5000);
  await fromMenu(app, 'agent-iris', 'Office');
  await switchTo(app, 'Levi Garden Design');
  await listed(app).toBe('Sofia Adam');
  await page.clock.resume();
  await expect.poll(() => platform.requests(save)).toHaveLength(2);
  await stored(app).toMatchObject({ sections: [], pinned: [] });

  await switchTo(app, 'Olive Street Bakery');
  await listed(app).toContain('[Office] Books Iris');
  await reloadPage(app);
  await listed(app).toContain('[Office] Books Iris');
});

test('a refresh doesn’t interrupt typing a name, a menu or a drag, and its changes show afterwards', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const refresh = await takeClock(app);
  const ben = agentRow(app, 'agent-ben');
  /**
   * Changes Ben and Omar, then refreshes the list. Ben's row mustn't be rebuilt while the owner is doing something in
   * it.
   */
  async function refreshWith(role: string) {
    await app.qv2.updateAgent('agent-ben', { role });
    await app.qv2.updateAgent('agent-omar', { name: `Omar ${role}` });
    await refresh();
    await app.text('#chat-title').toBe(`Omar ${role}`);
  }
  await openAgent(app, 'agent-omar');

  await ben.press('F2');
  await page.keyboard.type('Half a');
  await refreshWith('Wages');
  await page.keyboard.type(' name');
  expect(platform.requests(save)).toEqual([]);
  await page.keyboard.press('Enter');
  await app.text(':focus .meta').toMatch(/^Half a name.*Ben · Wages/s);

  await ben.click({ button: 'right' });
  await refreshWith('Taxes');
  await choose(app, 'Pin');
  await listed(app).toMatch(/^\[Pinned] Half a name \[Agents].*Omar Taxes/);

  await ben.hover();
  await page.mouse.down();
  await header(app, 'Agents').hover();
  await refreshWith('Audits');
  await expect.poll(() => ben.getAttribute('class')).toContain('dragging');
  await header(app, 'Agents').hover();
  await page.mouse.up();
  await listed(app).toMatch(/^[^[]*Omar Audits[^[]*$/);

  await page.clock.fastForward(1000);
  await stored(app).toMatchObject({ pinned: [], aliases: { 'agent-ben': 'Half a name' } });
  await app.qv2.sidebarSave(office);
  await refresh();
  await listed(app).toMatch(/^\[Pinned] Clara \[Office] Books/);
});

test('work that was handed on shows under its agent, opens with a click and is followed to its end', async () => {
  const app = await sharedApp();
  const { page } = app;
  await takeClock(app);
  await openAgent(app, 'agent-omar');
  await write(app, 'Prepare the offer. #delegate 2');
  await answered(app);
  const work = (state: string) => page.locator(`[data-agent=agent-omar] + .deleg-list [data-state=${state}]`);
  await expect.poll(() => work('failed').innerText()).toMatch(/^B\s+Book the delivery van/);

  await work('waiting').click();
  await app.text('.chat-head .meta').toMatch(/^Iris\s+Iris: Write the note/);
  await app.text('#messages').toContain('Should I send it today');
  await app.texts('#agent-list [aria-current]').toEqual([expect.stringContaining('Write the note')]);
  await page.locator('#btn-new-chat').click();
  await app.text('#chat-sub').toBe('Purchasing');
  await app.texts('#agent-list [aria-current] .name').toEqual(['Iris']);

  await expect
    .poll(() => page.clock.fastForward(8000).then(() => work('done').count()), { interval: 1200 })
    .toBe(1);
});

test('picked agents are paused together, a refusal is told, and picks end with their business', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  async function pick(agentId: string) {
    await agentRow(app, agentId).hover();
    await agentRow(app, agentId).getByRole('checkbox').click();
  }
  for (const agentId of ['agent-ben', 'agent-iris', 'agent-omar']) await pick(agentId);
  await page.locator('#agent-search').fill('ben');
  await app.text('.bulk-count').toBe('3 selected');
  platform.answer('PUT /api/agents/agent-iris', { status: 409 });
  await page.locator('.bulk-bar').getByRole('button', { name: 'Pause' }).click();
  await app.text('#activity-text').toBe('Couldn’t pause 1 of 3 selected agents.');
  await page.locator('#agent-search').fill('');
  await app.texts('.agent-item:has(.agent-status) .name').toEqual(['Omar', 'Ben']);

  await page.mouse.move(600, 300);
  await agentRow(app, 'agent-omar').press('ArrowDown');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await app.text('.bulk-count').toBe('1 selected');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await choose(app, 'Pin');
  await listed(app).toContain('[Pinned] Clara');
  await switchTo(app, 'Levi Garden Design');
  await listed(app).toContain('Sofia');
  await switchTo(app, 'Olive Street Bakery');
  await listed(app).toContain('Clara');
  await expect.poll(() => page.locator('.bulk-bar, .pick[aria-checked=true]').count()).toBe(0);
});

test('the links above the agents are reordered, hidden and brought back', async () => {
  const app = await sharedApp();
  const { page } = app;
  // hides all links but these three, so that the test doesn't depend on which screens exist
  await page.locator('.side-link').evaluateAll((all: HTMLElement[]) => {
    for (const link of all) link.hidden = !link.matches('#btn-mail-entry, #btn-phone, #btn-brain');
  });
  const shown = () =>
    expect.poll(() =>
      page.locator('.side-link:visible').evaluateAll((all) => all.map(({ id }) => id).join(' ')),
    );

  await page.locator('#btn-brain').dragTo(page.locator('#btn-mail-entry'));
  const phone = await page.locator('#btn-phone').innerText();
  await page.locator('#btn-side-view').click();
  await choose(app, phone);
  await shown().toBe('btn-brain btn-mail-entry');
  await stored(app).toMatchObject({
    nav_order: ['core', 'team', 'brain', 'mail', 'outreach', 'phone', 'social'],
    nav_hidden: ['phone'],
  });

  await page.locator('#btn-side-view').click();
  await choose(app, 'Reset the menu');
  await shown().toBe('btn-mail-entry btn-phone btn-brain');
});

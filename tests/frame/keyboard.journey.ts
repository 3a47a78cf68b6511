import { expect, test } from 'vitest';
import { commandOf, menuGroups } from '../../app/src/renderer/commands.ts';
import { SCREENS } from '../../app/src/renderer/screens/registry.ts';
import english from '../../app/src/renderer/words/window/en.json';
import { unofferedScreens } from '../support/test-screens.ts';
import { openAgent } from '../support/chat.ts';
import { gate } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { breakWayTo, unoffered } from './destinations.ts';

const focus = ({ page }: Journey) =>
  expect.poll(() =>
    page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent.trim()),
  );

async function choose({ page }: Journey, typed: string) {
  await page.keyboard.press('Control+k');
  await page.keyboard.type(typed);
  await page.keyboard.press('Enter');
}

/** Ctrl with a key of a Hebrew keyboard, which sends its own character and the key's usual code. */
async function pressInHebrew({ context, page }: Journey, key: string, code: string) {
  const tools = await context.newCDPSession(page);
  for (const type of ['rawKeyDown', 'keyUp'] as const)
    await tools.send('Input.dispatchKeyEvent', { type, key, code, modifiers: 2 });
  await tools.detach();
}

test('the palette leads to an agent, a conversation, a command and a business, and gives the focus back', async () => {
  const app = await sharedApp();
  const { page } = app;
  const box = page.locator('#input');

  await page.locator('#agent-search').focus();
  await choose(app, 'oma');
  await app.text('#chat-title').toBe('Omar');
  await focus(app).toBe('agent-search');
  await page.locator('#messages .msg').first().waitFor();

  await page.keyboard.press('Control+l');
  await choose(app, 'prices for');
  await page.locator('#messages [data-message-id=conversation-superseded-149]').waitFor();
  await focus(app).toBe('input');
  await expect.poll(() => box.inputValue()).toBe('');

  await choose(app, 'image');
  await expect.poll(() => box.inputValue()).toBe('Create an image: ');
  await choose(app, 'build a sys');
  await expect.poll(() => box.inputValue()).toBe('Create an image: ');

  await page.keyboard.press('Control+k');
  await page.keyboard.press('ArrowUp');
  await focus(app).toBe('Quit'); // without a tray, "Quit" is the last entry
  await page.keyboard.press('ArrowDown');
  await focus(app).toBe('New conversation');
  await page.keyboard.type('zzz');
  await page.keyboard.press('Enter');
  await app.text('.palette-status').toBe('No results found');
  await page.keyboard.press('Escape');
  await focus(app).toBe('input');

  // the page behind the palette gets neither the focus nor key presses
  await page.keyboard.press('Control+k');
  await page.evaluate(() => document.getElementById('agent-search')?.focus());
  for (const key of ['Tab', 'Tab']) await page.keyboard.press(key);
  await page.locator('.command-palette input:focus').waitFor();
  await page.locator('[data-agent=agent-ben]').click({ force: true });
  await page.locator('.dialog-shade').waitFor({ state: 'detached' });
  await focus(app).toBe('input');
  await app.text('#chat-title').toBe('Omar');

  await choose(app, 'archived');
  await app.text('#workspace-title').toBe('Archived conversations');
  await expect
    .poll(() => page.locator('#btn-nav.has-destination #nav-label').textContent())
    .toBe('Archived conversations');
  await choose(app, 'teams');
  await focus(app).toBe('agent-search');
  await page.keyboard.press('Control+l');

  await choose(app, 'levi');
  await app.text('#chat-title').toContain('Ruth');
  await focus(app).toBe('input');
  expect(
    app.platform.requests().filter(({ method, path }) => method === 'POST' && /messages/.test(path)),
  ).toEqual([]);
});

test('the palette finds every panel and screen once, by its name', async () => {
  const app = await sharedApp();
  const { page } = app;
  await choose(app, 'api keys');
  await page.locator('#embed-host[data-screen=api_keys]').waitFor();
  await choose(app, 'goals');
  await app.text('#workspace-title').toContain('oals');

  await page.keyboard.press('Control+k');
  await app.text('.palette-rows').not.toContain('API keys');
  const keys = [
    ...menuGroups.flatMap(({ rows }) => rows.map(({ label }) => label)),
    ...Object.values(SCREENS).map(({ button }) => commandOf(button).label),
  ];
  const counts: Record<string, number> = {};
  for (const name of keys.map((key) => english[key])) {
    await page.locator('.command-palette input').fill(name);
    counts[name] = await page.locator('.palette-rows').getByRole('button', { name, exact: true }).count();
  }
  expect(Object.entries(counts).filter(([, count]) => count !== 1)).toEqual([[english.perm_keys_title, 0]]);
});

test('each shortcut in the help sheet works, also on a Hebrew keyboard, but not while a dialog is open', async () => {
  const app = await sharedApp();
  const { page, context } = app;
  await page.locator('#btn-team-live').waitFor();
  await openAgent(app, 'agent-omar');
  const pages = context.pages().length;

  await page.keyboard.press('F1');
  await page.keyboard.press('F1');
  await expect.poll(() => page.locator('.shortcut-sheet').count()).toBe(1);
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Control+k');
  await expect.poll(() => page.locator('dialog, #messages .start').count()).toBe(1);
  await page.keyboard.press('Escape');

  await pressInHebrew(app, 'מ', 'KeyN');
  await page.locator('#messages .start').waitFor();
  for (const [key, code, opened] of [
    ['ל', 'KeyK', '.command-palette'],
    ['.', 'Slash', '.shortcut-sheet'],
    ['ת', 'Comma', '#modal-settings'],
  ] as const) {
    await pressInHebrew(app, key, code);
    await page.locator(opened).waitFor();
    await page.keyboard.press('Escape');
    await page.locator(opened).waitFor({ state: 'hidden' });
  }

  await page.keyboard.press('Control+2');
  await page.locator('.side-app').first().waitFor();
  await page.keyboard.press('Control+1');
  const names = await page.locator('#agent-list [data-agent] .name').allInnerTexts();
  await page.locator('#agent-list [data-agent]').last().click();
  await page.keyboard.press('Alt+ArrowDown');
  await app.text('#chat-title').toContain('Maya');
  await page.keyboard.press('Alt+ArrowUp');
  await app.text('#chat-title').toBe(names.at(-1));

  await page.keyboard.press('Control+Shift+F');
  await focus(app).toBe('conv-search');
  expect(context.pages()).toHaveLength(pages);
  await page.keyboard.press('Control+Shift+T');
  await page.locator('#embed-host[data-screen=team]').waitFor();
});

test('the keyboard focus stays near its button when that is disabled, hidden, redrawn or removed with its row', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.locator('#chat-pane').evaluate((pane) => {
    const row = (name: string, press: (button: HTMLButtonElement) => void) => {
      const item = document.createElement('li');
      const button = item.appendChild(document.createElement('button'));
      button.textContent = name;
      button.onclick = () => press(button);
      return item;
    };
    const list = pane.appendChild(document.createElement('ul'));
    list.id = 'rows';
    list.append(
      row('Rests', (button) => (button.disabled = true)),
      row('Goes', (button) => button.parentElement!.remove()),
      row('Changes', (button) => button.replaceWith(button.cloneNode(true))),
      row('Hides', (button) => (button.hidden = true)),
    );
  });
  const press = async (name: string) => {
    await page.locator('#rows button', { hasText: name }).focus();
    await page.keyboard.press('Enter');
  };

  await press('Rests');
  await page.locator('#rows li:focus', { hasText: 'Rests' }).waitFor();
  await page
    .locator('#rows button:disabled')
    .evaluate((button: HTMLButtonElement) => (button.disabled = false));
  await page.locator('#rows button:focus', { hasText: 'Rests' }).waitFor();
  await press('Goes');
  await page.locator('#rows li:focus', { hasText: 'Changes' }).waitFor();
  await press('Changes');
  await page.locator('#rows button:focus', { hasText: 'Changes' }).waitFor();
  await press('Hides');
  await page.locator('#rows:focus').waitFor(); // the focused row has gone, so the list has the focus
});

test('after a dialog the focus is back at its button, though the list beneath was drawn anew meanwhile', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.locator('#chat-pane').evaluate((pane) => {
    const list = pane.appendChild(document.createElement('ul'));
    list.id = 'rows';
    const draw = () =>
      list.replaceChildren(
        ...['Rye', 'Wheat', 'Spelt'].map((name) => {
          const row = document.createElement('li');
          row.innerHTML = `<b data-row-name>${name}</b> <button>Edit</button>`;
          row.lastElementChild!.addEventListener('click', openDialog);
          return row;
        }),
      );
    function openDialog() {
      const dialog = document.body.appendChild(document.createElement('dialog'));
      dialog.innerHTML = '<button>Save</button> <button>Then</button>';
      const [save, then] = dialog.querySelectorAll('button');
      save!.onclick = () => (draw(), save!.remove(), then!.focus());
      dialog.onclose = () => dialog.remove();
      dialog.showModal();
    }
    draw();
  });
  const wheat = page.locator('#rows li', { hasText: 'Wheat' });
  await wheat.locator('button').focus();
  for (let round = 0; round < 2; round++) {
    for (const key of ['Enter', 'Enter', 'Escape']) await page.keyboard.press(key);
    await page.locator('dialog').waitFor({ state: 'detached' });
    await wheat.locator('button:focus').waitFor();
  }
});

test('F6 leads to the next part of the window, back with Shift, and never out of a dialog', async () => {
  const { page } = await sharedApp();
  const focused = (part: string) => page.locator(`${part} :focus`).waitFor();

  await page.locator('#agent-list [data-agent]').first().focus();
  await page.keyboard.press('F6');
  await focused('#sidebar > :not(nav)');
  await page.keyboard.press('Shift+F6');
  await focused('nav.agents');

  await page.keyboard.press('Control+,');
  await focused('#modal-settings');
  for (const key of ['F6', 'F6', 'F6', 'Shift+F6']) {
    await page.keyboard.press(key);
    await focused('#modal-settings');
  }

  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+k'); // the palette has a single part, so F6 stays in it
  await focused('.command-palette');
  await page.keyboard.press('F6');
  await page.locator('.command-palette [type=search]:focus').waitFor();
});

test('F6 and the arrow keys move between messages; Tab enters one, and its buttons name their message', async () => {
  const app = await sharedApp();
  const { page } = app;
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await openAgent(app, 'agent-omar');
  await choose(app, 'prices for');
  await page.locator('#messages [data-message-id=conversation-superseded-149]').waitFor();
  await page.locator('#input:focus').waitFor();

  await press('Shift+F6');
  await page.locator('#messages .msg:focus', { hasText: 'Answer 150' }).waitFor();
  await press('ArrowUp', 'ArrowUp');
  await page.locator('#messages .msg:focus', { hasText: 'Answer 148' }).waitFor();
  await press('Tab');
  await focus(app).toBe('the order page');
  await press('ArrowDown', 'Tab');
  await expect
    .poll(() =>
      page.evaluate(() => document.activeElement?.ariaLabelledByElements?.map(({ ariaLabel }) => ariaLabel)),
    )
    .toEqual(['Copy', expect.stringMatching(/^Question 149: .*\d/)]);
  await press('F6');
  await focus(app).toBe('input');
});

test('a date is typed in the order of the app’s language, not the system’s, also after it was changed', async () => {
  const { page } = await sharedApp();
  const isTypedAs = async (day: string) => {
    await page.keyboard.type('05032027');
    await expect.poll(() => page.locator('#day').inputValue()).toBe(day);
  };
  await page.evaluate(() => void (document.documentElement.lang = 'de'));
  // a date field that has the focus from the beginning, as in a dialog that has just opened
  await page.locator('#chat-pane').evaluate((pane) => {
    const field = Object.assign(document.createElement('input'), { type: 'date', id: 'day' });
    pane.append(field);
    field.focus();
  });
  await isTypedAs('2027-03-05');
  await page.evaluate(() => void (document.documentElement.lang = 'en'));
  await page.locator('#day').fill('');
  await page.locator('#day').blur();
  await page.locator('#day').focus();
  await isTypedAs('2027-05-03');
  await page.locator('#day').evaluate((field) => field.remove());
});

test('Tab passes a date field in one step in both directions, unless the date is only half typed', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.locator('#chat-pane').evaluate((pane) => {
    const date = Object.assign(document.createElement('input'), { type: 'datetime-local', id: 'date' });
    const ends = ['before', 'after'].map((id) => Object.assign(document.createElement('button'), { id }));
    pane.append(ends[0]!, date, ends[1]!);
    ends[0]!.focus();
  });
  for (const [key, reached] of [
    ['Tab', 'date'],
    ['Tab', 'after'],
    ['Shift+Tab', 'date'],
    ['1', 'date'],
    ['Tab', 'date'],
  ] as const) {
    await page.keyboard.press(key);
    await focus(app).toBe(reached);
  }
  await page.keyboard.type('232027');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('0915a');
  await expect.poll(() => page.locator('#date').inputValue()).toBe('2027-01-23T09:15');
  await page.keyboard.press('Tab');
  await focus(app).toBe('after');

  // when the owner returns to the date, a click still chooses the part to change, here the year
  for (const reached of ['date', 'before']) {
    await page.keyboard.press('Shift+Tab');
    await focus(app).toBe(reached);
  }
  await page.locator('#date').click({ position: { x: 60, y: 10 } });
  await page.keyboard.type('2031');
  await expect.poll(() => page.locator('#date').inputValue()).toBe('2031-01-23T09:15');
});

test('Settings and the palette open above everything in the window, whatever its z-index', async () => {
  const app = await sharedApp();
  const { page } = app;
  await page.locator('#btn-conversations').click();
  await page.locator('#conv-panel').evaluate((panel) => (panel.style.zIndex = '2147483647'));
  const isPanelOnTop = () =>
    page.locator('#conv-panel').evaluate((panel) => {
      const { x, y, width, height } = panel.getBoundingClientRect();
      return panel.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  for (const [keys, opened] of [
    ['Control+,', '#modal-settings'],
    ['Control+k', '.command-palette'],
  ] as const) {
    await expect.poll(isPanelOnTop).toBe(true);
    await page.keyboard.press(keys);
    await page.locator(opened).waitFor();
    await expect.poll(() => isPanelOnTop(), { message: opened }).toBe(false);
    await page.keyboard.press('Escape');
    await page.locator(opened).waitFor({ state: 'hidden' });
  }
});

test('every destination and every screen leads somewhere', async () => {
  const app = await sharedApp();
  await app.page.locator('#btn-team-live').waitFor();
  expect(await unoffered(app), 'No feature offers these destinations, so nothing can open them').toEqual([]);
  expect(await unofferedScreens(app), 'These screens have a row in the registry and nothing to show').toEqual(
    [],
  );
});

test('on the sign-in view, only the shortcut for the list of shortcuts works', async () => {
  const app = await openApp({ signedOut: true });
  const { page } = app;
  await page.locator('#auth-card').waitFor();
  for (const keys of ['Control+k', 'Control+,', 'Control+2', 'Control+/']) await page.keyboard.press(keys);
  await app.texts('dialog h2').toEqual(['Keyboard shortcuts']);
  await expect.poll(() => page.locator('.side-mode-apps, .modal:not(.hidden)').count()).toBe(0);
});

test('the menu lists what is available and not in the sidebar, is searched by description, and fits a narrow window', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const menu = page.locator('#nav-menu');
  const row = (id: string) => menu.locator(`[data-row=${id}]`);
  const open = () => page.locator('#btn-nav').click();
  const clock = await platform.area('time-clock');
  clock.switchTo(false);

  await open();
  await row('btn-time-clock').waitFor({ state: 'detached' });
  await expect.poll(() => row('btn-settings').count()).toBe(1);
  await page.keyboard.press('Escape');
  await focus(app).toBe('btn-nav');

  clock.switchTo(true);
  const clockAccess = gate();
  platform.answer('GET /api/time-clock/access', { until: clockAccess.opened });
  await breakWayTo(app, 'btn-goals');
  await open();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowRight');
  await expect
    .poll(() =>
      menu.locator('[data-row=btn-outreach], [data-row=btn-vault], [data-row=btn-time-clock]').count(),
    )
    .toBe(0);
  clockAccess.open();
  await row('btn-time-clock').waitFor();
  await focus(app).toBe('Background tasks');

  await page.keyboard.type('systems'); // also in the description of an earlier row
  await app.text('#nav-menu .nav-row').toBe('Your systems');
  await page.locator('#nav-search').fill('');
  await page.keyboard.type('passwords');
  await app.texts('#nav-menu :is(h3, button)').toEqual(['Advanced', 'Vault']);
  await page.keyboard.press('Enter');
  await app.text('#workspace-title').toBe('Vault');
  await expect.poll(() => menu.isVisible()).toBe(false);
  await page.locator('#btn-workspace-back').click();

  await open();
  await expect.poll(() => row('btn-vault').count()).toBe(0);
  await row('advanced').click();
  await row('btn-goals').click();
  await app.text('#activity-text').toBe('It leads nowhere');

  await page.locator('#btn-apps-home').click();
  await open();
  await expect.poll(() => menu.locator('[data-row=btn-outreach], [data-row=btn-vault]').count()).toBe(2);
  await page.setViewportSize({ width: 400, height: 600 });
  await menu.waitFor({ state: 'hidden' });
  await open();
  await expect.poll(() => menu.boundingBox()).toMatchObject({ x: 12, width: 376 });
  await page.keyboard.type('zzz');
  await app.text('#nav-rows').toBe('Nothing matches');
});

test('the tools open at the plus button, and long text grows the composer to 45 % of the window', async () => {
  const app = await sharedApp();
  const { page } = app;
  const box = page.locator('#input');
  await page.setViewportSize({ width: 1000, height: 800 });
  await openAgent(app, 'agent-ben');
  const height = () => box.evaluate(({ clientHeight }) => clientHeight);
  const atRest = await height();

  await box.fill('line\n'.repeat(60));
  await expect.poll(() => height()).toBe(360);
  await box.fill('');
  await expect.poll(() => height()).toBe(atRest);

  await page.locator('#btn-composer-tools').click();
  await page.locator('#btn-composer-tools').click();
  await expect.poll(() => page.getByRole('menu').count()).toBe(0);
  await page.keyboard.press('Enter');
  await focus(app).toBe('Build a system');
  await page.keyboard.press('Enter');
  await focus(app).toBe('input');
  await expect.poll(() => box.inputValue()).toBe('Build a system: ');
});

// Agents use the owner's keyboard and mouse, on a display with real windows.
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ask as readAnswer } from '../../app/src/shell/desktop/x11.ts';
import { hasControlledDesktop, startControlledDesktop } from '../support/controlled-desktop.ts';
import { openHands } from '../support/hands.ts';
import { openApp } from '../support/journey.ts';
import { processesOn } from '../support/processes.ts';
import { stackedWindows, xdotool } from '../support/real-input.ts';

type Fields = Record<string, any>;

async function openComputerSession() {
  const desktop = await startControlledDesktop();
  const app = await openHands(openApp({ env: desktop.env }));
  await app.qv2.permissionsSetMode('bypass');
  const start = (session_id: string, mode = 'computer') =>
    app.ask('control_session', { session_id, mode }).outcome;
  expect(await start('hands')).toMatchObject({ status: 'completed' });
  const ask = (op: string, fields: Fields = {}) =>
    app.ask('control_step', { session_id: 'hands', op, ...fields });
  async function step(op: string, fields?: Fields) {
    const { result, error } = await ask(op, fields).outcome;
    return error ? error : (result as Fields);
  }
  const see = async () => (await step('snapshot')) as Fields;
  const find = (look: Fields, text: string) => look.elements.find((one: Fields) => one.text === text).i;
  return { ...app, desktop, start, ask, step, see, find };
}

/** The keyboard's mapping. It changes while a key is borrowed to type a character that the keyboard lacks. */
function keyboardOf({ display: { X, server } }: Awaited<ReturnType<typeof startControlledDesktop>>) {
  const { min_keycode: first, max_keycode: last } = server;
  return readAnswer<number[][]>((answer) => X.GetKeyboardMapping(first, last - first + 1, answer));
}

test.skipIf(!hasControlledDesktop)(
  'an agent fills in a form by its controls, and stops if the screen has changed since it looked',
  { timeout: 120_000 },
  async () => {
    const { desktop, step, see, find, start } = await openComputerSession();
    const closeForm = await desktop.openForm('Order form');
    const look = await see();
    expect(look).toMatchObject({
      ui_elements: true,
      multi_step: true,
      front_window: { title: 'Order form' },
    });
    const secret = look.elements.find(({ password }: Fields) => password);
    const customer = { element_index: find(look, 'Customer'), snapshot_id: look.snapshot_id };
    expect(await step('click_element', customer)).toMatchObject({ done: true, verified: true });
    expect(await step('type', { text: 'Dana & Söhne, שלום עולם 👋' })).toEqual({
      done: true,
      typed: 'match',
    });
    const renamed = { element_index: find(look, 'Renamed by the customer') };
    expect(await step('click_element', renamed)).toMatchObject({
      code: 'stale_observation',
      detail: expect.stringContaining('is now "Dana'),
    });
    await step('click_element', { element_index: secret.i });
    expect(await step('type', { text: 'sourdough' })).toEqual({ done: true, typed: 'protected' });
    expect(await step('click_element', { ...customer, snapshot_id: 'older' })).toMatchObject({
      code: 'stale_observation',
      detail: 'the index belongs to an older look',
    });

    const again = await see();
    const chain = [
      { op: 'click_element', element_index: find(again, 'Customer') },
      { op: 'key', keys: 'ctrl+a' },
      { op: 'type', text: 'אבג' },
      { op: 'click_element', element_index: find(again, 'Save') },
    ];
    expect(await step('run_steps', { steps: chain })).toMatchObject({ executed: 4, stopped_at: -1 });
    await desktop.openForm('Another form', 'Delete');
    expect(await step('run_steps', { steps: chain })).toMatchObject({
      executed: 0,
      stopped_at: 0,
      stopped_reason: 'window_changed',
    });
    closeForm();
    await expect.poll(async () => (await desktop.windows()).length).toBe(3);
    const gone = await step('click_element', { element_index: find(again, 'Save') });
    expect(gone).toMatchObject({ code: 'stale_observation', detail: expect.stringContaining('no longer') });
    expect(await start('other')).toMatchObject({
      status: 'failed',
      result: { error: 'computer_busy', busy_session_id: 'hands' },
    });
  },
);

test.skipIf(!hasControlledDesktop)(
  'nothing that an agent types lands in a window that the owner has brought to the front',
  { timeout: 120_000 },
  async () => {
    const { desktop, ask, step, see, find } = await openComputerSession();
    const places = new Map<string, number>();
    for (const title of ['Letter', 'Order form']) {
      await desktop.openForm(title);
      const { id } = (await desktop.windows()).find((window) => window.title === title)!;
      await xdotool('windowmove', id, places.size ? 600 : 20, 100);
      places.set(title, id);
    }
    const clickInto = (title: string) =>
      xdotool('mousemove', '--window', places.get(title)!, 250, 35, 'click', 1);
    const before = await keyboardOf(desktop);
    const look = await see();
    const customer = { element_index: find(look, 'Customer') };
    await step('click_element', customer);
    const typing = ask('type', { text: 'A long story, סיפור ארוך. '.repeat(70) });
    await expect.poll(() => keyboardOf(desktop)).not.toEqual(before);
    await clickInto('Letter');
    expect(await typing.outcome).toMatchObject({
      status: 'completed',
      result: { code: 'window_changed', detail: expect.stringMatching(/after \d+ of 1820 characters/) },
    });
    expect(await step('click_element', customer)).toMatchObject({ code: 'window_changed' });
    expect((await desktop.windows()).find(({ focused }) => focused)?.title).toBe('Letter');

    const letter = await see();
    expect(letter.front_window.title).toBe('Letter');
    // this control takes its name from the text in the form, so its old name shows that nothing was typed there
    find(letter, 'Renamed by the customer');
    expect(await step('type', { text: 'Rye' })).toMatchObject({ typed: 'match' });
    await clickInto('Order form');
    for (const [op, fields] of [
      ['type', { text: 'never' }],
      ['key', { keys: 'ctrl+a' }],
      ['click', { fx: 0.1, fy: 0.3 }],
    ] as const)
      expect(await step(op, fields), op).toMatchObject({ done: false, code: 'window_changed' });
  },
);

test.skipIf(!hasControlledDesktop)(
  'an agent answers no card of its own, neither by mouse nor by keys; the owner still does',
  { timeout: 120_000 },
  async () => {
    const { desktop, step, see, find, ...app } = await openComputerSession();
    await app.qv2.permissionsSetMode('ask');
    const { display } = desktop;
    const screen = await readAnswer<{ width: number; height: number }>((answer) =>
      display.X.GetGeometry(display.root, answer),
    );
    const command = app.platform.queueAction({
      kind: 'run_command',
      payload: { command: 'echo mine' },
      agent_id: 'agent-maya',
      agent_name: 'Maya',
    });
    const { sheet } = await app.card('echo mine');
    async function placeOfAllow() {
      const box = (await sheet.getByRole('button', { name: 'Allow once' }).boundingBox())!;
      const window = (await stackedWindows(display)).find(({ height }) => height > 500)!;
      return [window.x + box.x + box.width / 2, window.y + box.y + box.height / 2].map(Math.round);
    }
    const [x = 0, y = 0] = await placeOfAllow();
    const there = { fx: x / screen.width, fy: y / screen.height };
    for (const op of ['click', 'double_click', 'right_click', 'move'])
      expect(await step(op, there), op).toMatch('a window of Zevovozo is in that place');
    await xdotool('mousemove', x, y); // the owner moves the mouse
    expect(await step('scroll')).toMatch('a window of Zevovozo is in that place');
    for (const [op, fields] of [['key', { keys: 'Return' }] as const, ['type', { text: '\n' }] as const])
      expect(await step(op, fields), op).toMatch('a window of Zevovozo has the keyboard');

    const closeForm = await desktop.openForm('Order form');
    const look = await see();
    await step('click_element', { element_index: find(look, 'Customer') });
    expect(await step('type', { text: 'Rye' })).toMatchObject({ typed: 'match' });
    for (const keys of ['ctrl+a', 'ctrl+c', 'End', 'ctrl+v', 'ctrl+shift+space'])
      expect(await step('key', { keys }), keys).toEqual({ done: true });
    await expect.poll(async () => JSON.stringify((await see()).elements)).toContain('RyeRye');
    closeForm();
    await expect
      .poll(async () => (await desktop.windows()).map(({ title }) => title))
      .not.toContain('Order form');

    await xdotool('mousemove', ...(await placeOfAllow()), 'click', 1);
    expect(await command.outcome).toMatchObject({ status: 'completed' });
  },
);

test.skipIf(!hasControlledDesktop)(
  'Stop on the banner ends a long text at once, and leaves the keyboard as it was',
  { timeout: 120_000 },
  async () => {
    const app = await openComputerSession();
    const { desktop, ask, step, see, find } = app;
    const { X } = desktop.display;
    const keyboard = () => keyboardOf(desktop);
    const before = await keyboard();
    await desktop.openForm('Order form');
    const look = await see();
    await step('click_element', { element_index: find(look, 'Customer') });
    const typing = ask('type', { text: 'A long story, סיפור ארוך. '.repeat(70) });
    await expect.poll(keyboard).not.toEqual(before);
    const banner = await app.pageOf('control-banner');
    const { x, y } = (await stackedWindows(desktop.display)).find(({ height }) => height === 44)!;
    await xdotool('mousemove', x + 600, y + 22, 'click', 1);
    const stoppedAt = Date.now();
    expect(await typing.outcome).toMatchObject({ status: 'cancelled', result: { error: 'cancelled' } });
    expect(Date.now() - stoppedAt).toBeLessThan(3000);
    await expect.poll(() => banner.isClosed()).toBe(true);
    await expect.poll(keyboard).toEqual(before);
    const keysDown = await readAnswer<Buffer>((answer) => X.QueryKeymap(answer));
    expect(keysDown.toString('hex')).toMatch(/^0{64}$/);
    expect(app.platform.requests('POST /api/desktop/sessions/{id}/stop')).toHaveLength(1);
    expect(await step('wait')).toMatch('stopped by the owner');
    await app.qv2.permissionsSetMode('read_only');
    for (const mode of ['browser', 'computer'])
      expect(await app.start(mode, mode)).toMatchObject({ status: 'denied' });
  },
);

test.skipIf(!hasControlledDesktop)(
  'after a kill during a control session, its helper process ends, and the next start reports the session',
  { timeout: 90_000 },
  async () => {
    const first = await openComputerSession();
    const { platform, computer, desktop } = first;
    await first.step('move', { fx: 0.5, fy: 0.5 });
    const helpers = () =>
      processesOn('input-helper.mjs').filter(({ pid }) =>
        readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`DISPLAY=${desktop.env.DISPLAY}\0`),
      );
    expect(helpers()).toHaveLength(1);
    await first.kill();
    await expect.poll(helpers).toEqual([]);
    expect(platform.requests('POST /api/desktop/sessions/{id}/stop')).toEqual([]);

    const again = await openHands(openApp({ platform, computer, env: desktop.env }));
    const stops = () => platform.requests('POST /api/desktop/sessions/{id}/stop').map(({ path }) => path);
    await expect.poll(stops).toEqual(['/api/desktop/sessions/hands/stop']);
    expect(await again.qv2.controlState()).toEqual([]);
  },
);

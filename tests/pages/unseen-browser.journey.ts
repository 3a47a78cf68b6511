// No part of the browser's own interface may appear. Only a real display shows that, since Playwright sees only pages.
import type { Locator } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import type { XTest } from 'x11';
import { ask, type Display } from '../../app/src/shell/desktop/x11.ts';
import { openWithForeignPage } from './foreign-page.ts';
import { elsewhere, pageAt } from './linked-pages.ts';
import { hasPracticeDesktop } from '../support/owners-desktop.ts';
import { stackedWindows, xdotool } from '../support/real-input.ts';

/** The X server's key codes. */
const modifiers = { ctrl: 37, shift: 50, alt: 64, super: 133 };
const locksAndModifiers = [37, 50, 62, 64, 66, 77, 78, 92, 105, 108, 133, 134, 203, 204, 205, 206, 207];
const keys = Array.from({ length: 247 }, (_, at) => 9 + at).filter((key) => !locksAndModifiers.includes(key));
/**
 * Keys that this test doesn't press: Ctrl+W, Super+W and Alt+F4 close the window, Ctrl+Shift+Space opens the launcher,
 * F6 leaves a page.
 */
const isOurs = (combination: string) =>
  /^(ctrl\+25|(ctrl\+)?super\+25|alt\+(super\+)?70|ctrl\+shift\+65|(.*\+)?72)$/.test(combination);

/**
 * The keys of the window's shortcuts, which also work in a foreign page: `command` with Ctrl or Super, `shifted` with
 * Shift as well, `alt` with Alt.
 */
const windowsKeys = {
  command: [10, 11, 45, 46, 51, 57, 59, 61, 87, 88, 106],
  shifted: [28, 41, 45, 59, 61, 106],
  alt: [80, 88, 111, 116],
};
function isWindows(held: readonly string[], key: number) {
  const [command, shift, alt] = [
    held.includes('ctrl') || held.includes('super'),
    ...['shift', 'alt'].map((name) => held.includes(name)),
  ];
  if (command) return !alt && windowsKeys[shift ? 'shifted' : 'command'].includes(key);
  return !shift && (alt ? windowsKeys.alt.includes(key) : key === 67); // 67 is F1
}

/** With Ctrl or Super these keys change the text size. */
const zoomKeys = [19, 20, 21, 82, 86, 90, 125];

/** All visible windows, also menus and bubbles that the window manager doesn't manage. */
async function allInSight(): Promise<string> {
  try {
    return await xdotool('search', '--onlyvisible', '--maxdepth', 1, '--name', '');
  } catch (failure) {
    if (!String(failure).includes('BadWindow')) throw failure;
    return allInSight(); // a window was closed while the windows were listed
  }
}

async function pressEveryKey(
  { X, root }: Display,
  held: (keyof typeof modifiers)[],
  isLeftOut: (key: number) => boolean,
) {
  const input = await ask<XTest>((answer) => X.require('xtest', answer));
  const move = (how: number, codes: number[]) =>
    codes.forEach((code) => input.FakeInput(how, code, 0, 0, 0, 0));
  const heldKeys = held.map((name) => modifiers[name]);
  const press = (codes: number[]) => (move(input.KeyPress, codes), move(input.KeyRelease, codes));
  press(heldKeys); // first the modifiers alone, since Alt alone opens a browser's menus
  const zooms = !held.includes('alt') && (held.includes('ctrl') || held.includes('super'));
  for (const key of keys)
    if (!(zooms && zoomKeys.includes(key)) && !isOurs([...held, key].join('+')) && !isLeftOut(key))
      press([...heldKeys, key]);
  await ask((answer) => X.GetGeometry(root, answer));
}

type Opened = Awaited<ReturnType<typeof openWithForeignPage>>;

/** For each kind of page, a function that gives a field in such a page the keyboard focus and returns the field. */
const fieldsIn: Record<string, (opened: Opened) => Promise<Locator>> = {
  async 'our page'({ fields: [[page, field]], click }) {
    await click(page, field, 1);
    return page.locator(field);
  },
  async 'a foreign page'({ fields: [, [page, field]], click }) {
    await click(page, field, 1);
    return page.locator(field);
  },
  async "another site's frame in a viewer"({ app, desktop }) {
    await app.qv2.openAuthed('/credit-usage');
    const viewer = await pageAt(app, `${app.platform.address}/credit-usage`);
    const frame = `<iframe src="${elsewhere(app, 'hello')}" style="position: fixed; inset: 0; width: 100%; height: 100%">`;
    await viewer.locator('body').evaluate((body, frame) => (body.innerHTML = frame), frame);
    const field = viewer.frameLocator('iframe').locator('input');
    const box = (await field.boundingBox())!;
    const { x, y } = (await stackedWindows(desktop.display)).at(-1)!;
    await xdotool('mousemove', Math.round(x + box.x + 20), Math.round(y + box.y + 20), 'click', 1);
    return field;
  },
};

describe.skipIf(!hasPracticeDesktop)('on a desktop', () => {
  test.for(Object.keys(fieldsIn))(
    'no combination of keys brings out the browser in %s',
    { timeout: 240_000 },
    async (where) => {
      const opened = await openWithForeignPage();
      const { desktop, app } = opened;
      const field = await fieldsIn[where]!(opened);
      // the page handles no key, so the browser gets each one; `isComposing` pauses the app's own shortcuts
      await field.evaluate((field, isOurs) => {
        const page = field.ownerDocument;
        const first = (name: string, hear: (event: Event) => void) =>
          page.defaultView!.addEventListener(name, hear, true);
        first('keydown', (event) => Object.defineProperty(event, 'isComposing', { value: true }));
        const stop = isOurs ? 'stopPropagation' : 'stopImmediatePropagation';
        page.addEventListener('keydown', (event) => (field.focus(), event[stop]()), true);
        for (const name of ['input', 'paste']) first(name, (event) => event.stopPropagation());
        first('submit', (event) => event.preventDefault()); // otherwise Enter would send the form and leave the page
      }, where === 'our page');
      const before = await allInSight();
      const names = Object.keys(modifiers) as (keyof typeof modifiers)[];
      for (let set = 0; set < 2 ** names.length; set++) {
        const held = names.filter((_name, at) => set & (1 << at));
        await pressEveryKey(desktop.display, held, (key) => where !== 'our page' && isWindows(held, key));
        // anything that the browser opened in the window would take the keyboard, and a reload would remove the page
        await xdotool('key', 'ctrl+a', 'type', `set${set}`);
        const titles = (await desktop.windows()).map(({ title }) => title);
        const what = `with ${held.join('+')}; windows: ${titles}`;
        await expect.poll(() => field.inputValue(), { message: what, timeout: 30_000 }).toBe(`set${set}`);
        expect(await allInSight(), what).toBe(before);
      }
      expect(app.computer.opened()).toEqual([]);
    },
  );

  test("a right click on text cuts and pastes by our menu, and never opens the browser's", async () => {
    const { fields, click } = await openWithForeignPage();
    const before = await allInSight();
    /** Chooses an entry of the right-click menu. `entry` counts only those that can be chosen. */
    async function choose([page, field]: (typeof fields)[number], entry: number) {
      await click(page, field, 3);
      await page.locator('html > [popover] >> nth=0').waitFor({ state: 'attached' });
      expect(await allInSight()).toBe(before);
      await xdotool('key', ...Array<string>(entry).fill('Down'), 'Return');
    }
    const values = () =>
      expect.poll(() => Promise.all(fields.map(([page, field]) => page.inputValue(field))));
    const [own, foreign] = fields;
    await foreign[0].evaluate(
      `addEventListener('contextmenu', (event) => event.stopImmediatePropagation(), true)`,
    );

    await click(...own, 1);
    await xdotool('type', 'flour');
    await xdotool('key', 'ctrl+a');
    await values().toEqual(['flour', '']);
    await choose(own, 1); // Cut
    await values().toEqual(['', '']);
    await choose(foreign, 1); // Paste
    await values().toEqual(['', 'flour']);
  });
});

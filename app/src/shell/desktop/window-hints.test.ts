// These tests run on a virtual display with a window manager.
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { startPracticeDisplay } from '../../../../tests/support/practice-desktop.ts';
import { findWindow, hideWindow, makeMinimised, panelStates, showWindow } from './window-hints.ts';
import { ask, connectDisplay, readNumbers, type Display } from './x11.ts';

const practice = await startPracticeDisplay();

describe.skipIf(!practice)('window hints', () => {
  let display: Display;
  let id: number;
  const until = (check: () => Promise<void>) => vi.waitFor(check, { interval: 5, timeout: 10_000 });
  const windows = () => readNumbers(display, display.root, display.atoms._NET_CLIENT_LIST);
  const active = async () => (await readNumbers(display, display.root, display.atoms._NET_ACTIVE_WINDOW))[0];

  function setTitle(window: number, title: string) {
    const { X, atoms } = display;
    X.ChangeProperty(0, window, atoms._NET_WM_NAME, atoms.UTF8_STRING, 8, Buffer.from(title));
    return X.sync();
  }
  function makeWindow(): number {
    const window = display.X.AllocID();
    display.X.CreateWindow(window, display.root, 0, 0, 300, 200);
    display.X.MapWindow(window);
    return window;
  }
  async function states() {
    const set = await readNumbers(display, id, display.atoms._NET_WM_STATE);
    return Object.entries(display.atoms).flatMap(([name, atom]) => (set.includes(atom) ? [name] : []));
  }

  beforeAll(async () => {
    vi.stubEnv('DISPLAY', practice!.address);
    display = (await connectDisplay())!;
    id = makeWindow();
    makeWindow();
    await until(async () => expect(await windows()).toHaveLength(2));
  });
  afterAll(() => {
    vi.unstubAllEnvs();
    display.X.terminate();
    practice!.stop();
  });

  it('finds a window by the title it is given', async () => {
    expect(await findWindow(display, (title) => setTitle(id, `${title} - Browser`))).toBe(id);
  });

  it('never shows a window of the app that begins minimised, until it is wanted', async () => {
    const { X, root } = display;
    const [wmClass, wmHints, text, iconic] = [67, 35, 31, 3];
    const wmState = await ask<number>((answer) => X.InternAtom(false, 'WM_STATE', answer));
    const window = X.AllocID();
    await makeMinimised(display, async () => {
      X.CreateWindow(window, root, 0, 0, 300, 200);
      X.ChangeProperty(0, window, wmClass, text, 8, Buffer.from('crx_app\0Browser\0'));
      await until(async () => expect(await readNumbers(display, window, wmHints)).not.toEqual([]));
      X.MapWindow(window);
    });
    await until(async () => expect((await readNumbers(display, window, wmState))[0]).toBe(iconic));
    await hideWindow(display, window, []);
    await showWindow(display, window);
    await until(async () => expect(await active()).toBe(window));
    await hideWindow(display, window);
  });

  it('keeps a panel on top and off the taskbar when it was hidden and shown', async () => {
    await hideWindow(display, id, panelStates);
    expect(await windows()).not.toContain(id);
    await showWindow(display, id);
    const panel = ['_NET_WM_STATE_ABOVE', '_NET_WM_STATE_SKIP_TASKBAR'];
    await until(async () => expect(await states()).toEqual(panel));
    await hideWindow(display, id);
    expect(await windows()).not.toContain(id);
    await showWindow(display, id);
    await until(async () => expect(await states()).toEqual(panel));
  });

  it('ends each call only when the window manager has followed, so that a quick change loses no window', async () => {
    for (let round = 0; round < 20; round++) {
      await hideWindow(display, id);
      expect(await windows()).not.toContain(id);
      await showWindow(display, id);
      expect(await windows()).toContain(id);
    }
  });

  it('hides a minimised window, and shows it with the focus or without', async () => {
    const iconic = 3;
    await until(async () => expect(await active()).toBe(id));
    display.X.SendClientMessage(display.root, id, display.atoms.WM_CHANGE_STATE, 32, [iconic]);
    await until(async () => expect(await active()).not.toBe(id));
    await hideWindow(display, id);
    expect(await windows()).not.toContain(id);

    await showWindow(display, id, { focus: false });
    expect(await windows()).toContain(id);
    expect(await active()).not.toBe(id);
    await showWindow(display, id);
    await until(async () => expect(await active()).toBe(id));
  });
});

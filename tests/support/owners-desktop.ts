// All parts of the practice desktop together, for journeys that need real windows, a tray or a keyring.
import { existsSync } from 'node:fs';
import { onTestFinished, vi } from 'vitest';
import { ask, connectDisplay, readNumbers, readProperty } from '../../app/src/shell/desktop/x11.ts';
import {
  pressKeys,
  startPracticeBus,
  startPracticeDisplay,
  startPracticeKeyring,
  startPracticeNotices,
  startPracticeTray,
} from './practice-desktop.ts';

/** Whether these programs are installed, for `test.skipIf(!hasPracticeDesktop)`. `npm test` installs them if it may. */
export const hasPracticeDesktop = ['Xvfb', 'openbox', 'dbus-daemon', 'xdotool'].every((name) =>
  existsSync(`/usr/bin/${name}`),
);

/** Starts the practice desktop until the test ends. Start the app with the returned `env`. */
export async function startPracticeDesktop({ keepsKeys = true } = {}) {
  const [bus, screen] = await Promise.all([startPracticeBus(), startPracticeDisplay({ keepsKeys })]);
  if (!bus || !screen) throw new Error('The practice desktop did not start');
  const env = { DISPLAY: screen.address, DBUS_SESSION_BUS_ADDRESS: bus.address };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  const [display, tray, keyring, notices] = await Promise.all([
    connectDisplay(),
    startPracticeTray(),
    startPracticeKeyring(),
    startPracticeNotices(),
  ]);
  if (!display) throw new Error('The practice display does not answer');
  onTestFinished(() => {
    vi.unstubAllEnvs();
    display.X.terminate();
    for (const part of [tray, keyring, notices, screen, bus]) part.stop();
  });

  const { X, root, atoms } = display;
  const atomOf = (name: string) => ask<number>((answer) => X.InternAtom(false, name, answer));
  const minimised = await atomOf('_NET_WM_STATE_HIDDEN');
  const closeRequest = await atomOf('_NET_CLOSE_WINDOW');

  async function describe(id: number, focused: number | undefined) {
    const states = await readNumbers(display!, id, atoms._NET_WM_STATE);
    return {
      id,
      title: (await readProperty(display!, id, atoms._NET_WM_NAME)).toString(),
      focused: id === focused,
      minimised: states.includes(minimised),
      maximised: states.includes(atoms._NET_WM_STATE_MAXIMIZED_HORZ),
      onTop: states.includes(atoms._NET_WM_STATE_ABOVE),
    };
  }

  return {
    env,
    display,
    tray,
    notices,
    /** The windows that the window manager lists, oldest first. Hidden windows aren't among them. */
    async windows() {
      const [focused] = await readNumbers(display, root, atoms._NET_ACTIVE_WINDOW);
      const ids = await readNumbers(display, root, atoms._NET_CLIENT_LIST);
      const found = await Promise.allSettled(ids.map((id) => describe(id, focused))); // a window may be closing just now
      return found.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
    },
    pressCloseButton: (id: number) => X.SendClientMessage(root, id, closeRequest, 32, [0, 2]),
    /** Presses keys together, named by their X11 symbols. */
    press: (...symbols: number[]) => pressKeys(display, symbols),
  };
}

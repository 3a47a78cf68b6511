// On a display and a bus of their own, with a practice tray.
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import {
  pressKeys,
  startPracticeBus,
  startPracticeDisplay,
  startPracticeTray,
} from '../../../../tests/support/practice-desktop.ts';
import { busItself, callBus, connectBus, offerObject } from './bus.ts';
import { openLinuxDesktop } from './linux.ts';
import { connectDisplay, readProperty } from './x11.ts';

const app = { id: 'practice', title: 'Practice', profile: '', program: { command: 'node', args: [] } };
const icon = join(import.meta.dirname, '../../../assets/tray.png');
const [bus, display] = await Promise.all([startPracticeBus(), startPracticeDisplay()]);
const until = (check: () => void) => vi.waitFor(check, { interval: 5 });

beforeAll(() => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus?.address);
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', bus?.address);
  vi.stubEnv('DISPLAY', display?.address);
});
afterAll(() => {
  vi.unstubAllEnvs();
  bus?.stop();
  display?.stop();
});

describe.skipIf(!bus)('on a bus', () => {
  it('puts the icon into every tray that appears, and knows when there is none', async () => {
    const { desktop, stop } = await openLinuxDesktop(app);
    const clicked = vi.fn();
    desktop.tray.show(icon, clicked);
    expect(desktop.tray.available()).toBe(false);

    for (const round of [1, 2]) {
      const host = await startPracticeTray();
      await host.taken;
      await until(() => expect(desktop.tray.available()).toBe(true));
      await host.click();
      await until(() => expect(clicked).toHaveBeenCalledTimes(round));
      host.stop();
      await until(() => expect(desktop.tray.available()).toBe(false));
    }
    stop();
  });

  it('shows new words in the tray at once; a choice from a menu that is gone does nothing', async () => {
    const host = await startPracticeTray();
    const { desktop, stop } = await openLinuxDesktop(app);
    const [open, quit] = [vi.fn(), vi.fn()];
    desktop.tray.show(icon, () => {});
    desktop.tray.setMenu([{ label: 'Open_it', run: open }, 'line', { label: 'Quit', run: quit }]);
    await host.taken;
    const before = await host.menu();
    expect(before.map(({ label }) => label)).toEqual(['Open__it', 'line', 'Quit']);

    desktop.tray.setMenu([{ label: 'פתיחה', run: open }, 'line', { label: 'יציאה', run: quit }]);
    desktop.tray.setTooltip('3 waiting');
    await until(() => expect(host.told).toEqual(expect.arrayContaining(['LayoutUpdated', 'NewToolTip'])));
    expect(await host.read('ToolTip')).toEqual(['', [], '3 waiting', '']);
    await before[0]!.choose();
    await host.choose('יציאה');
    await until(() => expect(quit).toHaveBeenCalledTimes(1));
    expect(open).not.toHaveBeenCalled();
    host.stop();
    stop();
  });

  it('tells of sleep, waking and unlocking, each once', async () => {
    const system = (await connectBus('system'))!;
    await callBus(system, busItself, 'RequestName', 'su', 'org.freedesktop.login1', 0);
    const sleep = offerObject(system, '/org/freedesktop/login1', 'org.freedesktop.login1.Manager', {});
    const lock = offerObject(system, '/ScreenSaver', 'org.freedesktop.ScreenSaver', {});
    const { power, stop } = await openLinuxDesktop(app);
    const heard: string[] = [];
    for (const name of ['suspend', 'resume', 'unlock'] as const) power.on(name, () => heard.push(name));
    await new Promise((resolve) => setTimeout(resolve, 100)); // nothing says when the app begins to listen

    sleep('PrepareForSleep', 'b', true);
    sleep('PrepareForSleep', 'b', false);
    for (const isLocked of [true, true, false, false]) lock('ActiveChanged', 'b', isLocked);
    await until(() => expect(heard).toEqual(['suspend', 'resume', 'unlock']));
    system.disconnect();
    stop();
  });
});

describe.skipIf(!display)('on a display', () => {
  const [control, shift, space] = [0xffe3, 0xffe1, 0x20];

  it('hears a shortcut once, however long it is held, and leaves taken keys alone', async () => {
    const [first, second] = [await openLinuxDesktop(app), await openLinuxDesktop(app)];
    const keys = { modifiers: ['Control' as const, 'Shift' as const], key: 'Space' };
    const [heard, unheard] = [vi.fn(), vi.fn()];
    first.desktop.shortcuts.register(keys, heard);
    await first.display!.X.sync();
    second.desktop.shortcuts.register(keys, unheard);
    await second.display!.X.sync();

    await pressKeys(second.display!, [control, shift, space], 800); // keys begin to repeat after 660 ms
    await until(() => expect(heard).toHaveBeenCalled());
    await pressKeys(second.display!, [control, space]);
    first.desktop.shortcuts.unregisterAll();
    await first.display!.X.sync();
    await pressKeys(second.display!, [control, shift, space]);
    await second.display!.X.sync();
    await first.display!.X.sync();
    expect(heard).toHaveBeenCalledTimes(1);
    expect(unheard).not.toHaveBeenCalled();
    first.stop();
    second.stop();
  });

  it.each([
    ['empty', ''],
    ['in several scripts', 'Grüße, שלום, 你好 👋'],
    ['longer than a request may be', 'שלום '.repeat(100_000)],
  ])('puts a text on the clipboard that is %s', async (_which, text) => {
    const { desktop, stop } = await openLinuxDesktop(app);
    await desktop.clipboard.writeText(text);
    expect(await pasted()).toBe(text);
    stop();
  });

  /** What another program gets when it pastes. */
  async function pasted(): Promise<string> {
    const reader = (await connectDisplay())!;
    const { X, root, atoms } = reader;
    const window = X.AllocID();
    X.CreateWindow(window, root, 0, 0, 1, 1);
    const answered = new Promise<void>((resolve) => {
      X.on('event', ({ name }) => name === 'SelectionNotify' && resolve());
    });
    X.ConvertSelection(window, atoms.CLIPBOARD, atoms.UTF8_STRING, atoms.CLIPBOARD, 0);
    await answered;
    const text = (await readProperty(reader, window, atoms.CLIPBOARD)).toString();
    X.terminate();
    return text;
  }
});

it('starts and answers "not available" without display and buses', async () => {
  vi.stubEnv('DISPLAY', ':987');
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', 'unix:path=/nowhere');
  const { desktop, display: none, stop } = await openLinuxDesktop(app);
  desktop.tray.show(icon, () => {});
  desktop.shortcuts.register({ modifiers: [], key: 'F5' }, () => {});
  expect(none).toBeNull();
  expect(desktop.tray.available()).toBe(false);
  await expect(desktop.clipboard.writeText('text')).rejects.toThrow('no clipboard');
  stop();
});

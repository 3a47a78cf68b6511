// These tests run on a virtual display and a separate bus, with a fake tray.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { makePracticeComputer } from '../../../../tests/support/practice-computer.ts';
import {
  pressKeys,
  startPracticeBus,
  startPracticeDisplay,
  startPracticeNotices,
  startPracticePortal,
  startPracticeTray,
} from '../../../../tests/support/practice-desktop.ts';
import { busItself, callBus, connectBus, offerObject } from './bus.ts';
import { fileManager, openLinuxDesktop } from './linux.ts';

const app = {
  id: 'practice',
  title: 'Practice',
  icon: '',
  profile: '',
  program: { command: 'node', args: [] },
};
const icon = join(import.meta.dirname, '../../../assets/tray.png');
const [bus, display] = await Promise.all([startPracticeBus(), startPracticeDisplay()]);
const folder = mkdtempSync(join(tmpdir(), 'desktop-'));
const until = (check: () => void) => vi.waitFor(check, { interval: 5, timeout: 10_000 });

beforeAll(() => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus?.address);
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', bus?.address);
  vi.stubEnv('DISPLAY', display?.address);
});
afterAll(() => {
  vi.unstubAllEnvs();
  bus?.stop();
  display?.stop();
  rmSync(folder, { recursive: true });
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

  it('shows a notice as plain text, hears its click, and tells when there is no service or it refuses', async () => {
    const { desktop, stop } = await openLinuxDesktop(app);
    const [first, second] = [vi.fn(), vi.fn()];
    const notice = { title: 'A & B', body: '<a href="x">pay</a> & go', onClick: first };
    expect(await desktop.notices.show(notice)).toEqual({ shown: false, reason: 'unsupported' });

    const service = await startPracticeNotices();
    expect(await desktop.notices.show(notice)).toEqual({ shown: true });
    await desktop.notices.show({ title: 'שני', body: 'a\0b', onClick: second });
    expect(service.shown).toMatchObject([
      { title: 'A & B', body: '&lt;a href="x"&gt;pay&lt;/a&gt; &amp; go' },
      { title: 'שני', body: 'ab' },
    ]);
    service.shown[1]!.click();
    await until(() => expect(second).toHaveBeenCalledOnce());
    expect(first).not.toHaveBeenCalled();

    service.refuse('Too many notices');
    expect(await desktop.notices.show(notice)).toMatchObject({
      reason: 'refused',
      detail: expect.stringContaining('Too many notices'),
    });
    service.stop();
    stop();
  });

  it('shows a file in the file manager, or opens its folder where there is none', async () => {
    const { desktop, stop } = await openLinuxDesktop(app);
    const computer = makePracticeComputer();
    const path = process.env['PATH'];
    vi.stubEnv('PATH', computer.env.PATH);
    onTestFinished(() => (vi.stubEnv('PATH', path), computer.remove()));
    const file = join(computer.home, 'a b.txt');
    writeFileSync(file, '');
    await desktop.showInFolder(file);

    const manager = (await connectBus('session'))!;
    const shown = vi.fn();
    offerObject(manager, fileManager[1], fileManager[2], { methods: { ShowItems: ['ass', '', shown] } });
    await callBus(manager, busItself, 'RequestName', 'su', fileManager[0], 0);
    await desktop.showInFolder(file);
    expect(shown).toHaveBeenCalledWith([`file://${computer.home}/a%20b.txt`], '');
    expect(computer.opened()).toEqual([computer.home]);
    manager.disconnect();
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
    await new Promise((resolve) => setTimeout(resolve, 100)); // no event tells when the app has begun to listen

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

    // holds the keys long enough to repeat, which starts after 660 ms
    await pressKeys(second.display!, [control, shift, space], 800);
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

  it("asks with the system's dialog program, and counts only its first button as yes", async () => {
    const { dialogs, stop } = await openLinuxDesktop(app);
    const question = { title: 'T', message: '--help', detail: '$(id) <b>', yes: 'Allow', no: 'Deny' };
    const dialogProgram = (lines: string) =>
      writeFileSync(join(folder, 'zenity'), `#!/bin/sh\n${lines}\n`, { mode: 0o755 });
    const path = process.env['PATH'];
    vi.stubEnv('PATH', folder);
    onTestFinished(() => void vi.stubEnv('PATH', path));
    await expect(dialogs.question(question)).rejects.toThrow('ENOENT');

    dialogProgram(`printf '%s|' "$@" > ${folder}/seen`);
    expect(await dialogs.question(question)).toBe(true);
    expect(readFileSync(join(folder, 'seen'), 'utf8')).toContain('|--text=--help\n\n$(id) <b>|');
    expect(await dialogs.question({ ...question, yes: undefined })).toBe(false);
    dialogProgram('exit 1');
    expect(await dialogs.question(question)).toBe(false);
    dialogProgram('exec /bin/sleep 60');
    expect(await dialogs.question({ ...question, signal: AbortSignal.timeout(1) })).toBe(false);
    stop();
  });

  it.skipIf(!bus)("uses the desktop's own chooser where there is one", async () => {
    const { dialogs, stop } = await openLinuxDesktop(app);
    expect(await dialogs.choose({ kind: 'folder' })).toBeNull();

    const portal = await startPracticePortal();
    const opened = (count: number) => until(() => expect(portal.asked).toHaveLength(count));
    const files = dialogs.choose({ kind: 'files', accept: ['.pdf', 'image/*'] }, 0x2a);
    await opened(1);
    const saved = dialogs.choose({ kind: 'save', suggestedPath: '/home/דוח.pdf' });
    await opened(2);
    const wanted = [
      [0, '*.[pP][dD][fF]'],
      [1, 'image/*'],
    ];
    const filters = [
      ['.pdf image/*', wanted],
      ['*', [[0, '*']]],
    ];
    expect(portal.asked).toMatchObject([
      { member: 'OpenFile', parent: 'x11:2a', options: { multiple: true, filters } },
      { member: 'SaveFile', options: { current_name: 'דוח.pdf', current_folder: Buffer.from('/home\0') } },
    ]);
    portal.asked[1]!.answer([]);
    portal.asked[0]!.answer(['/a b/100%.txt', '/שלום']);
    expect(await Promise.all([files, saved])).toEqual([['/a b/100%.txt', '/שלום'], []]);

    const leftOpen = dialogs.choose({ kind: 'folder' });
    await opened(3);
    portal.stop();
    expect(await leftOpen).toEqual([]);
    stop();
  });
});

it('starts and answers "not available" without display and buses', async () => {
  vi.stubEnv('DISPLAY', ':987');
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', 'unix:path=/nowhere');
  const { desktop, dialogs, display: none, stop } = await openLinuxDesktop(app);
  desktop.tray.show(icon, () => {});
  desktop.shortcuts.register({ modifiers: [], key: 'F5' }, () => {});
  expect(none).toBeNull();
  expect(desktop.tray.available()).toBe(false);
  expect(await desktop.notices.show({ title: 'a', body: '' })).toMatchObject({ reason: 'unsupported' });
  expect(await dialogs.choose({ kind: 'files' })).toBeNull();
  await expect(dialogs.question({ title: '', message: '', detail: '', no: 'No' })).rejects.toThrow(
    'no dialogs',
  );
  stop();
});

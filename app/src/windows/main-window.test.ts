import { expect, test, vi } from 'vitest';
import { openSettings } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import { createWindow, showMain, startAgainWithoutBrowser } from './main-window.ts';

test('the app comes back without its browser as it was, and not again within minutes', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const uptime = vi.spyOn(process, 'uptime');
  const endsWith = (args: string[], { hidden = false, minutes = 0 } = {}) => {
    vi.stubGlobal('process', Object.assign(Object.create(process), { argv: ['node', 'app', ...args] }));
    uptime.mockReturnValue(minutes * 60);
    const shell = makeShellInMemory();
    useShell(shell);
    openSettings(shell.app.folder('profile'));
    createWindow({ hidden });
    startAgainWithoutBrowser();
    vi.unstubAllGlobals();
    expect(shell.app.exitCode).toBe(1);
    return shell.app.relaunchedWith;
  };
  expect(endsWith(['--hidden', '--platform=x'])).toEqual(['--platform=x', '--browser-ended']);
  expect(endsWith([], { hidden: true })).toEqual(['--browser-ended', '--hidden']);
  expect(endsWith(['--browser-ended'], { minutes: 2 })).toBeUndefined();
  expect(endsWith(['--browser-ended'], { minutes: 60 })).toEqual(['--browser-ended']);
});

test('a window that was closed before it could ask is made anew when it is wanted', () => {
  const shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  createWindow({ hidden: false });
  shell.windows[0]?.destroy();
  expect(shell.windows).toHaveLength(1);
  showMain();
  showMain();
  expect(shell.windows.map((window) => window.isVisible())).toEqual([false, true]);
});

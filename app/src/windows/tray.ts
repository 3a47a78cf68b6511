import { join } from 'node:path';
import { tellWindow } from '../foundation/event-hub.ts';
import { tm } from '../settings/main-words.ts';
import { shell } from '../shell/index.ts';
import { showMain, toggleWindow } from './main-window.ts';

export function createTray() {
  shell.desktop.tray.show(join(shell.app.folder('assets'), 'tray.png'), toggleWindow);
  shell.desktop.tray.setTooltip(tm('tray_tooltip'));
  paintTrayMenu();
}

/** In the owner's language of this moment. */
export function paintTrayMenu() {
  const open = (channel: 'open-waiting' | 'open-permissions' | 'open-diagnostics' | 'open-updates') => () => {
    showMain();
    tellWindow(channel, {});
  };
  shell.desktop.tray.setMenu([
    { label: tm('tray_toggle'), run: toggleWindow },
    { label: tm('tray_waiting'), run: open('open-waiting') },
    { label: tm('tray_permissions'), run: open('open-permissions') },
    { label: tm('tray_diagnostics'), run: open('open-diagnostics') },
    { label: tm('tray_check_updates'), run: open('open-updates') },
    'line',
    { label: tm('tray_quit'), run: () => shell.app.quit() },
  ]);
}

import { join } from 'node:path';
import { tellWindow } from '../foundation/event-hub.ts';
import { pending } from '../local-actions/approval-sheet.ts';
import { tm } from '../settings/main-words.ts';
import { shell } from '../shell/index.ts';
import { check } from '../updates/update-check.ts';
import { showMain, toggleWindow } from './main-window.ts';
import { quitApp } from './unsaved-work.ts';

const COMMAND = process.platform === 'darwin' ? 'Cmd' : 'Ctrl';

let serverWaiting = 0;

export function createTray() {
  shell.desktop.tray.show(join(shell.app.folder('assets'), 'tray.png'), toggleWindow);
  paintTrayTooltip();
  paintTrayMenu();
}

/** Notes how many items wait for the owner on the platform. The tooltip adds the approval cards on this computer. */
export function countServerWaiting(count: number) {
  serverWaiting = count;
  paintTrayTooltip();
}

export function paintTrayTooltip() {
  const total = serverWaiting + pending();
  shell.desktop.tray.setTooltip(total ? tm('tray_tooltip_waiting', { n: total }) : tm('tray_tooltip'));
}

/** Draws the tray's menu. Call it again when the language changes. */
export function paintTrayMenu() {
  const open = (channel: 'open-waiting' | 'open-permissions' | 'open-diagnostics' | 'open-updates') => () => {
    showMain();
    tellWindow(channel, {});
  };
  function checkForUpdates() {
    open('open-updates')();
    void check({ manual: true });
  }
  shell.desktop.tray.setMenu([
    { label: tm('tray_toggle').replace('Ctrl', COMMAND), run: toggleWindow },
    { label: tm('tray_waiting'), run: open('open-waiting') },
    { label: tm('permissions_title'), run: open('open-permissions') },
    { label: tm('diagnostics'), run: open('open-diagnostics') },
    { label: tm('tray_check_updates'), run: checkForUpdates },
    'line',
    { label: tm('tray_quit'), run: quitApp },
  ]);
}

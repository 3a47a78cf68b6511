// The quick launcher: a small window that a global shortcut opens.
import { tellWindow } from '../foundation/event-hub.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { shell, type GlobalKeys, type ShellWindow } from '../shell/index.ts';
import { updateView } from '../updates/update-status.ts';
import { showMain, toggleWindow } from './main-window.ts';
import { keepToOwnPages } from './own-pages.ts';

const width = 620;
const smallest = 96;
const largest = 480;

const keys: GlobalKeys = {
  modifiers: [process.platform === 'darwin' ? 'Meta' : 'Control', 'Shift'],
  key: 'Space',
};

/** The launcher is created this long after the start, so that it doesn't slow down the main window. */
const AFTER_START_MS = 4000;

let launcher: ShellWindow | undefined;
let beginning: ReturnType<typeof setTimeout> | undefined;

/** Creates the window before it is needed: while it loads, letters would go to the window behind it. */
export const launcherService = {
  start() {
    if (shell.desktop.shortcuts.isNone) return;
    beginning = setTimeout(() => (launcher ??= createLauncher()), AFTER_START_MS);
    beginning.unref();
  },
  stop: () => clearTimeout(beginning),
};

function createLauncher(): ShellWindow {
  const window = shell.openWindow({
    title: 'Zevovozo',
    width,
    height: smallest,
    kind: 'panel',
    page: 'launcher',
  });
  keepToOwnPages(window.page);
  window.on('blurred', () => window.hide());
  // the window is destroyed, so that the next shortcut creates a new one
  window.page.on('gone', () => window.destroy());
  window.on('closed', () => (launcher = undefined));
  window.page.load(ownPageAddress('launcher'));
  return window;
}

export const registerLauncherKeys = () => shell.desktop.shortcuts.register(keys, toggleLauncher);

/** The global shortcut: shows or hides the launcher, or the main window while nobody is signed in. */
export function toggleLauncher() {
  if (!loadSessionSecret()) return toggleWindow();
  if (updateView().required) return showMain(); // the main window asks the owner to update
  launcher ??= createLauncher();
  if (launcher.isVisible()) return launcher.hide();
  launcher.centre();
  launcher.show();
  launcher.page.send('launcher:focus');
}

export function hideLauncher() {
  launcher?.hide();
}

export function resizeLauncher(height: unknown) {
  const wanted = Number(height) || smallest;
  launcher?.setBounds({ width, height: Math.min(largest, Math.max(smallest, wanted)) });
}

export function openMainFromLauncher(agentId?: string) {
  hideLauncher();
  showMain();
  if (agentId) tellWindow('open-agent', agentId);
}

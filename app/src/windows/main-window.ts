// The main window: made once, hidden by its close button, gone only when the app quits.
import { windowMessages } from '../foundation/event-hub.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { shell, type ShellWindow } from '../shell/index.ts';
import { keepToOwnPages } from './own-pages.ts';

let main: ShellWindow | undefined;
let isQuiting = false;

/** From now on the close button closes for good. */
export function beginQuitting() {
  isQuiting = true;
}

export function createWindow({ hidden }: { hidden: boolean }) {
  const window = shell.openWindow({
    title: 'Zevovozo',
    width: 1280,
    height: 840,
    minWidth: 900,
    minHeight: 600,
    page: 'main-window',
  });
  main = window;
  keepToOwnPages(window.page);
  window.on('closing', (event) => {
    if (isQuiting) return;
    event.cancel();
    putAway(window);
  });
  window.on('closed', () => (main = undefined));
  reloadWhenGone(window);
  if (!hidden) {
    window.maximise();
  } else {
    const stop = window.on('shown', () => {
      stop();
      window.maximise();
    });
  }
  window.page.load(ownPageAddress('main-window'));
}

/** Without a tray icon a hidden window could not be found again. */
function putAway(window: ShellWindow) {
  if (shell.desktop.tray.available()) window.hide();
  else window.minimise();
}

/** A page whose process ended is loaded again, but not for ever. */
function reloadWhenGone(window: ShellWindow) {
  let lastTime = -Infinity;
  window.page.on('gone', (reason) => {
    console.error('The page of the main window is gone:', reason);
    if (Date.now() - lastTime < 30_000) return;
    lastTime = Date.now();
    window.page.reload();
  });
}

/** Every message for the main window's page goes through here; without a window it is dropped. */
export function deliverWindowMessages() {
  windowMessages.listen((channel, values) => main?.page.send(channel, ...values));
}

export function mainWindow(): ShellWindow | undefined {
  return main;
}

export function showMain() {
  main?.show();
}

export function toggleWindow() {
  if (main?.isVisible() && main.isFocused()) putAway(main);
  else main?.show();
}

/** Whether the owner is looking elsewhere. */
export function windowHidden(): boolean {
  return !main?.isVisible() || !main.isFocused();
}

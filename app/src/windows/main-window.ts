// The main window. The close button only hides the window, which is closed when the app quits.
import { tellWindow, windowMessages } from '../foundation/event-hub.ts';
import { rateLimit } from '../foundation/rate-limit.ts';
import { tellVisibility } from '../pages/page-visibility.ts';
import { tm } from '../settings/main-words.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { shell, type ShellWindow } from '../shell/index.ts';
import { keepToOwnPages } from './own-pages.ts';
import { followTextSize } from './text-size.ts';

let main: ShellWindow | undefined;
let isQuiting = false;
const mayRepair = rateLimit(3, 60_000);
let repairLeft: (() => void) | undefined;

/** After this call the main window can really be closed. */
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
  repairLeft = undefined; // a postponed repair was meant for the old window
  keepToOwnPages(window.page);
  followTextSize(window.page);
  tellVisibility(window);
  window.on('focused', () => tellWindow('window:keyboard', true));
  window.on('blurred', () => tellWindow('window:keyboard', false));
  window.on('closing', (event) => {
    if (isQuiting) return;
    event.cancel();
    putAway(window);
  });
  window.on('closed', () => {
    if (main !== window) return;
    main = undefined;
    // the window was closed before "closing" could be handled, so it is created again when needed
    if (!isQuiting) repairLeft ??= () => createWindow({ hidden: false });
  });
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

/** Hides the window, or minimises it if there is no tray icon to bring it back. */
function putAway(window: ShellWindow) {
  if (shell.desktop.tray.available()) window.hide();
  else window.minimise();
}

/** Restores the page or the window after a crash. A hidden window stays hidden, but a minimised one is shown. */
function reloadWhenGone(window: ShellWindow) {
  window.page.on('gone', () => window.isDestroyed() || repair(() => window.page.reload()));
  window.on('gone', () =>
    repair(() => createWindow({ hidden: !window.isVisible() && !window.isMinimised() })),
  );
}

/** Restores the window after a crash. After several crashes it is restored only when the owner opens it. */
function repair(bringBack: () => void) {
  if (isQuiting) return;
  const wasLeft = repairLeft !== undefined;
  repairLeft = bringBack;
  if (wasLeft) return;
  if (mayRepair()) return repairNow();
  void shell.desktop.notices.show({ title: 'Zevovozo', body: tm('notify_window_gone'), onClick: showMain });
}

function repairNow() {
  const bringBack = repairLeft;
  repairLeft = undefined;
  bringBack?.();
}

/** The argument with which the app starts again after the browser that draws its windows has crashed. */
const AGAIN = '--browser-ended';
const SOON_MS = 10 * 60_000;

/** Restarts the app after the browser that draws its windows has crashed, but not twice within ten minutes. */
export function startAgainWithoutBrowser() {
  console.error('The browser has ended, and every window with it.');
  const { app } = shell;
  const args = process.argv.slice(2);
  const isSecondEnd = args.includes(AGAIN) && process.uptime() * 1000 < SOON_MS;
  const wasAway = main && !main.isVisible() && !main.isMinimised();
  const kept = args.filter((word) => word !== AGAIN && word !== '--hidden');
  if (!isQuiting && !isSecondEnd) app.relaunch([...kept, AGAIN, ...(wasAway ? ['--hidden'] : [])]);
  app.exit(1);
}

/** Sends the messages of `tellWindow` to the main window's page. Without a window the messages are dropped. */
export function deliverWindowMessages() {
  windowMessages.listen((channel, values) => main?.page.send(channel, ...values));
}

export function mainWindow(): ShellWindow | undefined {
  return main;
}

export function showMain() {
  repairNow();
  main?.show();
}

export function toggleWindow() {
  if (main?.isVisible() && main.isFocused()) putAway(main);
  else showMain();
}

/** Whether the window is hidden or not focused. */
export function windowHidden(): boolean {
  return !main?.isVisible() || !main.isFocused();
}

// The main window: made once, hidden by its close button, gone only when the app quits.
import { allowance } from '../foundation/allowance.ts';
import { tellWindow, windowMessages } from '../foundation/event-hub.ts';
import { tellVisibility } from '../pages/page-visibility.ts';
import { tm } from '../settings/main-words.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { shell, type ShellWindow } from '../shell/index.ts';
import { keepToOwnPages } from './own-pages.ts';
import { followTextSize } from './text-size.ts';

let main: ShellWindow | undefined;
let isQuiting = false;
const mayRepair = allowance(3, 60_000);
let repairLeft: (() => void) | undefined;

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
  repairLeft = undefined; // it was for the one before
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
    // its button was pressed before it could ask, just as it appeared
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

/** Without a tray icon a hidden window could not be found again. */
function putAway(window: ShellWindow) {
  if (shell.desktop.tray.available()) window.hide();
  else window.minimise();
}

/** A window that went with its process is made anew, in sight only if it was. */
function reloadWhenGone(window: ShellWindow) {
  window.page.on('gone', () => window.isDestroyed() || repair(() => window.page.reload()));
  window.on('gone', () =>
    repair(() => createWindow({ hidden: !window.isVisible() && !window.isMinimised() })),
  );
}

/** What ends again and again is left until the owner asks for the window. */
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

/** For the start that follows the browser's end. */
const AGAIN = '--browser-ended';
const SOON_MS = 10 * 60_000;

/** No window is left, so the whole app starts anew: once, unless that one has lasted. */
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

/** Every message for the main window's page goes through here; without a window it is dropped. */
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

/** Whether the owner is looking elsewhere. */
export function windowHidden(): boolean {
  return !main?.isVisible() || !main.isFocused();
}

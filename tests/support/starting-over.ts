// Runs in the main process of the driven app and prepares the app for the next test. It uses only what the app's
// modules export anyway. Whatever a module keeps in memory beyond the end of a session has to be cleared here.
import { setTimeout as pause } from 'node:timers/promises';
import { ownOrigin, ownPageAddress } from '../../app/src/shared/own-origin.ts';
import { openWorkPlaces } from '../../app/src/owner-files/place-record.ts';
import { apiBase } from '../../app/src/platform/address.ts';
import { endAccount } from '../../app/src/session/account-end.ts';
import { changeSession, startServices, stopServices } from '../../app/src/session/session-services.ts';
import { cancelSignIn } from '../../app/src/session/sign-in-attempt.ts';
import { openSessionSecret } from '../../app/src/settings/session-secret.ts';
import { hostOrigin } from '../../app/src/shell/browser/browser.ts';
import type { Connection } from '../../app/src/shell/browser/pipe.ts';
import { shell, type ShellWindow } from '../../app/src/shell/index.ts';
import { mainWindow } from '../../app/src/windows/main-window.ts';
import { stepTextSize } from '../../app/src/windows/text-size.ts';

/** The screen's size in a browser without a display. */
const screen = { width: 1440, height: 900 };
/** An address of our own origin, so that the page keeps its process. The browser shows the script as text. */
const restingPage = `${ownOrigin}/theme.js`;

/** Runs in the page itself: clearing through the browser would also delete the cookie that lets the page in. */
const emptyStorage = `(async () => {
  localStorage.clear();
  sessionStorage.clear();
  for (const { name } of await indexedDB.databases()) indexedDB.deleteDatabase(name);
  await navigator.clipboard.writeText('');
})()`;

export function prepareStartingOver(connection: Connection) {
  const main = mainWindow()!;
  const others = new Set<ShellWindow>();
  /** The file chooser remembers its last folder until the app ends, so an app that has opened one isn't used again. */
  let hasChosen = false;
  const { openWindow } = shell;
  shell.openWindow = (options) => {
    const window = openWindow(options);
    hasChosen ||= options.page === 'chooser';
    others.add(window);
    window.on('closed', () => others.delete(window));
    return window;
  };
  /**
   * The web views seen since the last test. Clearing foreign pages' storage starts a process for each partition, so it
   * is done only after other views than our own.
   */
  const views = new Set<string>();
  connection.browser.on('Target.targetInfoChanged', ({ targetInfo: { type, targetId } }) => {
    if (type === 'webview') views.add(targetId);
  });

  return {
    /** Ends all that runs for the owner, and empties the pages' storage. False if this app can't serve another test. */
    async rest(dismissDriver: () => Promise<void>): Promise<boolean> {
      if (hasChosen || main.isDestroyed()) return false;
      await main.page.load(restingPage);
      cancelSignIn();
      await changeSession(() => stopServices('signed_out'));
      await Promise.all([...others].map(close));
      await endAccount({ pages: views.size > 1 });
      views.clear();
      stepTextSize('reset');
      await main.page.run(emptyStorage);
      await dismissDriver();
      main.show();
      return fillScreen(connection, main);
    },
    /** Starts the services and the main window again, after the next test has filled the profile folder anew. */
    async begin() {
      const profile = shell.app.folder('profile');
      openWorkPlaces(profile);
      openSessionSecret(profile, shell.secrets, apiBase);
      startServices();
      await main.page.load(ownPageAddress('main-window'));
    },
  };
}

/**
 * Makes the window fill the screen; false if it can't. The browser still takes a resized window to be maximised, so its
 * state is set to "normal" first.
 */
async function fillScreen({ browser }: Connection, { page }: ShellWindow) {
  const isFull = () => page.run(`innerWidth === ${screen.width} && innerHeight === ${screen.height}`);
  if (await isFull()) return true;
  const { targetInfos } = await browser.send('Target.getTargets');
  const { targetId } = targetInfos.find(({ url }) => url === `${hostOrigin}/`)!;
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
  for (const bounds of [
    { windowState: 'normal' },
    { left: 0, top: 0, ...screen },
    { windowState: 'maximized' },
  ] as const) {
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  }
  // while the window changes, the page has the full size only for a moment, so the size has to last
  for (let attempt = 0, inARow = 0; attempt < 300; attempt++) {
    inARow = (await isFull()) ? inARow + 1 : 0;
    if (inARow === 10) return true;
    await pause(30);
  }
  return false;
}

function close(window: ShellWindow) {
  window.destroy();
  return new Promise<void>((resolve) => window.on('closed', resolve));
}

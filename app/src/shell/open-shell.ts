// Creates the real shell from a browser, which shows the windows, and the services of the desktop.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import type { Choice } from '../shared/chooser.ts';
import type { KeyPress } from '../shared/shortcut-keys.ts';
import { makeAgentInputGuard } from './agent-input-guard.ts';
import { makeApp } from './app.ts';
import { startBrowser, startHiddenBrowser, UnfitBrowser, type BrowserOptions } from './browser/browser.ts';
import { forgetHistoryIfWished, wishHistoryGone } from './browser/history.ts';
import { startLoopbackServer } from './browser/loopback-server.ts';
import type { Connection, Session } from './browser/pipe.ts';
import { makeExchange } from './channels.ts';
import { openDesktop, type OpenedDesktop } from './desktop/index.ts';
import { findInputHelper } from './desktop/input-helper/find.ts';
import { noDialogs } from './desktop/services.ts';
import { openDialogs } from './dialogs.ts';
import { openHelperPage } from './helper-page.ts';
import { openHiddenPages } from './hidden-pages.ts';
import { followKeyboard, type KeyboardFocus } from './keyboard-focus.ts';
import { makePartition } from './partition.ts';
import { makeRequestFilter } from './request-filter.ts';
import { openScreens, type OpenScreens } from './screens.ts';
import { openSecrets } from './secrets.ts';
import { makeTextMenu, type TextMenuWords } from './text-menu.ts';
import {
  ownPartition,
  type Desktop,
  type Partition,
  type Shell,
  type ShellPage,
  type ZoomStep,
} from './types.ts';
import { openWindow, type OpenWindow } from './windows.ts';

interface ShellOptions {
  /** The folder of the built app. */
  buildFolder: string;
  /** The name of the profile folder. */
  name: string;
  title: string;
  browserProgram: string;
  headless: boolean;
  /** Opens the app's own file chooser, for systems without one. Empty if the owner cancels. */
  ownChooser(choice: Choice): Promise<string[]>;
  /** Tells the owner why the app ends. Needs no window and never fails. */
  sayWhyItEnds?(cause: unknown): Promise<void>;
  /** The words of the context menu for text. Without these words there is no menu. */
  textMenuWords?(): Promise<TextMenuWords>;
}

/** Creates the shell. Of the returned promises, `secrets` resolves first. `stop` ends the browser, not this process. */
export function openShell(options: ShellOptions) {
  const { buildFolder, name, title, browserProgram, headless } = options;
  const exchange = makeExchange();
  const windows: OpenWindow[] = [];
  const partitions = new Map<string, Partition>();
  const scripts: Record<string, string> = {};
  const readScript = (file: string) => (scripts[file] ??= readFileSync(join(buildFolder, file), 'utf8'));
  const textMenu = makeTextMenu(readScript, options.textMenuWords);

  const server = startLoopbackServer();
  let found: {
    connection: Connection;
    desktop: OpenedDesktop;
    screens: OpenScreens;
    services: Desktop;
    secrets: SecretStorage;
    keyboard: KeyboardFocus | undefined;
  };
  let isStopping = false;
  let tellBrowser: (connection: Connection) => void;
  const browser = new Promise<Connection>((resolve) => (tellBrowser = resolve));
  let tellSecrets: (opening: Promise<SecretStorage>) => void;
  const earlySecrets = new Promise<SecretStorage>((resolve) => (tellSecrets = resolve));
  const requestFilter = makeRequestFilter(browser);
  const inputGuard = makeAgentInputGuard();
  const hostApp = join(buildFolder, 'host-app');
  const browserOptions = (): BrowserOptions => ({
    program: browserProgram,
    profile: app.folder('profile'),
    hostApp,
    server,
    headless,
    locale: app.locale,
  });
  const helperPage = openHelperPage(async () => (await windows[0]?.page.session, browser), server, hostApp);
  const hiddenPages = openHiddenPages((kind) => startHiddenBrowser(browserOptions(), kind), server);

  async function start(profile: string) {
    const program = { command: process.execPath, args: process.argv.slice(1, 2) };
    tellSecrets(openSecrets(profile));
    forgetHistoryIfWished(profile);
    const [{ connection, version }, desktop, secrets] = await Promise.all([
      startBrowser(browserOptions()),
      openDesktop({ id: name, title, icon: join(buildFolder, 'assets', 'icon.png'), profile, program }),
      earlySecrets,
    ]);
    const screens = openScreens(connection, headless ? null : desktop.screens, helperPage);
    const dialogs = openDialogs({
      system: headless ? noDialogs : desktop.dialogs,
      ownChooser: options.ownChooser,
      mainWindow: () => (windows[0]?.isVisible() ? windows[0].systemNumber() : undefined),
      inputGuard,
    });
    const heard = inputGuard.hearOnlyOwner(desktop.desktop);
    const services = { ...desktop.desktop, ...heard, clipboard: helperPage.clipboard, screens, dialogs };
    const { display } = desktop;
    const keyboard = display && !headless ? followKeyboard(display, windows) : undefined;
    found = { connection, desktop, screens, services, secrets, keyboard };
    void connection.ended.then((exitCode) => {
      if (isStopping) return;
      const reason = exitCode === 0 ? 'clean-exit' : 'abnormal';
      emit('process-gone', { type: 'browser', reason, exitCode, address: '' });
    });
    for (const event of ['suspend', 'resume', 'unlock'] as const) desktop.power.on(event, () => emit(event));
    await screens.readDisplays();
    tellBrowser(connection);
    return { version };
  }

  const { app, emit } = makeApp({
    name,
    buildFolder,
    start,
    closeWindows() {
      for (const window of windows) window.close();
      return windows.every((window) => !window.isVisible());
    },
    stop,
  });

  async function stop() {
    isStopping = true;
    if (!found) return;
    const { connection, desktop } = found;
    await Promise.all(windows.map((window) => window.lastWords()));
    await Promise.all([connection.close(), hiddenPages.stop()]);
    forgetHistoryIfWished(app.folder('profile'));
    desktop.stop();
    server.close();
  }

  async function withPage<Result>(
    partition: string,
    use: (page: Session) => Promise<Result>,
  ): Promise<Result> {
    const window = windows.find((one) => one.isOwn);
    if (!window) throw new Error('No window holds a page to ask');
    if (partition === ownPartition) return use(await window.page.session);
    const page = window.addView({ partition });
    try {
      return await use(await page.session);
    } finally {
      page.remove();
    }
  }

  const shell: Shell = {
    app,
    channels: exchange,
    get secrets() {
      return found.secrets;
    },
    get desktop() {
      return found.services;
    },
    openWindow(windowOptions) {
      const ground = {
        connection: found.connection,
        display: headless ? null : found.desktop.display,
        keyboard: found.keyboard,
        screens: found.screens,
        windowFailed(error: unknown) {
          if (isStopping) return; // the window was still being created when the app was quit
          console.error(error instanceof UnfitBrowser ? error.message : error);
          if (!(error instanceof UnfitBrowser)) return;
          void Promise.resolve(options.sayWhyItEnds?.(error)).then(() => app.exit(1));
        },
        exchange,
        launchCookie: server.launchCookie,
        readScript,
        textMenu,
        requestFilter,
        fileDialogs: process.platform === 'linux' && !headless ? found.services.dialogs : undefined,
        zoomWished: (step: ZoomStep) => emit('zoom-wish', step),
        shortcutPressed: (press: KeyPress, page: ShellPage) => emit('shortcut', press, page),
        lateKeysPressed: (presses: KeyPress[]) => emit('late-keys', presses),
      };
      const parent = windows.find((one) => one === windowOptions.parent);
      const window = openWindow(ground, { ...windowOptions, parent }, (focused) => {
        for (const other of windows) if (other !== focused) other.lostFocus();
      });
      windows.push(window);
      const { page } = window;
      // the address of a foreign page doesn't belong in the crash log
      const tellGone = (reason: string, exitCode: number) => {
        const address = window.isOwn ? page.address : '';
        if (!isStopping) emit('process-gone', { type: 'page', reason, exitCode, address });
      };
      if (window.isOwn) page.on('gone', tellGone);
      window.on('gone', tellGone);
      window.on('closed', () => void windows.splice(windows.indexOf(window), 1));
      return window;
    },
    fitPicture: helperPage.fitPicture,
    joinPictures: helperPage.joinPictures,
    withHiddenPage: hiddenPages.withHiddenPage,
    inputHelper: () => findInputHelper(buildFolder, headless),
    giveAgentsInput: inputGuard.give,
    async windowProcess() {
      const { processInfo } = await found.connection.browser.send('SystemInfo.getProcessInfo');
      return processInfo.find(({ type }) => type === 'browser')?.id ?? 0;
    },
    forgetHistory: () => wishHistoryGone(app.folder('profile')),
    partition(partitionName) {
      const made =
        partitions.get(partitionName) ??
        makePartition(partitionName, { server, connection: browser, withPage });
      partitions.set(partitionName, made);
      return made;
    },
  };
  return { shell, browser, secrets: earlySecrets, stop };
}

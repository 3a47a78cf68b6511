// The real shell: a browser that draws, and the desktop's own services beside it.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { makeApp } from './app.ts';
import { startBrowser, UnfitBrowser } from './browser/browser.ts';
import { startLoopbackServer } from './browser/loopback-server.ts';
import type { Connection, Session } from './browser/pipe.ts';
import { makeExchange } from './channels.ts';
import { openDesktop } from './desktop/index.ts';
import { lacking } from './desktop/services.ts';
import { makePartition } from './partition.ts';
import { openSecrets } from './secrets.ts';
import { ownPartition, type Partition, type Shell } from './types.ts';
import { openWindow, type OpenWindow } from './windows.ts';

export interface ShellOptions {
  /** The built app: pages, the windows' page, assets. */
  buildFolder: string;
  /** The profile folder's name. */
  name: string;
  title: string;
  browserProgram: string;
  headless: boolean;
}

/** The browser is there once the shell's app is ready. */
export function openShell(options: ShellOptions): { shell: Shell; browser: Promise<Connection> } {
  const { buildFolder, name, title, browserProgram, headless } = options;
  const exchange = makeExchange();
  const windows: OpenWindow[] = [];
  const partitions = new Map<string, Partition>();
  const guardScript = readFileSync(join(buildFolder, 'host-app', 'page-guard.js'), 'utf8');
  const bridgeScript = readFileSync(join(buildFolder, 'bridge.js'), 'utf8');

  const server = startLoopbackServer();
  let found: {
    connection: Connection;
    desktop: Awaited<ReturnType<typeof openDesktop>>;
    secrets: SecretStorage;
  };
  let isStopping = false;
  let tellBrowser: (connection: Connection) => void;
  const browser = new Promise<Connection>((resolve) => (tellBrowser = resolve));

  async function start(profile: string) {
    const program = { command: process.execPath, args: process.argv.slice(1, 2) };
    const [connection, desktop, secrets] = await Promise.all([
      startBrowser({
        program: browserProgram,
        profile,
        hostApp: join(buildFolder, 'host-app'),
        server,
        headless,
        locale: app.locale,
      }),
      openDesktop({ id: name, title, profile, program }),
      openSecrets(profile),
    ]);
    found = { connection, desktop, secrets };
    void connection.ended.then((exitCode) => {
      if (isStopping) return;
      emit('process-gone', { type: 'browser', reason: 'ended', exitCode, address: '' });
    });
    for (const event of ['suspend', 'resume', 'unlock'] as const) desktop.power.on(event, () => emit(event));
    const { product } = await connection.browser.send('Browser.getVersion');
    tellBrowser(connection);
    return { version: product };
  }

  const { app, emit } = makeApp({
    name,
    buildFolder,
    start,
    closeWindows() {
      for (const window of windows) window.close();
      return windows.every((window) => !window.isVisible());
    },
    async stop() {
      isStopping = true;
      if (!found) return;
      const { connection, desktop } = found;
      connection.browser.send('Browser.close').catch(() => {});
      const tooLong = setTimeout(() => connection.kill(), 3000);
      await connection.ended;
      clearTimeout(tooLong);
      desktop.stop();
      server.close();
    },
  });

  async function withPage<Result>(
    partition: string,
    use: (page: Session) => Promise<Result>,
  ): Promise<Result> {
    const [window] = windows;
    if (!window) throw new Error('No window holds a page to ask');
    if (partition === ownPartition) return use(await window.page.session);
    const page = window.addView({ partition, allow: [] });
    try {
      return await use(await page.session);
    } finally {
      page.remove();
    }
  }

  /** Without a display the browser still has a clipboard of its own. */
  const clipboard = {
    async readText() {
      if (found.desktop.display) return found.desktop.desktop.clipboard.readText();
      return String(await withPage(ownPartition, (page) => page.call('navigator.clipboard.readText')));
    },
    writeText(text: string) {
      if (found.desktop.display) return found.desktop.desktop.clipboard.writeText(text);
      return withPage(
        ownPartition,
        async (page) => void (await page.call('navigator.clipboard.writeText', text)),
      );
    },
  };

  const shell: Shell = {
    app,
    channels: exchange,
    get secrets() {
      return found.secrets;
    },
    get desktop() {
      return { ...found.desktop.desktop, clipboard };
    },
    openWindow(windowOptions) {
      const ground = {
        connection: found.connection,
        display: headless ? null : found.desktop.display,
        windowFailed(error: unknown) {
          console.error(error instanceof UnfitBrowser ? error.message : error);
          if (error instanceof UnfitBrowser) app.exit(1);
        },
        exchange,
        launchCookie: server.launchCookie,
        guardScript,
        bridgeScript,
      };
      const window = openWindow(ground, windowOptions, (focused) => {
        for (const other of windows) if (other !== focused) other.lostFocus();
      });
      windows.push(window);
      const { page } = window;
      page.on('gone', (reason) => {
        emit('process-gone', { type: 'page', reason, exitCode: null, address: page.address });
      });
      window.on('closed', () => void windows.splice(windows.indexOf(window), 1));
      return window;
    },
    fitPicture: lacking('a way to scale pictures'),
    partition(partitionName) {
      const made =
        partitions.get(partitionName) ??
        makePartition(partitionName, { server, connection: browser, withPage });
      partitions.set(partitionName, made);
      return made;
    },
  };
  return { shell, browser };
}

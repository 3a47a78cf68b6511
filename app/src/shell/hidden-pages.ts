// Opens web pages that are never shown, in a second browser without a display, which runs only while it is needed.
// There they don't depend on the app's windows and share no data with them. Pages for videos ("films") use a third
// browser.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { HiddenKind } from './browser/browser.ts';
import type { LoopbackServer } from './browser/loopback-server.ts';
import type { Connection, Session } from './browser/pipe.ts';
import { whileUsed } from './browser/while-used.ts';
import { filmPicture, filmWindow, prepareFilm } from './hidden-page-film.ts';
import { refuseWrites, withoutSockets } from './hidden-page-reading.ts';
import { deadEnd } from './hidden-page-relay.ts';
import { watchHiddenPage } from './hidden-page-watch.ts';
import type { Size } from './picture-size.ts';
import type { HiddenPage, HiddenPageOptions, Shell } from './types.ts';

const idleTime = 30_000;

export function openHiddenPages(launch: (kind: HiddenKind) => Promise<Connection>, server: LoopbackServer) {
  const browserOf = (kind: HiddenKind) =>
    whileUsed(async () => {
      const connection = await launch(kind);
      await connection.browser.send('Target.setDiscoverTargets', { discover: true });
      if (kind === 'pages') await refuseWrites(connection.browser);
      return { thing: connection, ended: connection.ended, end: connection.close };
    }, idleTime);
  const browsers = { pages: browserOf('pages'), films: browserOf('films') };

  const withHiddenPage: Shell['withHiddenPage'] = async (options, use) => {
    const { signal } = options;
    signal?.throwIfAborted();
    return browsers[options.film ? 'films' : 'pages'].use(async (connection) => {
      const { browser } = connection;
      const port = await server.port;
      const network = options.relay ? deadEnd(port) : options.film ? {} : withoutSockets(port);
      const { browserContextId } = await browser.send('Target.createBrowserContext', network);
      const over = new AbortController();
      const end = () => over.abort(signal?.reason);
      signal?.addEventListener('abort', end);
      try {
        signal?.throwIfAborted();
        const ground = { connection, server, browserContextId, over };
        return await unlessOver(over.signal, openPage(ground, options).then(use));
      } finally {
        signal?.removeEventListener('abort', end);
        over.abort(new Error('The hidden page is closed'));
        // also closes the page and deletes its data; fails only if the browser has ended
        await browser.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {});
      }
    });
  };
  return { withHiddenPage, stop: () => Promise.all([browsers.pages.end(), browsers.films.end()]) };
}

interface PageGround {
  connection: Connection;
  server: LoopbackServer;
  /** The id of the browser context with the page's cookies and storage, which are kept only in memory. */
  browserContextId: string;
  over: AbortController;
}

async function openPage(ground: PageGround, options: HiddenPageOptions): Promise<HiddenPage> {
  const { connection, server, browserContextId, over } = ground;
  const { browser } = connection;
  const untilOver = (stop: () => void) =>
    over.signal.aborted ? stop() : over.signal.addEventListener('abort', stop);
  const [{ targetId }] = await Promise.all([
    browser.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      ...(options.film && filmWindow(options)),
    }),
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
    browser.send('Browser.grantPermissions', { permissions: [], browserContextId }), // denies all permissions
  ]);
  const session = await connection.attach(targetId);
  untilOver(
    browser.on('Target.targetCreated', ({ targetInfo: made }) => {
      if (made.browserContextId !== browserContextId || made.type !== 'page' || made.targetId === targetId)
        return;
      // closes windows that the page opens
      browser.send('Target.closeTarget', { targetId: made.targetId }).catch(() => {});
    }),
  );
  const lost = () => over.abort(new Error('The hidden page has crashed'));
  session.on('Inspector.targetCrashed', lost);
  session.on('Inspector.detached', lost);

  const resize = async ({ width, height }: Size) => {
    await session.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    });
  };
  const [watch] = await Promise.all([
    watchHiddenPage(connection, session, targetId, options),
    resize(options),
    options.film && prepareFilm(session, options.film),
  ]);
  const setCookie = async (url: string, cookie: { name: string; value: string; sameSite?: 'Strict' }) => {
    await session.send('Network.setCookie', { ...cookie, url });
  };

  async function load(address: string) {
    const outcome = await watch.load(address);
    if (outcome.loaded && watch.contentType() === 'application/pdf') {
      await documentDrawn(session, over.signal).catch(() => {}); // the document has loaded even if this wait fails
    }
    return outcome;
  }

  return {
    setCookie,
    async serve(answer) {
      const origin = `http://${randomUUID()}.zevovozo.localhost`;
      untilOver(server.serve(origin, answer));
      const cookie = { ...server.launchCookie, httpOnly: true, sameSite: 'Strict' } as const;
      await setCookie(origin, cookie); // the cookie is valid only for this host, not for the app's own pages
      return origin;
    },
    load: (address) => unlessOver(over.signal, load(address)),
    run: (script) => unlessOver(over.signal, runApart(session, targetId, script)),
    runInPage: (script) => unlessOver(over.signal, session.run(script)),
    resize,
    async picture() {
      if (options.film) return unlessOver(over.signal, filmPicture(session));
      const { data } = await unlessOver(
        over.signal,
        session.send('Page.captureScreenshot', { format: 'png' }),
      );
      return Buffer.from(data, 'base64');
    },
  };
}

/**
 * Waits until the PDF viewer has drawn the document, which may be seconds after loading. Until then the middle of the
 * page looks like its edge.
 */
async function documentDrawn(session: Session, signal: AbortSignal) {
  const { clientWidth, clientHeight: height } = (await session.send('Page.getLayoutMetrics'))
    .cssLayoutViewport;
  const stripAt = async (x: number) =>
    (await session.send('Page.captureScreenshot', { clip: { x, y: 0, width: 1, height, scale: 1 } })).data;
  while ((await stripAt(0)) === (await stripAt(Math.floor(clientWidth / 2))))
    await pause(200, undefined, { signal });
}

/** Runs the script in an isolated world, where the page can't have replaced any functions. */
async function runApart(session: Session, frameId: string, script: string): Promise<unknown> {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId });
  return session.run(script, executionContextId);
}

function unlessOver<Result>(over: AbortSignal, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const end = () => reject(over.reason);
    if (over.aborted) end();
    over.addEventListener('abort', end);
    void work.then(resolve, reject).finally(() => over.removeEventListener('abort', end));
  });
}

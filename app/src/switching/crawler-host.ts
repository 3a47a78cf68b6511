// Gives the crawler access to the captured page: its frames, scripts, DevTools session and pictures.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { dataAddress } from '../foundation/data-address.ts';
import { inTime } from '../foundation/in-time.ts';
import { withoutFragment } from '../shared/web-address.ts';
import { shell, type LoadOutcome } from '../shell/index.ts';
import type { CaptureHost, FrameResult } from './core/host.ts';
import { fetchOutside } from './outside-fetch.ts';
import { COMMAND_MS, makePageSession } from './page-session.ts';
import { sourceRequestDecision, type SealRules } from './request-policy.ts';
import { sourceUrl } from './source-address.ts';
import type { SourceWindow } from './source-window.ts';

const FETCH_MS = 20_000;
/** If a page still loads after this time, the crawler decides how long to wait. Some load for ever. */
const MOST_LOADING_MS = 3000;
const MOST_ANSWER_MS = 60_000;
const WINDOW = 'capture-window';
const INJECTED: Record<string, string> = {
  'switching/nethook': 'capture-net-hook.js',
  'switching/fillguard': 'capture-fill-guard.js',
};

interface CrawlerHostOptions {
  buildFolder: string;
  rules: SealRules;
  permits(func: unknown): boolean;
  onInterrupted(reason: string): void;
}

/** The functions of `CaptureHost` that concern the page. `capture-setup.ts` adds the others. */
type PageHost = Omit<
  CaptureHost,
  'apiBase' | 'authFetch' | 'storage' | 'notify' | 'keepAlive' | 'release' | 'onPaused' | 'onFinished'
>;

export function makeCrawlerHost(source: SourceWindow, options: CrawlerHostOptions) {
  const session = makePageSession(source, options.rules, options.onInterrupted);
  const { command, frames, evaluate, tabId, checkTab } = session;
  /** Aborted when the owner pauses or ends the crawl. */
  let ending = new AbortController();

  /**
   * Loads an address. Throws if the owner pauses or ends the crawl, or if the site doesn't answer for a minute. The
   * empty page loads even after a pause, since the crawler needs it to remove the application's page.
   */
  async function load(url: string, from?: string): Promise<LoadOutcome> {
    const { signal } = ending;
    const { view } = source;
    if (url === 'about:blank') return view.load(url);
    if (signal.aborted) throw new Error('capture_interrupted');
    const before = view.address;
    const began = Date.now();
    let watch: NodeJS.Timeout | undefined;
    const givenUp = new Promise<LoadOutcome>((resolve, reject) => {
      watch = setInterval(() => {
        const waited = Date.now() - began;
        if (signal.aborted) reject(new Error('capture_interrupted'));
        else if (waited > MOST_ANSWER_MS) reject(new Error('source_still_loading'));
        else if (waited > MOST_LOADING_MS && view.address !== before) resolve({ loaded: true, status: 0 });
      }, 250);
    });
    return Promise.race([view.load(url, from), givenUp]).finally(() => clearInterval(watch));
  }

  const injectedText = (files: string[]) =>
    files
      .map((file) => {
        const name = INJECTED[file];
        if (!name) throw new Error('unknown_injection_file');
        return readFileSync(join(options.buildFolder, name), 'utf8');
      })
      .join('\n');

  /** Takes a picture of the page, again if the window was minimised meanwhile: the browser then delivers none. */
  async function picture(jpegQuality: number): Promise<Buffer> {
    for (;;) {
      await source.untilNotMinimised(ending.signal);
      const taken = source.view.picture({ jpegQuality });
      const first = await inTime(COMMAND_MS / 2, taken);
      if (first) return first;
      taken.catch(() => {});
      if (ending.signal.aborted || !(await source.window?.isMinimisedByNow()))
        throw new Error('source_screenshot_unavailable');
    }
  }

  const host: PageHost = {
    permissions: {
      contains: async ({ permissions = [], origins = [] }) =>
        permissions.every((name) => name === 'debugger') &&
        origins.every((one) => one === `${source.origin}/*`),
    },
    windows: {
      /** Returns the window with the captured application. Never opens one, since the owner may have closed it. */
      async create() {
        if (!source.window) throw new Error('source_window_closed');
        return { id: WINDOW, tabs: [{ id: tabId() }] };
      },
      async remove(id) {
        if (source.window && id !== WINDOW) throw new Error('foreign_window');
        await source.destroy();
      },
    },
    tabs: {
      async get(id) {
        checkTab(id);
        const { address, isLoading } = source.view;
        return { id, url: address, status: isLoading ? 'loading' : 'complete' };
      },
      async update(id, { url, from }) {
        checkTab(id);
        const { view } = source;
        if (url !== 'about:blank' && sourceUrl(url).origin !== source.origin)
          throw new Error('foreign_origin');
        source.strayedTo = '';
        // loads the empty page first: if only the part after "#" differs, the browser would keep the old document
        if (withoutFragment(view.address) === withoutFragment(url) && url !== 'about:blank')
          await view.load('about:blank');
        const outcome = await load(url, from);
        if (source.strayedTo) throw new Error('source_redirect_out_of_scope');
        if (!outcome.loaded) throw new Error(outcome.reason);
        return host.tabs.get(id);
      },
      async captureVisibleTab(windowId) {
        if (windowId !== WINDOW) throw new Error('foreign_window');
        const bytes = await picture(80);
        if (!bytes.length) throw new Error('source_screenshot_unavailable');
        return dataAddress('image/jpeg', bytes);
      },
    },
    scripting: {
      async executeScript({ target, func, args = [], files, world }) {
        checkTab(target.tabId);
        if (!files && !options.permits(func)) throw new Error('unknown_collector');
        const given = args.map((value) => JSON.stringify(value) ?? 'undefined').join(', ');
        const expression = files ? injectedText(files) : `(${String(func)})(${given})`;
        const wanted = target.frameIds ?? [0];
        const chosen = (await frames()).filter(({ id }) => target.allFrames || wanted.includes(id));
        if (!chosen.length) throw new Error('source_frame_unavailable');
        const results: FrameResult[] = [];
        for (const frame of chosen) {
          try {
            results.push({ frameId: frame.id, result: await evaluate(frame, expression, world === 'MAIN') });
          } catch (failure) {
            if (!target.allFrames || frame.id === 0) throw failure;
            source.gaps.add('frame_collection_failed');
          }
        }
        return results;
      },
      async registerContentScripts(list) {
        await session.attach();
        for (const script of list) {
          const isAllowed = script.runAt === 'document_start' && script.world === 'MAIN';
          if (!isAllowed || script.matches.some((one) => one !== `${source.origin}/*`))
            throw new Error('unsupported_script_registration');
          const text = `if (location.origin === ${JSON.stringify(source.origin)}) { ${injectedText(script.js)} }`;
          const { identifier } = await command('Page.addScriptToEvaluateOnNewDocument', { source: text });
          session.scripts.set(script.id, { ...script, identifier: String(identifier) });
        }
      },
      getRegisteredContentScripts: async ({ ids }) => ids.flatMap((id) => session.scripts.get(id) ?? []),
      async unregisterContentScripts({ ids }) {
        for (const id of ids) {
          const found = session.scripts.get(id);
          if (!found) continue;
          await command('Page.removeScriptToEvaluateOnNewDocument', { identifier: found.identifier });
          session.scripts.delete(id);
        }
      },
    },
    debugger: {
      async attach(target) {
        checkTab(target.tabId);
        await session.attach();
      },
      async detach(target) {
        checkTab(target.tabId);
        await session.detach();
      },
      async sendCommand(target, method, values = {}) {
        checkTab(target.tabId);
        if (method === 'Fetch.enable') return session.raiseInterception(values);
        if (method === 'Fetch.disable') source.isProven = false;
        if (method === 'Input.dispatchMouseEvent' && !source.isProven)
          throw new Error('network_barrier_unverified');
        if (method === 'Page.captureScreenshot' && !('clip' in values))
          return { data: (await picture(80)).toString('base64') };
        return command(method, values);
      },
      onEvent: session.onEvent,
      onDetach: session.onDetach,
    },
    async sourceFetch(address) {
      const { origin, pathname } = sourceUrl(address);
      if (origin !== source.origin) throw new Error('foreign_asset_origin');
      const resourceType = /\.css$/i.test(pathname)
        ? 'stylesheet'
        : /\.m?js$/i.test(pathname)
          ? 'script'
          : 'fetch';
      const { allow, reason } = sourceRequestDecision(options.rules, origin, { url: address, resourceType });
      if (!allow) throw new Error(reason);
      return source.view.fetch(address, { signal: AbortSignal.timeout(FETCH_MS) });
    },
    outsideFetch: (address) => fetchOutside(address, source.origin),
    async refuseAll(isOn) {
      source.isFilling = isOn;
      if (source.window) await source.seal();
    },
    async joinPictures(parts, height) {
      const given = parts.map(({ picture: address, y }) => ({
        bytes: Buffer.from(address.slice(address.indexOf(',') + 1), 'base64'),
        y,
      }));
      const { bytes } = await shell.joinPictures(given, height, { jpegQuality: 72 });
      return dataAddress('image/jpeg', bytes);
    },
    untilNotMinimised: () => source.untilNotMinimised(ending.signal),
    stopWaiting(isWanted) {
      if (isWanted) ending.abort();
      else ending = new AbortController();
    },
    strayedTo({ forget = false }: { forget?: boolean } = {}) {
      const address = source.strayedTo;
      if (forget) source.strayedTo = '';
      return address;
    },
    onRefused: source.onRefused,
    diagnostics: () => [...source.gaps],
  };

  const { attach, forgetFrames } = session;
  return { host, attach, tabId, forgetFrames };
}

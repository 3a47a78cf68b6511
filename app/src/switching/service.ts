// The one owner of a capture in this process: for whom it runs, what the panel and the bar ask of it, and how it ends. Its
// operations run one after the other, and what a replaced capture still has under way changes nothing any more.
import { join } from 'node:path';
import { serveFiles } from '../foundation/serve-files.ts';
import { makeTurns } from '../foundation/turns.ts';
import { apiBase } from '../platform/address.ts';
import { api } from '../platform/client.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { BarAction, CaptureStatus, CaptureVisual } from '../shared/records/capture.ts';
import { shell } from '../shell/index.ts';
import { openCheckpoint, type CheckpointStore } from './checkpoint.ts';
import { makeControlBar, type ControlBar } from './control-bar.ts';
import type { CaptureClient, ScreenFiles } from './core/client.ts';
import type { CaptureEngine } from './core/engine.ts';
import type { CaptureHost, Fields } from './core/host.ts';
import type { CrawlSettings } from './core/settings.ts';
import { loadCore, type LoadedCore } from './crawler-core.ts';
import { makeCrawlerHost } from './crawler-host.ts';
import { sourceUrl } from './source-address.ts';
import { makeSourceWindow, type SourceWindow } from './source-window.ts';
import { displayUrl, MOST_IMAGE, recordScreen, restoreVisual } from './visual.ts';

const PLATFORM_MS = 45_000;
const MOST_PICTURE = 12_000_000;

export interface CaptureServiceOptions {
  buildFolder: string;
  pagesFolder: string;
  /** Brings the owner back to the main window. */
  onReturn(): void;
  /** The capture has paused by itself, wherever the owner is looking. */
  onPaused(needsLogin: boolean): void;
  /** Of the main window: the bar lives apart and can't ask for it. */
  theme(): Promise<string>;
  show?: boolean;
  settings?: Partial<CrawlSettings>;
}

/** All that belongs to one application being captured. */
interface Capture {
  core: LoadedCore;
  source: SourceWindow;
  pages: ReturnType<typeof makeCrawlerHost>;
  engine: CaptureEngine;
  bar: ControlBar;
}

export type CaptureService = ReturnType<typeof makeCaptureService>;

export function makeCaptureService(options: CaptureServiceOptions) {
  const { buildFolder, pagesFolder, onReturn } = options;
  const turns = makeTurns();
  let owner = '';
  let credential = '';
  let store: CheckpointStore | undefined;
  let capture: Capture | undefined;
  let summary: CaptureStatus | null = null;
  let pendingUrl = '';
  /** Of the capture that begins: kept for another try when the platform refuses the first. */
  let startUrl = '';
  let visual: CaptureVisual = restoreVisual();
  /** Moves with every new capture and every disconnect. */
  let epoch = 0;
  let abort = new AbortController();

  const queued = <Result>(work: () => Promise<Result>) => turns.take(['switching'], work);
  const crawl = () => {
    const status = capture?.engine.status();
    return status?.active ? status : undefined;
  };

  function snapshot(): CaptureStatus {
    if (!owner) return { active: false, status: 'idle' };
    const running = crawl();
    const isOpen = Boolean(capture?.source.window);
    if (running) {
      const { settings: _settings, visited_urls: _visited, remaining_urls: _remaining, ...status } = running;
      return {
        ...status,
        current: displayUrl(running.current),
        needs_login: !isOpen || (running.pause_reason === 'login' && !pendingUrl),
        gaps: capture?.source ? [...capture.source.gaps] : [],
        visual: visual.capture_id === running.capture_id ? visual : null,
      };
    }
    if (pendingUrl)
      return { active: false, status: 'login', origin: new URL(pendingUrl).origin, needs_login: !isOpen };
    if (!summary) return { active: false, status: 'idle' };
    const isOfSummary = visual.capture_id === summary.capture_id;
    return { ...summary, current: displayUrl(summary.current), visual: isOfSummary ? visual : null };
  }

  function checkIdentity() {
    if (!owner || !credential || loadSessionSecret() !== credential) throw new Error('sign_in_required');
  }

  async function identify() {
    const answer = (await api('GET', '/api/auth/me', undefined, { timeoutMs: 15_000 })) as Fields;
    const user = (answer['user'] ?? answer) as Fields;
    const id = typeof user['id'] === 'string' || typeof user['id'] === 'number' ? String(user['id']) : '';
    const secret = loadSessionSecret();
    if (!id || !secret) throw new Error('sign_in_required');
    if (owner && (id !== owner || secret !== credential)) await endAll();
    if (abort.signal.aborted) abort = new AbortController(); // a refusal that has passed: the same session is good again
    if (owner) return;
    const opened = await openCheckpoint(join(shell.app.folder('profile'), 'switching'), `${apiBase()}:${id}`);
    owner = id;
    credential = secret;
    store = opened;
    const kept = await opened.get(['switching_state', 'summary', 'visual']);
    summary = (kept['summary'] as CaptureStatus | undefined) ?? null;
    visual = restoreVisual(kept['visual']);
    const stored = kept['switching_state'] as { origin: string; current: string } | undefined;
    if (!stored) return;
    await initialize(stored.origin);
    pendingUrl = stored.current || stored.origin;
  }

  async function initialize(origin: string) {
    const generation = ++epoch;
    const isCurrent = () => generation === epoch;
    const [core, theme] = await Promise.all([loadCore(buildFolder), options.theme()]);
    const own = store;
    if (!isCurrent() || !own) throw new Error('capture_session_ended');
    const onInterrupted = (reason: string) => {
      if (!isCurrent()) return;
      interrupt(reason).catch((failure: unknown) =>
        console.error('The capture was not paused:', messageOf(failure)),
      );
      onReturn();
    };
    const source: SourceWindow = makeSourceWindow({
      origin,
      rules: core,
      show: options.show !== false,
      barFiles: serveFiles(pagesFolder, barHeaders),
      onInterrupted,
      onChange: () => void bar?.paint(),
      onArrival: () => bar?.forgetError(),
      prepare: (view) => pages.attach(view),
    });
    const pages = makeCrawlerHost(source, { buildFolder, rules: core, permits: core.permits, onInterrupted });
    const bar = makeControlBar(source, { getState: async () => snapshot(), onAction: act, theme });

    /** The capture's own way to the platform: nothing but its routes, as the owner for whom it was begun. */
    async function authFetch(address: string, init: RequestInit): Promise<Response> {
      checkIdentity();
      if (!isCurrent()) throw new Error('capture_session_ended');
      const { origin: asked, pathname } = new URL(address);
      if (asked !== new URL(apiBase()).origin || !pathname.startsWith('/api/switching/'))
        throw new Error('foreign_platform_url');
      const headers = new Headers(init.headers);
      headers.set('cookie', `${SESSION_COOKIE}=${credential}`);
      const signal = AbortSignal.any([abort.signal, AbortSignal.timeout(PLATFORM_MS)]);
      const answer = await fetch(address, { ...init, headers, redirect: 'error', signal });
      if (!isCurrent()) throw new Error('capture_session_ended');
      if (answer.status === 401) {
        abort.abort();
        interruptUnseen('sign_in_required').catch(() => {}); // the answer says it too
      }
      return answer;
    }

    const host: CaptureHost = {
      ...pages.host,
      apiBase,
      authFetch,
      storage: { local: own },
      /** The last that the crawler does. Its sentence is for other surroundings; here the room is cleared. */
      notify: () =>
        void queued(async () => {
          if (isCurrent() && !crawl()) await endCapture();
        }),
      keepAlive: () => source.window?.keepAwake(true),
      release: () => source.window?.keepAwake(false),
      onPaused: (reason) => isCurrent() && options.onPaused(/^login/.test(reason)),
      async onFinished(result) {
        if (!isCurrent()) return;
        summary = { ...(result as unknown as CaptureStatus), active: false, gaps: [...source.gaps] };
        await own.set({ summary });
        onReturn();
      },
    };
    const client = core.createClient(host);
    const { uploadScreen } = client;
    client.uploadScreen = async (id, meta, files) => {
      const answer = await uploadScreen(id, meta, files);
      const screen = answer.screen?.id;
      if (isCurrent() && screen && 'shots' in meta && files['viewport'])
        await remember(own, id, screen, core.scrub(meta) as Fields, files);
      return answer;
    };
    const engine = core.createEngine(host, client satisfies CaptureClient);
    await engine.load();
    capture = { core, source, pages, engine, bar };
  }

  /** A screen that the platform has confirmed stays so, whatever becomes of its small picture. */
  async function remember(
    own: CheckpointStore,
    id: string,
    screen: string,
    meta: Fields,
    files: ScreenFiles,
  ) {
    const picture = String(files['viewport']);
    let image = '';
    if (picture.length < MOST_PICTURE) {
      const bytes = Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64');
      const small = await shell
        .fitPicture(bytes, { maxWidth: 800, maxHeight: 600, jpegQuality: 55 })
        .catch(() => undefined);
      if (small) image = `data:image/jpeg;base64,${small.bytes.toString('base64')}`;
    }
    visual = recordScreen(visual, id, screen, meta, image.length <= MOST_IMAGE ? image : '');
    await own.set({ visual }).catch(() => {}); // what is shown stays in memory
  }

  async function act(action: Exclude<BarAction, 'reload'>) {
    if (action === 'back') return onReturn();
    if (action !== 'login') return service[action]();
    const running = crawl();
    return service.open(running?.current || capture?.source.origin || '');
  }

  async function openSource(address: string) {
    await identify();
    const { href, origin } = sourceUrl(address);
    if (origin === new URL(apiBase()).origin) throw new Error('platform_is_not_source');
    const running = crawl();
    if (running && capture) {
      if (running.status === 'running') {
        capture.source.show();
        return snapshot();
      }
      if (origin !== running.origin) throw new Error('finish_current_capture');
      await capture.source.allowLogin(href);
    } else {
      await endCapture();
      await initialize(origin);
      pendingUrl = href;
      await capture?.source.open(href);
    }
    pendingUrl = href;
    return snapshot();
  }

  /** Where the owner has signed in is what is captured. Answers its address. */
  async function sealSource({ source, pages, engine, core }: Capture, expected?: string): Promise<string> {
    const current = source.currentUrl();
    const { origin } = sourceUrl(current);
    if (origin === new URL(apiBase()).origin) throw new Error('platform_is_not_source');
    if (expected && origin !== expected) throw new Error('return_to_source_after_login');
    if (origin !== source.origin) {
      source.bindSource(current);
      pages.forgetFrames();
    }
    if (!engine.knowsAsPasswordPage(current)) {
      const target = { tabId: pages.tabId(), allFrames: true };
      const func = core.page.swIsAuthenticationPage;
      const frames = await pages.host.scripting.executeScript({ target, func });
      if (frames.some(({ result }) => result)) throw new Error('finish_source_login');
    }
    await source.setScanning(current);
    return current;
  }

  async function begin() {
    await identify();
    checkIdentity();
    const running = crawl();
    if (running?.status === 'running') return snapshot();
    if (!capture?.source.window) throw new Error('open_source_first');
    const { source, engine } = capture;
    source.assertReady();
    // under the seal the crawler knows where it goes on; a pause may have come between two documents
    if (source.mode === 'login') startUrl = await sealSource(capture, running?.origin);
    try {
      if (running) await engine.resume();
      else await engine.start({ startUrl, settings: { hud: false, ...options.settings } });
    } catch (failure) {
      if (!crawl()) void source.view.load(startUrl); // the owner sees their application again, not an empty page
      throw failure;
    }
    pendingUrl = '';
    return snapshot();
  }

  async function interrupt(reason: string) {
    const own = store;
    const engine = capture?.engine;
    const generation = epoch;
    if (!crawl() || !engine || !own) return;
    await engine.pause().catch(() => {});
    if (generation !== epoch) return;
    const { switching_state: stored } = await own.get(['switching_state']);
    if (!stored) return;
    await own.set({ switching_state: { ...stored, pause_reason: reason } });
    await engine.load();
  }

  /** What paused it stands before nobody's eyes. */
  async function interruptUnseen(reason: string) {
    const wasRunning = crawl()?.status === 'running';
    await interrupt(reason);
    if (wasRunning) options.onPaused(false);
  }

  async function endCapture() {
    const own = capture;
    capture = undefined;
    own?.bar.end();
    await own?.source.dispose();
  }

  /** Nothing of this owner goes on. What they have captured so far stays on disk for them. */
  async function endAll() {
    abort.abort();
    epoch++;
    const engine = capture?.engine;
    try {
      if (crawl()) await engine?.pause().catch(() => {});
      await endCapture();
    } finally {
      await store?.flush();
      owner = credential = pendingUrl = '';
      store = undefined;
      summary = null;
      visual = restoreVisual();
      abort = new AbortController();
    }
  }

  const service = {
    status: () =>
      queued(async () => {
        if (!owner || loadSessionSecret() !== credential) await identify();
        return snapshot();
      }),
    open: (address: string) => queued(() => openSource(address)),
    start: () => queued(begin),
    pause: () =>
      queued(async () => {
        checkIdentity();
        await capture?.engine.pause();
        return snapshot();
      }),
    stop() {
      if (!crawl()) capture?.source.cancelLoading(); // so that an address that hangs lets the queue move
      return queued(async () => {
        checkIdentity();
        if (abort.signal.aborted) await identify(); // else what has been captured could never be finished
        if (crawl()) await capture?.engine.stop();
        else {
          await endCapture();
          onReturn();
        }
        pendingUrl = '';
        return snapshot();
      });
    },
    focus: () =>
      queued(async () => {
        checkIdentity();
        if (!capture?.source.window) return openSource(pendingUrl || crawl()?.origin || '');
        capture.source.show();
        return true as const;
      }),
    /** The page of the platform that shows what was captured. */
    review(): string {
      checkIdentity();
      const id = crawl()?.capture_id ?? summary?.capture_id;
      return `/switching?${id ? `capture=${encodeURIComponent(id)}&` : ''}source=desktop`;
    },
    busy: () => crawl() !== undefined,
    /** Whether there is a window that has to be emptied before it closes. */
    isOpen: () => Boolean(capture?.source.window),
    interrupt: interruptUnseen,
    disconnect() {
      abort.abort();
      epoch++;
      return queued(endAll);
    },
  };
  return service;
}

/** The bar loads nothing but its own. */
const barHeaders = {
  'content-security-policy':
    "default-src 'self'; img-src 'self' data:; style-src 'self' 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  'x-content-type-options': 'nosniff',
};

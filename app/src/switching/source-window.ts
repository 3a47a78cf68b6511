// The window in which the owner signs in to an application and in which the application is captured. Until "Start" it
// is a normal browser. After that, no request is sent that could change something in the application.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { inTime } from '../foundation/in-time.ts';
import { barAddress, barOrigin } from '../shared/records/capture.ts';
import { shell, type ShellView, type ShellWindow } from '../shell/index.ts';
import type { BarrierRule } from './barrier.ts';
import type { RefusedRequest } from './refused-request.ts';
import { observedRequest, sourceRequestDecision, type SealRules } from './request-policy.ts';
import { sourceUrl } from './source-address.ts';

const BAR_HEIGHT = 192;
const EMPTY = 'about:blank';
const CLOSED_WITHIN_MS = 5000;

interface SourceWindowOptions {
  origin: string;
  rules: SealRules;
  /** False keeps the window hidden, for tests. */
  show: boolean;
  /** Returns the files of the page that fills the bar above the application, with the buttons for the capture. */
  barFiles(request: Request): Promise<Response>;
  onInterrupted(reason: string): void;
  /** Called when the bar has to be drawn again. */
  onChange(): void;
  /** Called when a new document has replaced the previous one. */
  onArrival(): void;
  /** Prepares a new page below the bar before the page loads anything. */
  prepare(view: ShellView): Promise<void>;
}

export type SourceWindow = ReturnType<typeof makeSourceWindow>;

export function makeSourceWindow(options: SourceWindowOptions) {
  const name = `switching-${randomUUID()}`;
  const bar = `switching-controls-${name}`;
  const partition = shell.partition(name);
  shell.partition(bar).serve(barOrigin, options.barFiles);
  const pageOptions = { partition: name, barrier: { script: 'capture-barrier.js' } };
  const gaps = new Set<string>();
  const refusedListeners = new Set<(request: RefusedRequest) => void>();
  let open: { window: ShellWindow; view: ShellView } | undefined;
  let opening: Promise<ShellWindow> | undefined;
  let isDisposed = false;
  /** Whether the owner was using the window when it was closed. */
  let wasInFront = false;
  /**
   * True while the first address loads. Meanwhile the browser reports that nothing is loading, since the empty page is
   * complete.
   */
  let isArriving = false;

  const source = {
    origin: options.origin,
    mode: 'login' as 'login' | 'scan',
    loadFailed: false,
    /** The address on another site that the page tried to open during the crawl. Empty if there was none. */
    strayedTo: '',
    /** Whether the crawler's interception of requests is on and was tested. */
    isProven: false,
    /** The address of the request that tests the interception. Empty except during the test. */
    canary: '',
    /** Whether the window is minimised. The crawl waits as long as it is. */
    isOutOfSight: false,
    /** Whether a form is being filled with test values, which no request may send. */
    isFilling: false,
    /** Why the application can't be captured: its pages would only show the sign-in form. */
    hindrance: '' as '' | 'source_renews_session' | 'source_session_in_address',
    gaps,
    get window() {
      return open?.window;
    },
    /** The page that shows the application. Throws if the window was closed. */
    get view(): ShellView {
      if (!open) throw new Error('source_window_closed');
      return open.view;
    },
    /** Whether a page is loading while the owner signs in. Always false while the application is being captured. */
    get isLoading(): boolean {
      return source.mode === 'login' && open !== undefined && (isArriving || open.view.isLoading);
    },
    onRefused: (listener: (request: RefusedRequest) => void) => void refusedListeners.add(listener),
    currentUrl: () => open?.view.address ?? '',
    show: () => open?.window.show(),
    /**
     * Whether the owner uses the window, or did when it closed. If so, the main window appears when the capture ends.
     */
    isInFront: () => open?.window.isFocused() ?? wasInFront,
    open(url: string): Promise<ShellWindow> {
      if (isDisposed) return Promise.reject(new Error('source_session_closed'));
      if (open) return Promise.resolve(open.window);
      return (opening ??= make(url).finally(() => (opening = undefined)));
    },
    /** Opens the window again for a sign-in. Keeps the cookies, but not what the application stored to send later. */
    async allowLogin(url: string) {
      await destroy();
      await partition.clearStorage();
      source.mode = 'login';
      await source.open(url);
    },
    /** Sets which application is captured: the one that the owner's sign-in has opened. */
    bindSource(url: string) {
      const { address } = source.view;
      const { origin } = sourceUrl(url);
      if (url !== address) throw new Error('source_changed');
      if (origin === source.origin) return;
      if (source.mode !== 'login' || source.isProven) throw new Error('return_to_source_after_login');
      source.origin = origin;
    },
    async setScanning(expected: string) {
      const { view } = source;
      if (view.isLoading || view.address !== expected) throw new Error('source_changed');
      await source.seal();
      source.mode = 'scan';
      // loads an empty page, since the sign-in page may have open sockets and timers
      await view.load(EMPTY);
    },
    seal: () => sealPage(source.view),
    /** Opens a second page, hidden but signed in. Even its first document can only read, never change anything. */
    async openBeside(): Promise<ShellView> {
      if (!open) throw new Error('source_window_closed');
      const view = open.window.addView({ ...pageOptions, muted: true });
      view.guard({
        mayNavigate: (address) =>
          address === EMPTY || (isSource(address) && new URL(address).origin === source.origin),
        wantsWindow() {},
      });
      view.drawUnseen({ width: 1366, height: 900 - BAR_HEIGHT });
      await view.load(EMPTY);
      await sealPage(view);
      return view;
    },
    assertReady() {
      if (source.loadFailed) throw new Error('source_load_failed');
      if (source.isLoading) throw new Error('source_loading');
    },
    cancelLoading: () => open?.view.stopLoading(),
    /** Waits as long as the window is minimised, because the browser doesn't draw its page meanwhile. */
    async untilNotMinimised(ending: AbortSignal) {
      while (open && !ending.aborted && (await open.window.isMinimisedByNow().catch(() => false))) {
        source.isOutOfSight = true;
        await pause(500);
      }
      source.isOutOfSight = false;
    },
    destroy,
    async dispose() {
      isDisposed = true;
      await opening?.catch(() => {});
      await destroy();
      await Promise.all([partition.clear(), shell.partition(bar).clear()]);
    },
  };

  /** Lets the page only read. Call it again whenever `source.canary` or `source.isFilling` has changed. */
  function sealPage(view: ShellView) {
    const { origin, canary, isFilling: filling } = source;
    return view.seal({
      rule: { origin, canary, filling } satisfies BarrierRule,
      origin,
      mayLeave: (request) => {
        if (source.isFilling) return false;
        const asked = observedRequest(request, request.resourceType);
        return sourceRequestDecision(options.rules, origin, asked).allow === true;
      },
    });
  }

  async function make(url: string): Promise<ShellWindow> {
    const window = shell.openWindow({
      title: 'Zevovozo · Switching',
      width: 1366,
      height: 900,
      minWidth: 800,
      minHeight: 600,
      page: { partition: bar, bridge: { origin: barOrigin, script: 'capture-bar-bridge.js' } },
    });
    const view = window.addView(pageOptions);
    const own = (open = { window, view });
    source.loadFailed = false;
    isArriving = url !== EMPTY;
    follow(own);
    window.page.guard({ mayNavigate: (address) => address === barAddress, wantsWindow() {} });
    const barLoaded = window.page.load(barAddress);

    async function place() {
      const size = await window.page.run('[innerWidth, innerHeight]').catch(() => null);
      if (open !== own || !Array.isArray(size)) return;
      const [width, height] = size as [number, number];
      view.show({ x: 0, y: BAR_HEIGHT, width, height: Math.max(1, height - BAR_HEIGHT) });
    }
    window.on('placed', () => void place());
    await barLoaded;
    await place();
    if (options.show) window.show(); // the window is shown only when the bar has its buttons
    await view.load(EMPTY);
    await options.prepare(view);
    if (url !== EMPTY)
      void view.load(url).then((outcome) => {
        if (open !== own) return;
        isArriving = false;
        if (!outcome.loaded && outcome.reason !== 'ERR_ABORTED') source.loadFailed = true;
        options.onChange();
      });
    options.onChange();
    return window;
  }

  function follow(own: { window: ShellWindow; view: ShellView }) {
    const { window, view } = own;
    const isCurrent = () => open === own;
    let wasLoading = false;
    view.guard({
      mayNavigate(address, _method, isRedirect) {
        if (address === EMPTY) return true;
        if (source.mode === 'login') return isRedirect || isSource(address);
        const stays = isSource(address) && new URL(address).origin === source.origin;
        if (!stays) source.strayedTo ||= address;
        return stays;
      },
      wantsWindow(address) {
        if (!isSource(address)) return;
        if (source.mode === 'login') void view.load(address);
        else gaps.add('popup_not_captured');
      },
    });
    view.on('lives-beside', () => source.mode === 'scan' && gaps.add('subtarget_not_captured'));
    view.on('refused', (refusal) => hearRefusal(refusal as RefusedRequest));
    view.on('changed', () => {
      const hasEnded = wasLoading && !view.isLoading;
      wasLoading = view.isLoading;
      if (hasEnded) options.onChange();
    });
    view.on('loading', options.onArrival);
    // this event doesn't occur for the browser's own error page
    view.on('document-ready', () => (source.loadFailed = false));
    view.on('failed', ({ reason }) => {
      // the page stays, since only a request was refused
      if (/BLOCKED_BY_CLIENT/.test(reason)) return;
      source.loadFailed = true;
      options.onChange();
    });
    view.on('gone', () => {
      if (!isCurrent()) return;
      source.loadFailed = true;
      options.onChange();
      options.onInterrupted('source_crashed');
    });
    window.on('closing', (event) => {
      if (!isCurrent()) return;
      event.cancel();
      window.hide();
      void destroy().then(() => options.onInterrupted('source_window_closed'));
    });
    window.on('closed', () => {
      if (!isCurrent()) return;
      open = undefined;
      options.onInterrupted('source_window_closed');
    });
  }

  function hearRefusal(request: RefusedRequest) {
    const { type, method } = request;
    const isNoted = /^(?:script|stylesheet|xmlhttprequest|sub-frame|websocket)$/.test(type);
    if (isNoted && (!source.isProven || method === 'GET')) gaps.add('source_requests_blocked');
    if (type === 'main-frame' && request.reason === 'foreign-source') source.strayedTo ||= request.url;
    for (const listener of refusedListeners) listener(request);
  }

  /** Closes the window. Ends the page's scripts first, while requests that write are still refused. */
  async function destroy() {
    const own = open;
    if (!own) return;
    wasInFront = own.window.isFocused();
    open = undefined;
    source.isProven = false;
    await own.view.endScripts();
    const closed = new Promise<void>((resolve) => own.window.on('closed', resolve));
    own.window.destroy();
    await inTime(CLOSED_WITHIN_MS, closed);
  }

  return source;
}

function isSource(address: string): boolean {
  try {
    return Boolean(sourceUrl(address));
  } catch {
    return false;
  }
}

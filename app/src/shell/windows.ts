// Windows: each is the same small page holding views. What is asked of a window before it exists is remembered, so that
// it appears as it was wanted; everything later runs in the order in which it was called.
import { inTime } from '../foundation/in-time.ts';
import type { KeyPress } from '../shared/shortcut-keys.ts';
import type { Bounds, ShellWindow, ViewOptions, WindowEvents, WindowOptions, ZoomStep } from './types.ts';
import { hostOrigin, UnfitBrowser } from './browser/browser.ts';
import { unheard, type Session } from './browser/pipe.ts';
import { onProcessEnd } from './browser/process-end.ts';
import { makeEmitter } from './emitter.ts';
import type { Display } from './desktop/x11.ts';
import {
  openPage,
  type Host,
  type HostReport,
  type Page,
  type PageGround,
  type PageReport,
} from './pages.ts';
import type { KeyboardFocus } from './keyboard-focus.ts';
import type { OpenScreens } from './screens.ts';
import { makeViewStack, type View } from './views.ts';
import { findFrame } from './window-frame.ts';

export interface WindowGround extends PageGround {
  /** Null where no window manager can be asked. */
  display: Display | null;
  /** Without it the documents' own word has to do. */
  keyboard: KeyboardFocus | undefined;
  screens: OpenScreens;
  windowFailed(error: unknown): void;
  zoomWished(step: ZoomStep): void;
  shortcutPressed(press: KeyPress, page: Page): void;
  lateKeysPressed(presses: KeyPress[]): void;
}

export interface OpenWindow extends ShellWindow {
  readonly page: Page;
  /** Whether one of the app's own pages fills it. */
  readonly isOwn: boolean;
  addView(options: ViewOptions): View;
  /** By which the system's dialogs know it; none before it is made, and where no window manager can be asked. */
  systemNumber(): number | undefined;
  /** The focus has gone to another window. */
  lostFocus(): void;
  /** What is known of it from outside. */
  noteFocus(now: boolean): void;
  /** Of a window that is closing: resolves once its page has had the chance to save. */
  lastWords(): Promise<void> | undefined;
}

/** A view that never comes doesn't keep its window open for longer. */
const mostToStandMs = 5000;

type State = 'normal' | 'maximized' | 'minimized';

export function openWindow(
  ground: WindowGround,
  options: WindowOptions & { parent?: OpenWindow },
  onFocus: (window: OpenWindow) => void,
): OpenWindow {
  const { connection } = ground;
  const { browser } = connection;
  const events = makeEmitter<WindowEvents>();
  const isPanel = options.kind === 'panel';
  /** Its documents believe that they have the focus. */
  const isAgents = typeof options.page === 'object' && options.page.besideOwner;
  let bounds: Bounds = { x: 60, y: 60, width: options.width, height: options.height };
  let isPlaced = false; // else centred when it is first shown
  let state: State = 'normal';
  let isVisible = false;
  let isFocused = false;
  let isGone = false;
  /**
   * The browser shows every window it makes, maximised if the last one was. So only one that is wanted that way is made
   * in sight; any other is made minimised, then hidden and put in order.
   */
  let isUnseen = false;
  let systemNumber: number | undefined;
  let blurTimer: NodeJS.Timeout | undefined;

  // the rest of this turn may still say how the window is to appear
  const made = new Promise((resolve) => setImmediate(resolve)).then(create);
  made.catch((error: unknown) => ground.windowFailed(error));
  let last: Promise<unknown> = made;
  type Made = Awaited<ReturnType<typeof create>>;

  function act(action: (made: Made) => unknown) {
    last = last.then(() => made).then(action);
    last = last.catch((error: unknown) => {
      if (!isGone) console.error(`The window "${options.title}":`, error);
    });
  }

  async function create() {
    if (!isPlaced) centre();
    const { x: left, y: top, width, height } = bounds;
    isUnseen = ground.display !== null && !(isVisible && state === 'maximized');
    const { targetId } = await browser.send('Target.createTarget', {
      url: `${hostOrigin}/`,
      newWindow: true,
      background: isUnseen || !isFocused, // else it takes the keyboard as it appears
      left,
      top,
      width,
      height,
      windowState: isUnseen ? 'minimized' : state,
    });
    const session = await connection.attach(targetId);
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    const viewListeners = new Map<string, (report: HostReport) => void>();
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== 'shellEvent') return;
      const report = JSON.parse(payload) as
        PageReport | HostReport | { event: 'resize' } | { event: 'displays' };
      if ('view' in report) viewListeners.get(report.view)?.(report);
      else if (report.event === 'resize') void readPlace();
      else if (report.event === 'displays') void ground.screens.readDisplays();
      else hear(report);
    });
    session.on('Inspector.detached', gone);
    onProcessEnd(connection, session, targetId, (reason, exitCode) => {
      events.emit('gone', reason, exitCode);
      gone();
      window.destroy(); // else its empty frame stays on the desktop
    });
    guardClose(session);
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'shellEvent' }),
    ]);
    await untilReady(session);
    if (isPanel) unheard(session.call('becomePanel'));
    openHost({
      session,
      onViewEvent(view, listener) {
        viewListeners.set(view, listener);
        return () => void viewListeners.delete(view);
      },
    });
    const setBounds = (wanted: {
      left?: number;
      top?: number;
      width?: number;
      height?: number;
      windowState?: State;
    }) => browser.send('Browser.setWindowBounds', { windowId, bounds: wanted });
    const setTitle = (title: string) => session.run(`document.title = ${JSON.stringify(title)}`);
    const frame = ground.display && (await findFrame(ground.display, setTitle));
    systemNumber = frame?.id;
    if (!isUnseen) ground.keyboard?.settle(); // one that is yet to appear would lose the keyboard it is about to get
    await setTitle(options.title);
    if (frame && isUnseen) {
      await frame.hideAfresh({ isPanel });
      const isNormal = async () =>
        (await browser.send('Browser.getWindowBounds', { windowId })).bounds.windowState === 'normal';
      for (let attempt = 0; attempt < 200 && !(await isNormal()); attempt++) await pause();
      await setBounds(corner());
    }
    if (!isPanel) frame?.addTitleBar();
    const parent = options.parent?.systemNumber();
    if (parent) frame?.setParent(parent);
    if (options.minWidth) await frame?.setSmallestSize(options.minWidth, options.minHeight ?? 0);

    /** The owner or the desktop has moved, resized or maximised the window. */
    async function readPlace() {
      // Only we place a panel. While it is hidden or shown, the browser may take it to be in the screen's corner.
      if (isPanel && frame) return;
      const place = await browser.send('Browser.getWindowBounds', { windowId }).catch(() => null);
      if (!place) return;
      const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = place.bounds;
      if (windowState === 'maximized' || windowState === 'normal') state = windowState;
      if (windowState === 'normal') bounds = { x: left, y: top, width, height };
      events.emit('placed', window.bounds());
    }
    return { targetId, session, windowId, frame, setBounds, setTitle };
  }

  let openHost: (host: Host) => void = () => {};
  const host = new Promise<Host>((resolve) => (openHost = resolve));
  const isOwn = typeof options.page === 'string';
  const page = openPage(ground, host, typeof options.page === 'string' ? 'own' : options.page, hear);
  page.inHost('fillWindow');
  const views = makeViewStack(page, (viewOptions) => openPage(ground, host, viewOptions, hear));
  if (!isOwn && !options.keepsTitle)
    page.on('changed', () => act(({ setTitle }) => setTitle(page.title || options.title)));
  const leaveParent = options.parent?.on('closed', () => window.destroy());

  function hear(report: PageReport, from?: Page) {
    if (report.event === 'focus') {
      if (!ground.keyboard && !isAgents) noteFocus(report.focused);
      if (report.focused) from?.inHost('noteKeys');
    } else if (report.event === 'zoom') ground.zoomWished(report.step);
    else if (report.event === 'shortcut') ground.shortcutPressed(report.press, from ?? page);
    else if (report.event === 'late-keys') ground.lateKeysPressed(report.presses);
    else if (report.event === 'other-pane') views.focusOtherThan(from);
    else if (report.event === 'theme' && isOwn && from === page) {
      const { theme } = report;
      ground.textMenu.wear(theme);
      void host.then(({ session }) => session.call('rememberTheme', theme)).catch(() => {});
    }
  }

  /** The page's "leave?" question is answered here before anybody sees it. */
  function guardClose(session: Session) {
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = isClosing || events.agreed('closing');
      void session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    });
  }
  let isClosing = false;
  let ending: Promise<void> | undefined;

  function gone() {
    if (isGone) return;
    isGone = true;
    isVisible = false;
    isFocused = false;
    leaveParent?.();
    events.emit('closed');
  }

  /** Between two documents of one window the focus is nowhere for a moment. */
  function noteFocus(now: boolean) {
    clearTimeout(blurTimer);
    if (now === isFocused || (now && !isVisible)) return;
    if (!now) {
      blurTimer = setTimeout(() => window.lostFocus(), 50);
      return;
    }
    isFocused = true;
    onFocus(window);
    events.emit('focused');
  }

  function centre() {
    const primary = ground.screens.displays().find((display) => display.primary);
    const area = primary?.workArea ?? { x: 0, y: 0, width: 1440, height: 900 };
    const { width, height } = bounds;
    bounds = {
      width,
      height,
      x: area.x + Math.max(0, Math.round((area.width - width) / 2)),
      y: area.y + Math.max(0, Math.round((area.height - height) / 2)),
    };
    isPlaced = true;
  }
  const corner = () => ({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height });

  const window: OpenWindow = {
    page,
    isOwn,
    addView: views.add,
    systemNumber: () => systemNumber,
    isVisible: () => isVisible && state !== 'minimized',
    isFocused: () => isFocused,
    isMinimised: () => state === 'minimized',
    async isMinimisedByNow() {
      const { windowId } = await made;
      const { bounds: now } = await browser.send('Browser.getWindowBounds', { windowId });
      return now.windowState === 'minimized';
    },
    isDestroyed: () => isGone,
    bounds: () => ({ ...bounds }),
    show({ focus = true } = {}) {
      const wasHidden = !isVisible;
      const wasMinimised = state === 'minimized';
      isVisible = true;
      if (wasMinimised) state = beforeMinimised;
      act(async ({ frame, setBounds, targetId }) => {
        await frame?.show({ focus }); // also when the owner has minimised it by its title bar
        if (!frame && wasMinimised) await setBounds({ windowState: 'normal' }); // else the desktop restores it
        if (state === 'maximized' && (isUnseen || !frame)) await setBounds({ windowState: state });
        isUnseen = false;
        if (!focus) return;
        await browser.send('Target.activateTarget', { targetId });
        page.focus();
      });
      if (focus) noteFocus(true);
      if (wasHidden) events.emit('shown');
    },
    hide() {
      if (!isVisible) return;
      isVisible = false;
      window.lostFocus();
      act(async ({ frame }) => {
        await frame?.hide();
        ground.keyboard?.settle();
      });
      events.emit('hidden');
    },
    minimise() {
      if (state === 'minimized') return;
      beforeMinimised = state;
      state = 'minimized';
      window.lostFocus();
      act(({ setBounds }) => setBounds({ windowState: 'minimized' }));
    },
    maximise() {
      state = 'maximized';
      window.show();
      act(({ setBounds }) => setBounds({ windowState: 'maximized' }));
    },
    centre() {
      centre();
      act(({ setBounds }) => setBounds(corner()));
    },
    setBounds(next) {
      bounds = { ...bounds, ...next };
      isPlaced ||= next.x !== undefined;
      act(({ setBounds }) => setBounds(corner()));
      events.emit('placed', { ...bounds });
    },
    flash: () => act(({ frame }) => frame?.flash()),
    keepAwake: (awake) => act(({ session }) => unheard(session.call('keepAwake', awake))),
    close() {
      if (isGone || !events.agreed('closing')) return;
      window.destroy();
    },
    destroy() {
      isClosing = true;
      isVisible = false;
      ending ??= page.announceEnd();
      act(async ({ targetId, frame }) => {
        await ending;
        // the whole browser crashes when a window closes while a view is put into it
        const standing = views.standing();
        if (!(await inTime(0, standing))) await frame?.hide();
        await inTime(mostToStandMs, standing);
        await browser.send('Target.closeTarget', { targetId });
      });
    },
    lastWords: () => ending,
    noteFocus,
    lostFocus() {
      clearTimeout(blurTimer);
      if (!isFocused) return;
      isFocused = false;
      events.emit('blurred');
    },
    on: events.on,
  };
  let beforeMinimised: State = 'normal';
  return window;
}

const pause = () => new Promise((resolve) => setTimeout(resolve, 5));

/** Undefined while the page loads. Closing then asks first; `run` counts as the gesture that this needs. */
const finishHost = `if (typeof addView === 'function') {
  addEventListener('beforeunload', (event) => event.preventDefault());
  'partition' in document.createElement('controlledframe');
}`;

async function untilReady(session: Session) {
  let canHoldPages: unknown;
  while ((canHoldPages = await session.run(finishHost).catch(() => undefined)) === undefined) await pause();
  if (!canHoldPages) throw new UnfitBrowser(String(await session.run('navigator.userAgent')));
}

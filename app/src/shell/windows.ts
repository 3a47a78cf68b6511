// Opens windows, each a small page that contains views. The browser creates a window a moment later: calls before that
// set how the window first appears, and later calls run in their order.
import { inTime } from '../foundation/in-time.ts';
import type { KeyPress } from '../shared/shortcut-keys.ts';
import type { ShellWindow, ViewOptions, WindowEvents, WindowOptions, ZoomStep } from './types.ts';
import { unheard } from './browser/pipe.ts';
import { makeEmitter } from './emitter.ts';
import type { Display } from './desktop/x11.ts';
import { makeBrowserWindow, type BrowserWindow } from './new-window.ts';
import { openPage, type Host, type Page, type PageGround, type PageReport } from './pages.ts';
import type { KeyboardFocus } from './keyboard-focus.ts';
import type { OpenScreens } from './screens.ts';
import { makeViewStack, type View } from './views.ts';
import { makeWindowFocus } from './window-focus.ts';
import { makeWindowPlace } from './window-place.ts';

export interface WindowGround extends PageGround {
  /** The X11 display; null if there is no X11 window manager. */
  display: Display | null;
  /** Tells which window has the focus. If this is missing, only the documents tell which window has the focus. */
  keyboard: KeyboardFocus | undefined;
  screens: OpenScreens;
  windowFailed(error: unknown): void;
  zoomWished(step: ZoomStep): void;
  shortcutPressed(press: KeyPress, page: Page): void;
  lateKeysPressed(presses: KeyPress[]): void;
}

export interface OpenWindow extends ShellWindow {
  readonly page: Page;
  /** Whether one of the app's own pages fills the window. */
  readonly isOwn: boolean;
  addView(options: ViewOptions): View;
  /** The window's X11 id; undefined before it is created and on other systems. */
  systemNumber(): number | undefined;
  /** Notes that another window has got the focus. */
  lostFocus(): void;
  /** Notes whether the window has the focus, as the desktop reports it. */
  noteFocus(now: boolean): void;
  /** For a window that is closing: resolves when its page has sent its last messages. */
  lastWords(): Promise<void> | undefined;
}

/** How long closing a window waits for views that are still being created. */
const viewsCreatedWithinMs = 5000;

/** The most characters of a host in a title. The beginning is cut, since the end tells whose host it is. */
const MOST_OF_HOST = 60;

function withHost(title: string, address: string) {
  const host = URL.canParse(address) && new URL(address).host;
  if (!host) return title;
  return `${host.length > MOST_OF_HOST ? `…${host.slice(-MOST_OF_HOST)}` : host} — ${title}`;
}

export function openWindow(
  ground: WindowGround,
  options: WindowOptions & { parent?: OpenWindow },
  onFocus: (window: OpenWindow) => void,
): OpenWindow {
  const { connection, screens } = ground;
  const { browser } = connection;
  const { title, minWidth, minHeight = 0, parent } = options;
  const isOwn = typeof options.page === 'string';
  /** Whether an agent controls the page. The documents of such a page always believe that they have the focus. */
  const isAgents = typeof options.page === 'object' && options.page.besideOwner;
  const events = makeEmitter<WindowEvents>();
  const place = makeWindowPlace({ width: options.width, height: options.height });
  const focus = makeWindowFocus({
    isShown: place.isShown,
    focused() {
      place.restore(); // there is no event when the owner restores the window by the taskbar
      onFocus(window);
      events.emit('focused');
      giveKeysBack();
    },
    blurred: () => events.emit('blurred'),
  });
  let systemNumber: number | undefined;
  let ending: Promise<void> | undefined;
  let isGone = false;

  let openHost: (host: Host) => void = () => {};
  const host = new Promise<Host>((resolve) => (openHost = resolve));
  // created a moment later, so that the caller can still set how the window first appears
  const made = new Promise((resolve) => setImmediate(resolve)).then(make);
  made.catch((error: unknown) => isGone || ground.windowFailed(error));
  let last: Promise<unknown> = made;

  function act(action: (made: BrowserWindow) => unknown) {
    last = last.then(() => made).then(action);
    last = last.catch((error: unknown) => {
      if (!isGone) console.error(`The window "${title}":`, error);
    });
  }

  function make() {
    return makeBrowserWindow(
      {
        ...{ connection, title, place },
        scripts: ['host-app/host.js', 'host-app/page-guard.js'].map(ground.readScript),
        desktop: ground.display,
        displays: screens.displays(),
        isPanel: options.kind === 'panel',
        smallest: minWidth ? { width: minWidth, height: minHeight } : undefined,
        parent: () => parent?.systemNumber(),
        takesKeyboard: focus.isHere(),
      },
      {
        ready: openHost,
        found({ id }) {
          systemNumber = id;
          // until a hidden window appears, `settle` would report that the previous window has the focus
          if (!place.isUnseen()) ground.keyboard?.settle();
        },
        reported: hear,
        placed(now) {
          place.note(now);
          events.emit('placed', place.bounds());
        },
        displaysChanged: () => void screens.readDisplays(),
        mayClose: () => ending !== undefined || events.agreed('closing'),
        crashed(reason, exitCode) {
          // a window that is being closed, for example after a crash of its page, doesn't count as crashed itself
          if (!ending) events.emit('gone', reason, exitCode);
          gone();
          window.destroy(); // removes the window's empty frame from the desktop
        },
        closed: gone,
      },
    );
  }

  /** After the taskbar has restored a window, the browser gives no page the focus. True until our page has it again. */
  let lacksKeys = false;
  function giveKeysBack() {
    if (!lacksKeys || !focus.isHere()) return;
    lacksKeys = false;
    act(async ({ targetId }) => {
      if (focus.isHere()) await browser.send('Target.activateTarget', { targetId });
    });
  }

  async function besideOwner<Result>(give: () => Promise<Result>): Promise<Result> {
    const { frame } = await made;
    return frame ? frame.keepSelection(give) : give();
  }
  const filling = typeof options.page === 'string' ? 'own' : options.page;
  const page = openPage(ground, host, filling, hear, isAgents ? besideOwner : undefined);
  page.inHost('fillWindow');
  const views = makeViewStack(page, (viewOptions) => openPage(ground, host, viewOptions, hear));
  if (options.namesHost)
    page.on('changed', () =>
      act(({ frame, setTitle }) => (frame?.setTitle ?? setTitle)(withHost(title, page.address))),
    );
  else if (!isOwn) page.on('changed', () => act(({ setTitle }) => setTitle(page.title || title)));
  const life = new AbortController();
  if (isAgents) act(({ frame }) => frame?.keepSelectionOut(life.signal));
  const leaveParent = parent?.on('closed', () => window.destroy());

  function hear(report: PageReport, from?: Page) {
    if (report.event === 'focus') {
      if (!ground.keyboard && !isAgents) focus.note(report.focused);
      if (report.focused) from?.inHost('noteKeys');
    } else if (report.event === 'in-sight') {
      lacksKeys = true;
      giveKeysBack();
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

  function gone() {
    if (isGone) return;
    isGone = true;
    life.abort();
    place.hide();
    focus.forget();
    leaveParent?.();
    events.emit('closed');
  }

  const window: OpenWindow = {
    page,
    isOwn,
    addView: views.add,
    systemNumber: () => systemNumber,
    isVisible: () => place.isShown() && !place.isMinimised(),
    isFocused: focus.isHere,
    isMinimised: place.isMinimised,
    isMinimisedByNow: async () => (await (await made).readPlace()).windowState === 'minimized',
    isDestroyed: () => isGone,
    bounds: place.bounds,
    show({ focus: takesKeyboard = true } = {}) {
      const was = place.show();
      act(async ({ frame, setPlace, targetId }) => {
        // called even if the window is shown already, since the owner may have minimised it
        await frame?.show({ focus: takesKeyboard });
        for (const windowState of place.toFollowShowing(was, frame !== null)) await setPlace({ windowState });
        if (!takesKeyboard) return;
        await browser.send('Target.activateTarget', { targetId });
        page.focus();
      });
      if (takesKeyboard) focus.note(true);
      if (was.hidden) events.emit('shown');
    },
    hide() {
      if (!place.hide()) return;
      focus.lose();
      act(async ({ frame }) => {
        if (place.isShown()) return; // the window was shown again meanwhile
        await frame?.hide();
        ground.keyboard?.settle();
      });
      events.emit('hidden');
    },
    minimise() {
      place.minimise();
      focus.lose();
      act(({ setPlace }) => setPlace({ windowState: 'minimized' }));
    },
    maximise() {
      place.maximise();
      window.show();
      act(({ setPlace }) => setPlace({ windowState: 'maximized' }));
    },
    centre() {
      place.centre(screens.displays());
      act(({ setPlace }) => setPlace(place.toBeSet()));
    },
    setBounds(next) {
      place.change(next);
      act(({ setPlace }) => setPlace(place.toBeSet()));
      events.emit('placed', place.bounds());
    },
    flash: () => act(({ frame }) => frame?.flash()),
    keepAwake: (awake) => act(({ session }) => unheard(session.call('keepAwake', awake))),
    close() {
      if (isGone || !events.agreed('closing')) return;
      window.destroy();
    },
    destroy() {
      place.hide();
      ending ??= page.announceEnd();
      act(async ({ targetId, frame }) => {
        await ending;
        // waits, since the browser crashes if a window is closed while a view is being added
        const created = views.whenCreated();
        if (!(await inTime(0, created))) await frame?.hide();
        await inTime(viewsCreatedWithinMs, created);
        await browser.send('Target.closeTarget', { targetId });
      });
    },
    lastWords: () => ending,
    noteFocus: focus.note,
    lostFocus: focus.lose,
    on: events.on,
  };
  return window;
}

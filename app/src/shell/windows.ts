// Windows: each is the same small page holding views. What is asked of a window before it exists is remembered, so that
// it appears as it was wanted; everything later runs in the order in which it was called.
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

/** A name ends with what it belongs to, so of a long one the beginning goes. */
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
  /** Its documents believe that they have the focus. */
  const isAgents = typeof options.page === 'object' && options.page.besideOwner;
  const events = makeEmitter<WindowEvents>();
  const place = makeWindowPlace({ width: options.width, height: options.height });
  const focus = makeWindowFocus({
    isShown: place.isShown,
    focused() {
      place.restore(); // nobody tells when the owner brings it back by the taskbar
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
  // the rest of this turn may still say how the window is to appear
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
          // one that is yet to appear would lose the keyboard it is about to get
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
          events.emit('gone', reason, exitCode);
          gone();
          window.destroy(); // else its empty frame stays on the desktop
        },
        closed: gone,
      },
    );
  }

  /** The browser leaves all pages of a window that comes back from the taskbar without the keys. */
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
        await frame?.show({ focus: takesKeyboard }); // also when the owner has minimised it by its title bar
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
        if (place.isShown()) return; // wanted again meanwhile: going away now, it would take itself for left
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
        // the whole browser crashes when a window closes while a view is put into it
        const standing = views.standing();
        if (!(await inTime(0, standing))) await frame?.hide();
        await inTime(mostToStandMs, standing);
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

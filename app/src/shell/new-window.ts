// Creates a window of the browser with the page that contains its views (`host-app/`), and reports its events.
import type { ScreenDisplay } from './types.ts';
import { hostOrigin, UnfitBrowser } from './browser/browser.ts';
import { unheard, type Connection } from './browser/pipe.ts';
import { onProcessEnd } from './browser/process-end.ts';
import { makeMinimised } from './desktop/window-hints.ts';
import type { Display } from './desktop/x11.ts';
import type { Host, HostReport, PageReport } from './pages.ts';
import { findFrame, type WindowFrame } from './window-frame.ts';
import type { BrowserPlace, WindowPlace } from './window-place.ts';

interface NewWindow {
  connection: Connection;
  /** The scripts of the window's page. */
  scripts: string[];
  /** The X11 display; null if there is no X11 window manager. */
  desktop: Display | null;
  displays: ScreenDisplay[];
  title: string;
  isPanel: boolean;
  smallest?: { width: number; height: number };
  /** The X11 id of the parent window; undefined if that isn't ready yet. */
  parent(): number | undefined;
  place: WindowPlace;
  takesKeyboard: boolean;
}

/** Functions that are called when something happens to the window. */
export interface WindowNews {
  /** Views can be added from now on. The window may not be visible yet. */
  ready(host: Host): void;
  found(frame: WindowFrame): void;
  reported(report: PageReport): void;
  placed(place: BrowserPlace): void;
  displaysChanged(): void;
  /** The close button was pressed. Returns whether the window may be closed. */
  mayClose(): boolean;
  /** The window's process has ended. Its empty frame is still on the desktop. */
  crashed(reason: string, exitCode: number): void;
  closed(): void;
}

export type BrowserWindow = Awaited<ReturnType<typeof makeBrowserWindow>>;

let lastCreated: Promise<unknown> = Promise.resolve();

/** Creates one window after the other, since `makeMinimised` can't tell apart two that are created at once. */
function inTurn<Made>(create: () => Promise<Made>): Promise<Made> {
  const created = lastCreated.then(create);
  lastCreated = created.catch(() => {});
  return created;
}

export async function makeBrowserWindow(wanted: NewWindow, tell: WindowNews) {
  const { connection, desktop, place, isPanel, title } = wanted;
  const { browser } = connection;
  const first = place.toBeMade(wanted.displays, desktop !== null);
  const create = () =>
    browser.send('Target.createTarget', {
      url: `${hostOrigin}/`,
      newWindow: true,
      background: place.isUnseen() || !wanted.takesKeyboard, // otherwise the window takes the focus when it appears
      ...first,
    });
  const { targetId } = await inTurn(
    desktop && place.isUnseen() ? () => makeMinimised(desktop, create) : create,
  );
  const windowOfPage = browser.send('Browser.getWindowForTarget', { targetId });
  unheard(windowOfPage); // awaited below; asked now, so that the busy browser answers both requests at once
  const session = await connection.attach(targetId).catch((failure: unknown) => {
    tell.closed(); // the owner has closed the window already
    throw failure;
  });
  let isOver = false;
  let pageLoaded: (canHoldViews: boolean) => void = () => {};
  let endsEarly: (failure: Error) => void = () => {};
  const page = new Promise<boolean>((resolve, reject) => ([pageLoaded, endsEarly] = [resolve, reject]));
  unheard(page); // awaited below
  const end = () => {
    isOver = true;
    endsEarly(new Error('The window was closed while its page loaded'));
  };
  session.on('Inspector.detached', () => {
    end();
    tell.closed();
  });
  onProcessEnd(connection, session, targetId, (...how) => {
    end();
    tell.crashed(...how);
  });
  // answers the browser's question whether to leave the page, since the owner never sees that question
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type === 'beforeunload')
      unheard(session.send('Page.handleJavaScriptDialog', { accept: isOver || tell.mayClose() }));
  });
  /** Closes an incomplete window, so that it is created again when needed. */
  const giveUp = (failure: unknown) => {
    isOver = true;
    unheard(browser.send('Target.closeTarget', { targetId }));
    throw failure;
  };
  const { windowId } = await windowOfPage;
  const readPlace = async () => (await browser.send('Browser.getWindowBounds', { windowId })).bounds;
  const setPlace = (bounds: BrowserPlace) => browser.send('Browser.setWindowBounds', { windowId, bounds });
  const setTitle = (text: string) => session.run(`document.title = ${JSON.stringify(text)}`);

  const viewListeners = new Map<string, (report: HostReport) => void>();
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== 'shellEvent') return;
    const report = JSON.parse(payload) as
      | PageReport
      | HostReport
      | { event: 'ready'; canHoldViews: boolean }
      | { event: 'resize' }
      | { event: 'displays' };
    if ('view' in report) viewListeners.get(report.view)?.(report);
    else if (report.event === 'ready') pageLoaded(report.canHoldViews);
    else if (report.event === 'displays') tell.displaysChanged();
    else if (report.event !== 'resize') tell.reported(report);
    // only the app moves panels (unframed windows such as the launcher), and the browser may report a wrong place
    else if (!isPanel || !desktop) void readPlace().then(tell.placed, () => {});
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'shellEvent' }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      // the window begins with an empty document, and each view with an empty frame
      source: `if (location.protocol === 'isolated-app:') {${wanted.scripts.join('\n')}}`,
      runImmediately: true, // the page may have loaded already
    }),
  ]);
  const canHoldViews = await page.catch(giveUp);
  if (!canHoldViews) giveUp(new UnfitBrowser((await browser.send('Browser.getVersion')).product));
  if (isPanel) unheard(session.call('becomePanel'));
  tell.ready({
    session,
    onViewEvent(view, listener) {
      viewListeners.set(view, listener);
      return () => void viewListeners.delete(view);
    },
  });

  const frame = desktop && (await findFrame(desktop, setTitle).catch(giveUp));
  if (frame) tell.found(frame);
  await setTitle(title);
  if (frame && place.isUnseen()) {
    await frame.hideAfresh({ isPanel });
    const isNormal = async () => (await readPlace()).windowState === 'normal';
    for (let attempt = 0; attempt < 200 && !(await isNormal()); attempt++) await pause();
    // otherwise the browser would maximise the window when it is first shown, if the last one was maximised
    for (const windowState of ['maximized', 'normal'] as const) await setPlace({ windowState });
    await setPlace(place.toBeSet());
  }
  if (!isPanel) frame?.addTitleBar();
  const parent = wanted.parent();
  if (parent) frame?.setParent(parent);
  if (wanted.smallest) await frame?.setSmallestSize(wanted.smallest.width, wanted.smallest.height);
  return { targetId, session, frame, readPlace, setPlace, setTitle };
}

const pause = () => new Promise((resolve) => setTimeout(resolve, 5));

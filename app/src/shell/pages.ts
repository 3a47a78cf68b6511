// Opens a page in a view inside a window, and controls it by a DevTools session. The view starts with an empty page,
// gets its cookies, scripts and bridge, and then loads its first address.
import { setTimeout as pause } from 'node:timers/promises';
import { inTime } from '../foundation/in-time.ts';
import { ownOrigin, teamOrigin } from '../shared/own-origin.ts';
import type { KeyPress } from '../shared/shortcut-keys.ts';
import { grant, hostOrigin } from './browser/browser.ts';
import { emptyPagePath } from './browser/loopback-server.ts';
import { newView } from './browser/new-view.ts';
import { unheard, type Connection, type Session } from './browser/pipe.ts';
import { onProcessEnd } from './browser/process-end.ts';
import type { Exchange } from './channels.ts';
import { makeEmitter } from './emitter.ts';
import { makePageBridge } from './page-bridge.ts';
import { answerFileInputs } from './file-inputs.ts';
import { fetchWithCookies, inspect } from './inspector.ts';
import { giveInput } from './page-input.ts';
import { makeNavigation } from './page-navigation.ts';
import { takePicture } from './page-picture.ts';
import type { RequestFilter } from './request-filter.ts';
import { paste, type TextMenu } from './text-menu.ts';
import {
  ownPartition,
  type Cookie,
  type Dialogs,
  type PageEvents,
  type ShellPage,
  type Stop,
  type ViewOptions,
  type ZoomStep,
} from './types.ts';

/** What every page of this shell needs. */
export interface PageGround {
  connection: Connection;
  exchange: Exchange;
  launchCookie: { name: string; value: string };
  /** Returns the text of a file of the built app. */
  readScript(file: string): string;
  textMenu: TextMenu;
  requestFilter: RequestFilter;
  /** The dialogs that file inputs of the app's own pages open instead of the browser's, see `file-inputs.ts`. */
  fileDialogs?: Dialogs;
}

/** The window's page (`host-app/`), which contains the views. */
export interface Host {
  session: Session;
  onViewEvent(view: string, listener: (report: HostReport) => void): Stop;
}

/** Events of one view, reported by the window's page. */
export type HostReport = { view: string } & (
  | { event: 'popup'; address: string }
  | { event: 'abort'; address: string; reason: string }
  | { event: 'refused'; refusal: unknown }
);

/** Events that every document reports, see `page-guard.js`. */
export type PageReport =
  | { event: 'focus'; focused: boolean }
  | { event: 'in-sight' }
  | { event: 'theme'; theme: string }
  | { event: 'title'; title: string }
  | { event: 'zoom'; step: ZoomStep }
  | { event: 'shortcut'; press: KeyPress }
  | { event: 'late-keys'; presses: KeyPress[] }
  | { event: 'other-pane' }
  | { event: 'text-menu' }
  | { event: 'paste' }
  | { event: 'copied'; texts: Record<string, string> }
  | { event: 'paste-copied' };

export interface Page extends ShellPage {
  /** Resolves when the page is ready to load an address. */
  readonly session: Promise<Session>;
  /** Calls a function of the window's page for this view. Works even while the view is loading. */
  inHost(name: string, ...values: unknown[]): void;
  /** Tells the page that it will be closed. Resolves when the page has sent its last messages. */
  announceEnd(): Promise<void>;
}

const sealedScript = 'host-app/barrier-sealed.js';

/** Overwrites WebTransport in a worker. Deleting isn't enough: workers get this feature only after this script. */
const noWebTransport = `Object.defineProperty(globalThis, 'WebTransport', { value: undefined })`;

/** A page that takes longer to be replaced by the empty page is busy, maybe for ever. */
const EMPTY_WITHIN_MS = 5000;
const PROCESS_ENDS_WITHIN_MS = 5000;

/** How long closing waits for a page's last messages. */
const lastWordsMs = 500;

/** How long the browser needs to notice that the focus has moved. */
const FOCUS_MS = 50;

/** The name of the isolated world in which the shell's scripts run. */
const shellWorld = 'shell';

const ownOptions: ViewOptions = {
  partition: ownPartition,
  mediaFor: ownOrigin,
  bridge: { origin: ownOrigin, script: 'bridge.js' },
};

let lastView = 0;

export function openPage(
  ground: PageGround,
  host: Promise<Host>,
  wanted: 'own' | ViewOptions,
  onReport: (report: PageReport, from: Page) => void,
  /** Runs each simulated key and click, so that the caller can do something before and after it. */
  aroundInput: <Result>(give: () => Promise<Result>) => Promise<Result> = (give) => give(),
): Page {
  const { connection } = ground;
  const isOwn = wanted === 'own';
  const options = isOwn ? ownOptions : wanted;
  const id = `view-${++lastView}`;
  const events = makeEmitter<PageEvents>();
  const navigation = makeNavigation(events.emit);
  const bridge = options.bridge && makePageBridge(ground.exchange, options.bridge.origin);
  let shellContext: number | undefined; // the id of the shell's script context in the top document
  /** The sessions of the page and its frames, with the ids of their script contexts. */
  const frameSessions = new Map<Session, Set<number>>();
  const firstScripts = [options.bridge?.script ?? 'host-app/print-guard.js'];
  if (options.besideOwner) firstScripts.push('host-app/beside-owner-guard.js');
  if (options.barrier) firstScripts.push('host-app/barrier-start.js');
  if (options.ownClipboard) firstScripts.push('host-app/own-clipboard-guard.js');
  const isGuarded = options.besideOwner || options.ownClipboard || options.barrier !== undefined;
  let copied: Record<string, string> = {}; // what the page has copied, by content type

  const added = host.then(add);
  const session = added.then(prepare);
  session.catch((error: unknown) => navigation.fail('', String(error)));

  /** Actions run in the order in which they were called. */
  let last: Promise<unknown> = session;
  function act<Result>(action: (view: Session) => Promise<Result>): Promise<Result> {
    const result = last.then(() => session).then(action);
    last = result.catch(() => {});
    return result;
  }

  async function add({ session: hostSession, onViewEvent }: Host) {
    // the app's own pages start on their own origin: from `about:blank` they would change the process, which is slow
    const address = `${isOwn ? ownOrigin + emptyPagePath : 'about:blank'}#${id}`;
    const { partition, background, muted, mediaFor } = options;
    // downloads may begin, since only then the file's name is known; they are never saved
    const allow = { media: mediaFor, ...(isOwn ? { clipboardRead: '*' } : { download: '*' }) };
    const { besideOwner = false } = options;
    const hasBarrier = options.barrier !== undefined;
    if (options.barrier) await hostSession.run(ground.readScript(options.barrier.script));
    const view = await newView(connection.browser, address, () =>
      hostSession.call('addView', id, {
        ...{ address, partition, background, muted },
        ...{ allow, hasBarrier, besideOwner },
      }),
    );
    return { hostSession, onViewEvent, ...view };
  }

  async function prepare({ onViewEvent, targetId, added: emptyPage }: Awaited<typeof added>) {
    const view = await connection.attach(targetId);
    const stopHost = onViewEvent(id, (report) => {
      if (report.event === 'popup') navigation.wantsWindow(report.address);
      else if (report.event === 'refused') events.emit('refused', report.refusal);
      else navigation.noteAbort(report.address, report.reason);
    });
    view.on('Inspector.detached', stopHost);
    listen(view, targetId);
    const frames = new Set([targetId]);
    view.on('Inspector.detached', ground.requestFilter.know(id, frames));
    const served = isOwn ? [ownOrigin, teamOrigin] : options.bridge ? [options.bridge.origin] : [];
    const launchCookie = { ...ground.launchCookie, httpOnly: true, sameSite: 'Strict' } as const;
    await Promise.all([
      prepareFrames(view, frames, emptyPage),
      bridge?.connect(page, view, targetId),
      bridge && ground.fileDialogs && answerFileInputs(view, ground.fileDialogs),
      navigation.connect(view, targetId, { isOwn, besideOwner: options.besideOwner }),
      ...served.map((origin) => setCookie(view, origin, launchCookie)),
      !isOwn && tellDownloads(view, frames),
      !isOwn && options.mediaFor && grant(connection, hostOrigin, ['camera']),
    ]);
    return view;
  }

  /**
   * Prepares the page or a frame. Frames of other sites have their own processes, and so need their own sessions. Page
   * events are switched on only when `emptyPage` has loaded: its own would be taken for those of the first real page.
   */
  async function prepareFrames(frame: Session, frames: Set<string>, emptyPage?: Promise<unknown>) {
    frame.on('Page.frameAttached', ({ frameId }) => frames.add(frameId));
    frame.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && frames.delete(frameId));
    // in a view that an agent controls, `host.js` blocks new windows, so attempts to open one are reported here
    if (options.besideOwner) frame.on('Page.windowOpen', ({ url }) => navigation.wantsWindow(url));
    frame.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== 'shellEvent') return;
      const report = JSON.parse(payload) as PageReport;
      if (report.event === 'title') navigation.setTitle(report.title);
      else if (report.event === 'text-menu') unheard(ground.textMenu.show(frame, executionContextId));
      else if (report.event === 'paste') unheard(session.then(paste));
      else if (report.event === 'copied') copied = report.texts;
      else if (report.event === 'paste-copied')
        unheard(frame.look(`pasteCopied(${JSON.stringify(copied)})`, executionContextId));
      else onReport(report, page);
    });
    frame.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const child = connection.session(sessionId);
      if (!child) return;
      events.emit('lives-beside');
      // the guards (`firstScripts`) can't be added to a frame that already runs, so an empty page replaces it
      if (targetInfo.type === 'iframe' && !waitingForDebugger && isGuarded)
        unheard(child.send('Page.navigate', { url: 'about:blank' }));
      if (targetInfo.type === 'worker' && options.barrier) removeWebTransport(child);
      const prepared = targetInfo.type === 'iframe' ? prepareFrames(child, frames) : Promise.resolve();
      unheard(prepared.finally(() => child.send('Runtime.runIfWaitingForDebugger')));
    });
    const addScript = (source: string, worldName?: string) =>
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName });
    const worlds = new Set<number>();
    frame.on('Runtime.executionContextCreated', ({ context }) => worlds.add(context.id));
    frame.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      worlds.delete(executionContextId),
    );
    frame.on('Runtime.executionContextsCleared', () => worlds.clear());
    frameSessions.set(frame, worlds);
    frame.on('Inspector.detached', () => frameSessions.delete(frame));
    await Promise.all([
      // done before the first address is loaded; otherwise its document would have no bindings
      frame.send('Runtime.enable'),
      frame.send('Runtime.addBinding', { name: 'shellEvent', executionContextName: shellWorld }),
      Promise.resolve(emptyPage).then(() => frame.send('Page.enable')),
      options.besideOwner && addScript('globalThis.isAgents = true', shellWorld),
      addScript(ground.readScript('host-app/page-guard.js'), shellWorld),
      options.ownClipboard && addScript(ground.readScript('host-app/own-clipboard.js'), shellWorld),
      options.besideOwner &&
        frame.send('Page.setInterceptFileChooserDialog', { enabled: true, cancel: true }),
      options.style && addScript(styleScript(options.style), shellWorld),
      ...firstScripts.map((file) => addScript(ground.readScript(file))),
      // uses no filter, because workers that a filter leaves out would stay paused for ever
      frame.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
  }

  /** Removes WebTransport, which can't be filtered, from a worker and those that it starts, before their scripts. */
  function removeWebTransport(worker: Session) {
    worker.on('Target.attachedToTarget', ({ sessionId }) => {
      const child = connection.session(sessionId);
      if (!child) return;
      removeWebTransport(child);
      unheard(child.send('Runtime.runIfWaitingForDebugger'));
    });
    unheard(worker.send('Runtime.evaluate', { expression: noWebTransport }));
    unheard(
      worker.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    );
  }

  function tellDownloads(view: Session, frames: Set<string>) {
    const stop = connection.browser.on('Browser.downloadWillBegin', ({ frameId, url, suggestedFilename }) => {
      if (frames.has(frameId)) events.emit('download', { address: url, name: suggestedFilename });
    });
    view.on('Inspector.detached', stop);
    return connection.browser.send('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true });
  }

  function listen(view: Session, mainFrame: string) {
    view.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId } = context.auxData as { frameId: string };
      if (context.name === shellWorld && frameId === mainFrame) shellContext = context.id;
    });
    // otherwise an empty page would keep the memory of its earlier documents
    events.on(
      'loaded',
      () => page.address === 'about:blank' && unheard(view.send('HeapProfiler.collectGarbage')),
    );
    view.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      events.emit('console-error', exceptionDetails.exception?.description ?? exceptionDetails.text);
    });
    onProcessEnd(connection, view, mainFrame, (reason, exitCode) => {
      navigation.end('ERR_FAILED');
      events.emit('gone', reason, exitCode);
    });
    view.on('Inspector.detached', () => {
      navigation.end('ERR_ABORTED');
      events.emit('closed');
    });
  }

  /** Focuses the page, since the browser sends keys to the focused page of the window. */
  async function takeKeys() {
    const { hostSession } = await added;
    if (!(await hostSession.call('focusView', id))) await pause(FOCUS_MS);
  }

  const page: Page = {
    session,
    get address() {
      return navigation.now.address;
    },
    get title() {
      return navigation.now.title;
    },
    get isLoading() {
      return navigation.now.isLoading;
    },
    load(address, from) {
      // doesn't wait for earlier actions, since the old document may never answer
      const started = session.then((view) => navigation.load(view, address, from));
      last = started.then(({ begun }) => begun).catch(() => {});
      return started.then(
        ({ outcome }) => outcome,
        () => ({ loaded: false, reason: 'ERR_FAILED' }),
      );
    },
    reload: () => page.inHost('reloadView'), // reloading by DevTools would reload the whole window
    stopLoading: () => page.inHost('stopView'),
    async endScripts() {
      const emptied = await inTime(EMPTY_WITHIN_MS, page.load('about:blank'));
      if (emptied?.loaded) return;
      let hasEnded = false;
      const stop = events.on('gone', () => (hasEnded = true));
      for (let waited = 0; !hasEnded && waited < PROCESS_ENDS_WITHIN_MS; waited += 200) {
        page.stopLoading(); // the browser doesn't end the process of a page that is loading
        for (const frame of frameSessions.keys()) unheard(frame.send('Page.crash'));
        await pause(200);
      }
      stop();
    },
    returnTo: (entryId) =>
      unheard(session.then((view) => view.send('Page.navigateToHistoryEntry', { entryId }))),
    setZoom: (factor) => page.inHost('zoomView', factor),
    setCookie: async (origin, cookie) => setCookie(await session, origin, cookie),
    send: (channel, ...values) => bridge?.send(channel, ...values),
    run: (script, { asGesture = Boolean(bridge) } = {}) =>
      act((view) => {
        const context = bridge ? undefined : shellContext;
        return asGesture ? view.run(script, context) : view.look(script, context);
      }),
    input: (event) =>
      act(async (view) => {
        // the page gets the focus before a click: later that would take the focus from the frame that was clicked
        if (event.type !== 'wheel') await takeKeys();
        await aroundInput(() => giveInput(view, event));
      }),
    picture: (form) => act((view) => takePicture(view, form)),
    guard: navigation.setGuard,
    async seal(seal) {
      const { hostSession } = await added;
      await session;
      if (!options.barrier) throw new Error('This page was opened without a barrier');
      await hostSession.call('sealView', id, seal.rule);
      await ground.requestFilter.seal(id, seal);
      if (firstScripts.includes(sealedScript)) return;
      firstScripts.push(sealedScript);
      const source = ground.readScript(sealedScript);
      const add = (frame: Session) => frame.send('Page.addScriptToEvaluateOnNewDocument', { source });
      await Promise.all([...frameSessions.keys()].map(add));
      // tells open documents that requests are filtered now, see `barrier-start.js`; fails for one that is being closed
      const tell = ([frame, worlds]: [Session, Set<number>]) =>
        [...worlds].map((world) =>
          frame.look(`dispatchEvent(new Event('view-sealed'))`, world).catch(() => {}),
        );
      await Promise.all([...frameSessions].flatMap(tell));
    },
    inspect: async () => inspect(connection, (await added).targetId),
    fetch: async (address, fetchOptions) => fetchWithCookies(await session, address, fetchOptions),
    inHost: (name, ...values) =>
      unheard(added.then(({ hostSession }) => hostSession.call(name, id, ...values))),
    focus: () => unheard(act(async () => page.inHost('focusView'))),
    async announceEnd() {
      if (!bridge?.isConnected()) return;
      // makes the page send its last messages now: at the browser's own `pagehide` it is too late
      const told = page.run(`dispatchEvent(new PageTransitionEvent('pagehide'))`).catch(() => {});
      await inTime(lastWordsMs, told);
    },
    on: events.on,
  };
  return page;
}

async function setCookie(view: Session, origin: string, cookie: Cookie) {
  await view.send('Network.setCookie', { ...cookie, url: origin, path: '/' });
}

/** A script that adds CSS as an adopted style sheet, which the page's content security policy can't block. */
const styleScript = (style: string) => `document.addEventListener('DOMContentLoaded', () => {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(${JSON.stringify(style)});
  document.adoptedStyleSheets.push(sheet);
})`;

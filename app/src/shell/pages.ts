// A page: a real top-level page view laid inside a window, with a DevTools session of its own. It starts blank, is
// prepared (cookie, scripts, bridge) and only then goes to its first address.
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
import type { LastGate } from './last-gate.ts';
import { giveInput } from './page-input.ts';
import { makeNavigation } from './page-navigation.ts';
import { takePicture } from './page-picture.ts';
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
  /** A file of the built app. */
  readScript(file: string): string;
  textMenu: TextMenu;
  lastGate: LastGate;
  /** For the file inputs of our own pages, where the browser's chooser won't do. */
  fileDialogs?: Dialogs;
}

/** The window's page, as far as views need it. */
export interface Host {
  session: Session;
  onViewEvent(view: string, listener: (report: HostReport) => void): Stop;
}

/** What the window's page tells about one view. */
export type HostReport = { view: string } & (
  | { event: 'popup'; address: string }
  | { event: 'abort'; address: string; reason: string }
  | { event: 'refused'; refusal: unknown }
);

/** What every document tells of itself. */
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
  /** Resolves when the page can be sent somewhere. */
  readonly session: Promise<Session>;
  /** Calls a function of the window's page for this view. It never waits for the page, however long that loads. */
  inHost(name: string, ...values: unknown[]): void;
  /** Tells the page that it is about to end. What it asks in return is heard by the time this resolves. */
  announceEnd(): Promise<void>;
}

const sealedScript = 'host-app/barrier-sealed.js';

/** A worker is given this road only after its first orders: taken away, it would come back. */
const noDirectConnection = `Object.defineProperty(globalThis, 'WebTransport', { value: undefined })`;

/** A page that hangs doesn't hold up its window's end for longer. */
const lastWordsMs = 500;

/** The browser hears of a change of focus a moment after the window's page. */
const FOCUS_MS = 50;

/** The shell's scripts run apart from the page's own. */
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
  /** Around each key and click that the page is given. */
  giving: <Result>(give: () => Promise<Result>) => Promise<Result> = (give) => give(),
): Page {
  const { connection } = ground;
  const isOwn = wanted === 'own';
  const options = isOwn ? ownOptions : wanted;
  const id = `view-${++lastView}`;
  const events = makeEmitter<PageEvents>();
  const navigation = makeNavigation(events.emit);
  const bridge = options.bridge && makePageBridge(ground.exchange, options.bridge.origin);
  let shellContext: number | undefined; // of the top document
  /** Each with the worlds of the documents in it. */
  const frameSessions = new Map<Session, Set<number>>();
  const firstScripts = [options.bridge?.script ?? 'host-app/print-guard.js'];
  if (options.besideOwner) firstScripts.push('host-app/beside-owner-guard.js');
  if (options.barrier) firstScripts.push('host-app/barrier-start.js');
  if (options.ownClipboard) firstScripts.push('host-app/own-clipboard-guard.js');
  const isGuarded = options.besideOwner || options.ownClipboard || options.barrier !== undefined;
  let copied: Record<string, string> = {}; // by their types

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
    // from `about:blank` an own page would have to change its process, which takes as long as making the view
    const address = `${isOwn ? ownOrigin + emptyPagePath : 'about:blank'}#${id}`;
    const { partition, background, muted, mediaFor } = options;
    // a download is let begin, since only then its name is told; the browser itself saves none
    const allow = { media: mediaFor, ...(isOwn ? { clipboardRead: '*' } : { download: '*' }) };
    const { besideOwner = false } = options;
    const hasBarrier = options.barrier !== undefined;
    if (options.barrier) await hostSession.run(ground.readScript(options.barrier.script));
    const targetId = await newView(connection.browser, address, () =>
      hostSession.call('addView', id, {
        ...{ address, partition, background, muted },
        ...{ allow, hasBarrier, besideOwner },
      }),
    );
    return { hostSession, onViewEvent, targetId };
  }

  async function prepare({ onViewEvent, targetId }: Awaited<typeof added>) {
    const view = await connection.attach(targetId);
    const stopHost = onViewEvent(id, (report) => {
      if (report.event === 'popup') navigation.wantsWindow(report.address);
      else if (report.event === 'refused') events.emit('refused', report.refusal);
      else navigation.noteAbort(report.address, report.reason);
    });
    view.on('Inspector.detached', stopHost);
    listen(view, targetId);
    const frames = new Set([targetId]);
    view.on('Inspector.detached', ground.lastGate.know(id, frames));
    const served = isOwn ? [ownOrigin, teamOrigin] : options.bridge ? [options.bridge.origin] : [];
    const launchCookie = { ...ground.launchCookie, httpOnly: true, sameSite: 'Strict' } as const;
    await Promise.all([
      prepareFrames(view, frames),
      bridge?.connect(page, view, targetId),
      bridge && ground.fileDialogs && answerFileInputs(view, ground.fileDialogs),
      navigation.connect(view, targetId, { isOwn, besideOwner: options.besideOwner }),
      ...served.map((origin) => setCookie(view, origin, launchCookie)),
      !isOwn && tellDownloads(view, frames),
      !isOwn && options.mediaFor && grant(connection, hostOrigin, ['camera']),
    ]);
    return view;
  }

  /** Frames of other sites live in processes of their own and get the scripts only through their own sessions. */
  async function prepareFrames(frame: Session, frames: Set<string>): Promise<void> {
    frame.on('Page.frameAttached', ({ frameId }) => frames.add(frameId));
    frame.on('Page.frameDetached', ({ frameId, reason }) => reason === 'remove' && frames.delete(frameId));
    // such a page gets no window at all, not even one that is taken away at once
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
      // what runs already can't be given the scripts that come first, so it may not stay
      if (targetInfo.type === 'iframe' && !waitingForDebugger && isGuarded)
        unheard(child.send('Page.navigate', { url: 'about:blank' }));
      if (targetInfo.type === 'worker' && options.barrier) closeWorkerRoads(child);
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
      frame.send('Runtime.enable'), // before the first address, else the bindings are missing there
      frame.send('Runtime.addBinding', { name: 'shellEvent', executionContextName: shellWorld }),
      frame.send('Page.enable'),
      options.besideOwner && addScript('globalThis.isAgents = true', shellWorld),
      addScript(ground.readScript('host-app/page-guard.js'), shellWorld),
      options.ownClipboard && addScript(ground.readScript('host-app/own-clipboard.js'), shellWorld),
      options.besideOwner &&
        frame.send('Page.setInterceptFileChooserDialog', { enabled: true, cancel: true }),
      options.style && addScript(styleScript(options.style), shellWorld),
      ...firstScripts.map((file) => addScript(ground.readScript(file))),
      // no filter by type: workers left out of it would be paused all the same, for ever
      frame.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
  }

  /** Also in the workers that it makes. The orders are kept until the worker goes on, and carried out before its script. */
  function closeWorkerRoads(worker: Session) {
    worker.on('Target.attachedToTarget', ({ sessionId }) => {
      const child = connection.session(sessionId);
      if (!child) return;
      closeWorkerRoads(child);
      unheard(child.send('Runtime.runIfWaitingForDebugger'));
    });
    unheard(worker.send('Runtime.evaluate', { expression: noDirectConnection }));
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
    // an emptied page has nothing to do, so it would keep the memory of all its documents before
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

  /** The browser hands keys to whichever page of the window has its focus. */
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
      // it waits for nothing that was asked of the document before, which may never answer
      const started = session.then((view) => navigation.load(view, address, from));
      last = started.then(({ begun }) => begun).catch(() => {});
      return started.then(
        ({ outcome }) => outcome,
        () => ({ loaded: false, reason: 'ERR_FAILED' }),
      );
    },
    reload: () => page.inHost('reloadView'), // by DevTools the whole window would be loaded anew
    stopLoading: () => page.inHost('stopView'),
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
        if (event.type === 'key' || event.type === 'text') await takeKeys();
        await giving(() => giveInput(view, event));
      }),
    picture: (form) => act((view) => takePicture(view, form)),
    guard: navigation.setGuard,
    async seal(seal) {
      const { hostSession } = await added;
      await session;
      if (!options.barrier) throw new Error('This page was opened without a barrier');
      await hostSession.call('sealView', id, seal.rule);
      await ground.lastGate.seal(id, seal);
      if (firstScripts.includes(sealedScript)) return;
      firstScripts.push(sealedScript);
      const source = ground.readScript(sealedScript);
      const add = (frame: Session) => frame.send('Page.addScriptToEvaluateOnNewDocument', { source });
      await Promise.all([...frameSessions.keys()].map(add));
      // what stands there already hears of its end no more either; a document that goes just now has nothing to hear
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
      // the browser's own `pagehide` comes too late to be heard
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

/** A sheet that is adopted needs no leave of the page's rules for content. */
const styleScript = (style: string) => `document.addEventListener('DOMContentLoaded', () => {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(${JSON.stringify(style)});
  document.adoptedStyleSheets.push(sheet);
})`;

// A page: a real top-level page view laid inside a window, with a DevTools session of its own. It starts blank, is
// prepared (cookie, scripts, bridge) and only then goes to its first address.
import { setTimeout as sleep } from 'node:timers/promises';
import { ownOrigin } from '../shared/own-origin.ts';
import { receiveName, sendName, type FromPage, type ToPage } from '../shared/wire.ts';
import type { Connection, Session } from './browser/pipe.ts';
import { onProcessEnd } from './browser/process-end.ts';
import { close, type Exchange } from './channels.ts';
import { makeEmitter } from './emitter.ts';
import type { PageEvents, PageGuard, PageInput, Sender, ShellPage } from './types.ts';

/** What every page of this shell needs. */
export interface PageGround {
  connection: Connection;
  exchange: Exchange;
  launchCookie: { name: string; value: string };
  /** Runs at the start of every document of every view, in a world of its own. */
  guardScript: string;
  /** Publishes `qv2`, in own pages only. */
  bridgeScript: string;
}

/** The window's page, as far as views need it. */
export interface Host {
  session: Session;
  /** Messages that the window's page sends about one view. */
  onViewEvent(view: string, listener: (event: { event: string; address?: string }) => void): void;
}

export interface ViewOptions {
  partition: string;
  /** Permissions as the view element names them. */
  allow: string[];
}

export interface View extends ShellPage {
  /** Resolves when the page can be sent somewhere. */
  readonly session: Promise<Session>;
  focus(): void;
  remove(): void;
  /** Tells the page that it is about to end. What it asks in return is heard by the time this resolves. */
  announceEnd(): Promise<void>;
}

/** What every document tells of itself. */
export type PageReport = { event: 'focus'; focused: boolean } | { event: 'theme'; theme: string };

/** A page that hangs doesn't hold up its window's end for longer. */
const lastWordsMs = 500;

let lastView = 0;

export function addView(
  ground: PageGround,
  host: Promise<Host>,
  options: ViewOptions,
  onReport: (report: PageReport) => void,
): View {
  const id = `view-${++lastView}`;
  const events = makeEmitter<PageEvents>();
  let address = '';
  let guard: PageGuard | undefined;
  let expected = ''; // where `load` sends the page; only the page's own wishes are asked about
  let documentId: number | undefined; // the script context of the own page that stands there
  let held: ToPage[] | undefined = []; // events for a page that is still loading

  const session = create();
  session.catch((error: unknown) => events.emit('failed', { address, reason: String(error) }));

  /** Actions run in the order in which they were called. */
  let last: Promise<unknown> = session;
  function act<Result>(action: (view: Session) => Promise<Result>): Promise<Result> {
    const result = last.then(() => session).then(action);
    last = result.catch(() => {});
    return result;
  }
  const inHost = async (name: string) => (await host).session.call(name, id);
  const unheard = (action: Promise<unknown>) => void action.catch(() => {}); // the page may be gone by now

  async function create() {
    const { connection, launchCookie } = ground;
    const { session: hostSession, onViewEvent } = await host;
    const born = connection.browser.next(
      'Target.targetInfoChanged',
      ({ targetInfo }) => targetInfo.type === 'webview' && targetInfo.url === `about:blank#${id}`,
    );
    const [{ targetInfo }] = await Promise.all([born, hostSession.call('addView', id, options)]);
    const { targetId } = targetInfo;
    const view = await connection.attach(targetId);
    onViewEvent(id, ({ event, address: wanted = '' }) => {
      if (event === 'popup') guard?.wantsWindow(wanted);
    });
    listen(view, targetId);
    await Promise.all([
      view.send('Runtime.enable'), // before the first address, else the binding is missing there
      view.send('Runtime.addBinding', { name: sendName }),
      view.send('Network.setCookie', { ...launchCookie, url: ownOrigin, httpOnly: true, sameSite: 'Strict' }),
      view.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      view.send('Runtime.addBinding', { name: 'shellEvent', executionContextName: guardWorld }),
      addScripts(connection, view, ground),
    ]);
    return view;
  }

  function listen(view: Session, mainFrame: string) {
    view.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
      const isAllowed =
        frameId !== mainFrame || request.url === expected || (guard?.mayNavigate(request.url) ?? true);
      if (isAllowed) unheard(view.send('Fetch.continueRequest', { requestId }));
      else unheard(view.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })); // the page stays as it is
    });
    view.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      const before = address;
      address = frame.url;
      // only now: a navigation that is refused leaves the page as it is, and it goes on hearing events
      held ??= [];
      events.emit('loading', address);
      // some addresses ask no server, so nobody could refuse them on the way
      const isForeign = before && frame.url !== expected && guard && !guard.mayNavigate(frame.url);
      if (isForeign) page.load(before);
    });
    view.on('Page.domContentEventFired', () => events.emit('document-ready'));
    view.on('Page.loadEventFired', () => {
      const messages = held ?? [];
      held = undefined;
      messages.forEach(toPage);
      events.emit('loaded');
    });
    view.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string };
      if (context.origin === ownOrigin && isDefault && frameId === mainFrame) documentId = context.id;
    });
    view.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === documentId) documentId = undefined;
    });
    view.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === 'shellEvent') {
        onReport(JSON.parse(payload) as PageReport);
        return;
      }
      if (name !== sendName || executionContextId !== documentId) return;
      const sender: Sender = { page, isMainFrame: true, address };
      const reply = (message: ToPage) => {
        if (documentId === executionContextId) toPage(message);
      };
      void ground.exchange.arrived(sender, JSON.parse(payload) as FromPage, reply);
    });
    view.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      events.emit('console-error', exceptionDetails.exception?.description ?? exceptionDetails.text);
    });
    onProcessEnd(ground.connection, view, mainFrame, (reason, exitCode) => {
      documentId = undefined;
      events.emit('gone', reason, exitCode);
    });
    view.on('Inspector.detached', () => events.emit('closed'));
    function toPage(message: ToPage) {
      if (documentId === undefined) return;
      const call = {
        executionContextId: documentId,
        functionDeclaration: `(text) => void ${receiveName}(text)`,
        arguments: [{ value: JSON.stringify(message) }],
      };
      unheard(view.send('Runtime.callFunctionOn', call));
    }
    deliver = toPage;
  }
  let deliver: (message: ToPage) => void = () => {};

  const page: View = {
    session,
    get address() {
      return address;
    },
    load(next) {
      unheard(
        act(async (view) => {
          expected = next;
          const { errorText } = await view.send('Page.navigate', { url: next });
          if (errorText) events.emit('failed', { address: next, reason: errorText });
        }),
      );
    },
    reload() {
      unheard(act(() => inHost('reloadView'))); // by DevTools the whole window would be loaded anew
    },
    send(channel, ...values) {
      const message: ToPage = { kind: 'event', channel, ...close(values) };
      if (held) held.push(message);
      else deliver(message);
    },
    run: (script) => act((view) => view.run(script)),
    input: (event) => unheard(act((view) => giveInput(view, event))),
    async picture() {
      const { data } = await act((view) => view.send('Page.captureScreenshot', { format: 'png' }));
      return Buffer.from(data, 'base64');
    },
    guard: (next) => void (guard = next),
    focus: () => unheard(act(() => inHost('focusView'))),
    remove: () => unheard(act(() => inHost('removeView'))),
    async announceEnd() {
      if (documentId === undefined) return;
      // the browser's own `pagehide` comes too late to be heard
      const told = page.run(`dispatchEvent(new PageTransitionEvent('pagehide'))`).catch(() => {});
      await Promise.race([told, sleep(lastWordsMs, undefined, { ref: false })]);
    },
    on: events.on,
  };
  return page;
}

const guardWorld = 'shell';

/** Frames of other sites live in processes of their own and get the scripts only through their own sessions. */
async function addScripts(connection: Connection, session: Session, scripts: PageGround): Promise<void> {
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const child = connection.session(sessionId);
    if (!child) return;
    const prepared =
      targetInfo.type === 'iframe' ? addScripts(connection, child, scripts) : Promise.resolve();
    void prepared.catch(() => {}).then(() => child.send('Runtime.runIfWaitingForDebugger').catch(() => {}));
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: scripts.guardScript,
      worldName: guardWorld,
    }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.bridgeScript }),
    // no filter by type: workers left out of it would be paused all the same, for ever
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ]);
}

const modifierBits = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

async function giveInput(view: Session, event: PageInput) {
  if (event.type === 'text') return void (await view.send('Input.insertText', { text: event.text }));
  if (event.type === 'key') {
    const modifiers = (event.modifiers ?? []).reduce((all, name) => all | modifierBits[name], 0);
    await view.send('Input.dispatchKeyEvent', { type: 'keyDown', key: event.key, modifiers });
    await view.send('Input.dispatchKeyEvent', { type: 'keyUp', key: event.key, modifiers });
    return;
  }
  const press = { x: event.x, y: event.y, button: 'left', clickCount: 1 } as const;
  await view.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
  await view.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press });
}

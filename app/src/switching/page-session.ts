// The DevTools session of the captured page, with the page's frames and the scripts that run in them.
import { randomUUID } from 'node:crypto';
import type { Inspector, ShellView } from '../shell/index.ts';
import type { DetachListener, EventListener, Fields, ScriptRegistration } from './core/host.ts';
import { observedRequest, sourceRequestDecision, type SealRules } from './request-policy.ts';
import type { SourceWindow } from './source-window.ts';

export const COMMAND_MS = 20_000;
const CANARY_MS = 5000;

interface Frame {
  /** The frame's id in the DevTools protocol. */
  frameId: string;
  /** The frame's number for the crawler; 0 is the top document. If the page around it reloads, the number changes. */
  id: number;
}

interface FrameTree {
  frame: { id: string; url: string };
  childFrames?: FrameTree[];
}

function listenerList<Listener extends (...values: never[]) => void>() {
  const listeners = new Set<Listener>();
  return {
    listeners,
    addListener: (listener: Listener) => void listeners.add(listener),
    removeListener: (listener: Listener) => void listeners.delete(listener),
  };
}

export function makePageSession(
  source: SourceWindow,
  rules: SealRules,
  onInterrupted: (reason: string) => void,
) {
  const onEvent = listenerList<EventListener>();
  const onDetach = listenerList<DetachListener>();
  const numbers = new Map<string, number>();
  const mainContexts = new Map<string, number>();
  let attached: { view: ShellView; tabId: string; inspector: Inspector } | undefined;
  /** Commands that have got no answer yet. If their page was closed, the browser never answers them. */
  const unanswered = new Map<(failure: Error) => void, Inspector>();
  let canary: (() => void) | undefined;

  /** The ids of the pages that show the application. When such a page is replaced, the new one gets another id. */
  const tabIds = new WeakMap<ShellView, string>();
  function tabId() {
    const { view } = source;
    const id = tabIds.get(view) ?? `source-${randomUUID()}`;
    tabIds.set(view, id);
    return id;
  }
  function checkTab(id: string) {
    if (id !== tabId()) throw new Error('source_window_closed');
  }

  async function attach(view = source.view) {
    if (attached?.view === view) return;
    const inspector = await view.inspect();
    const own = (attached = { view, tabId: tabIds.get(view) ?? tabId(), inspector });
    inspector.on((event, values) => attached === own && hear(own.tabId, event, values as Fields));
    inspector.onEnd(() => {
      for (const [fail, asked] of unanswered)
        if (asked === inspector) fail(new Error('source_window_closed'));
      if (attached !== own) return;
      forget();
      // the window was closed or has a new page: if that interrupts the capture, `source-window.ts` reports it
      if (!source.window || source.view !== own.view) return;
      for (const listener of onDetach.listeners) listener({ tabId: own.tabId }, 'target_closed');
      if (source.mode === 'scan') onInterrupted('debugger_detached');
    });
    await command('Page.enable');
    await command('Runtime.enable');
  }

  function forget() {
    attached = undefined;
    source.isProven = false;
    mainContexts.clear();
    session.scripts.clear();
  }

  async function command(method: string, values: object = {}): Promise<Fields> {
    if (!attached) throw new Error('source_window_closed');
    const { inspector } = attached;
    const { send } = inspector as unknown as { send(method: string, values: object): Promise<Fields> };
    return new Promise<Fields>((resolve, reject) => {
      const failure = Object.assign(new Error('source_command_timeout'), { command: method });
      const timer = setTimeout(() => fail(failure), COMMAND_MS);
      const settle = () => {
        clearTimeout(timer);
        unanswered.delete(fail);
      };
      function fail(reason: Error) {
        settle();
        reject(reason);
      }
      unanswered.set(fail, inspector);
      send(method, values).then((answer) => {
        settle();
        resolve(answer);
      }, fail);
    });
  }

  function hear(tab: string, event: string, values: Fields) {
    if (event === 'Runtime.executionContextCreated') {
      const { id, auxData } = values['context'] as {
        id: number;
        auxData: { isDefault: boolean; frameId: string };
      };
      if (auxData.isDefault) mainContexts.set(auxData.frameId, id);
    } else if (event === 'Runtime.executionContextsCleared') mainContexts.clear();
    // the frame now runs in another process, which this session can't reach
    else if (event === 'Page.frameDetached' && values['reason'] === 'swap') missFrame();
    const request = values['request'] as Parameters<typeof observedRequest>[0] | undefined;
    if (event === 'Fetch.requestPaused' && request?.url === source.canary) {
      const { requestId } = values;
      const settle = canary;
      void command('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }).then(settle, () => {});
      return;
    }
    const tell = (name: string, given: Fields) => {
      for (const listener of onEvent.listeners) listener({ tabId: tab }, name, given);
    };
    tell(event, values);
    if (event !== 'Network.requestWillBeSent' || source.mode !== 'scan' || !request) return;
    if (request.url === source.canary) return;
    // reports the refusal itself, since the browser doesn't always report the requests that `barrier.ts` has refused
    const asked = observedRequest(request, String(values['type'] ?? ''));
    if (sourceRequestDecision(rules, source.origin, asked).allow === false)
      tell('Network.loadingFailed', {
        requestId: values['requestId'],
        errorText: 'net::ERR_BLOCKED_BY_CLIENT',
        canceled: true,
        blockedByHost: true,
      });
  }

  /** Notes that a frame couldn't be captured. Frames that appear while the owner is signing in don't count. */
  function missFrame() {
    if (source.mode === 'scan') source.gaps.add('cross_origin_frame_not_captured');
  }

  async function frames(): Promise<Frame[]> {
    const { frameTree } = (await command('Page.getFrameTree')) as unknown as { frameTree: FrameTree };
    const found: Frame[] = [];
    const walk = ({ frame, childFrames = [] }: FrameTree, isTop: boolean) => {
      if (URL.canParse(frame.url) && new URL(frame.url).origin === source.origin) {
        const id = isTop ? 0 : (numbers.get(frame.id) ?? numbers.size + 1);
        if (!isTop) numbers.set(frame.id, id);
        found.push({ frameId: frame.id, id });
      } else if (!isTop && /^https?:/.test(frame.url)) missFrame();
      childFrames.forEach((child) => walk(child, false));
    };
    walk(frameTree, true);
    return found;
  }

  async function evaluate({ frameId }: Frame, expression: string, isMain: boolean): Promise<unknown> {
    // always the same name: all calls outside the page's own context then share one context, and the data in it
    const worldName = 'qve2-switching-collector';
    const contextId = isMain
      ? mainContexts.get(frameId)
      : (await command('Page.createIsolatedWorld', { frameId, worldName }))['executionContextId'];
    if (contextId === undefined) throw new Error('frame_main_context_unavailable');
    const given = { expression, contextId, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await command('Runtime.evaluate', given);
    if (exceptionDetails) throw new Error('collector_execution_failed', { cause: exceptionDetails });
    return (result as Fields)['value'];
  }

  /** Turns the interception of requests on, and checks by a test request that it works. */
  async function raiseInterception(values: object): Promise<Fields> {
    source.isProven = false;
    source.canary = `${source.origin}/__qve2_barrier_${randomUUID()}`;
    if (source.mode === 'scan') await source.seal();
    await command('Fetch.enable', values);
    let timer: NodeJS.Timeout | undefined;
    try {
      const proven = new Promise<void>((resolve, reject) => {
        canary = resolve;
        timer = setTimeout(() => reject(new Error('network_barrier_unverified')), CANARY_MS);
      });
      const [top] = await frames();
      const ask = `fetch(${JSON.stringify(source.canary)}, { cache: 'no-store' }).then(() => {}, () => {})`;
      if (!top) throw new Error('network_barrier_unverified');
      await Promise.all([proven, evaluate(top, ask, true)]);
      source.isProven = true;
      return {};
    } finally {
      clearTimeout(timer);
      canary = undefined;
      source.canary = '';
    }
  }

  const session = {
    onEvent,
    onDetach,
    /** The scripts that run before a page's own code. The browser forgets them when this DevTools session ends. */
    scripts: new Map<string, ScriptRegistration & { identifier: string }>(),
    tabId,
    checkTab,
    attach,
    async detach() {
      const { inspector } = attached ?? {};
      forget();
      await inspector?.end();
    },
    command,
    frames,
    evaluate,
    raiseInterception,
    /** Forgets the numbers given to frames. Call this when another website is to be captured. */
    forgetFrames: () => numbers.clear(),
  };
  return session;
}

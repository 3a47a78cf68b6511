// What the crawler asks of the desktop: the captured page's frames and scripts, its DevTools session and its pictures.
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { shell, type Inspector, type ShellView } from '../shell/index.ts';
import type {
  CaptureHost,
  DetachListener,
  EventListener,
  Fields,
  FrameResult,
  ScriptRegistration,
} from './core/host.ts';
import { observedRequest, sourceRequestDecision, type SealRules } from './request-policy.ts';
import { fetchOutside } from './outside-fetch.ts';
import { sourceUrl } from './source-address.ts';
import type { SourceWindow } from './source-window.ts';

const COMMAND_MS = 20_000;
const CANARY_MS = 5000;
const FETCH_MS = 20_000;
const WINDOW = 'capture-window';
const INJECTED: Record<string, string> = {
  'switching/nethook': 'capture-net-hook.js',
  'switching/fillguard': 'capture-fill-guard.js',
};

interface Frame {
  /** By which DevTools know it. */
  frameId: string;
  /** The same for the whole capture; 0 is the top document. */
  id: number;
}

interface FrameTree {
  frame: { id: string; url: string };
  childFrames?: FrameTree[];
}

export interface CrawlerHostOptions {
  buildFolder: string;
  rules: SealRules;
  permits(func: unknown): boolean;
  onInterrupted(reason: string): void;
}

/** The members that concern the page; the service adds those that concern the platform and the owner. */
export type PageHost = Omit<
  CaptureHost,
  'apiBase' | 'authFetch' | 'storage' | 'notify' | 'keepAlive' | 'release' | 'onPaused' | 'onFinished'
>;

function listenerList<Listener extends (...values: never[]) => void>() {
  const listeners = new Set<Listener>();
  return {
    listeners,
    addListener: (listener: Listener) => void listeners.add(listener),
    removeListener: (listener: Listener) => void listeners.delete(listener),
  };
}

export function makeCrawlerHost(source: SourceWindow, options: CrawlerHostOptions) {
  const onEvent = listenerList<EventListener>();
  const onDetach = listenerList<DetachListener>();
  const numbers = new Map<string, number>();
  const mainContexts = new Map<string, number>();
  const registrations = new Map<string, ScriptRegistration & { identifier: string }>();
  let attached: { view: ShellView; tabId: string; inspector: Inspector } | undefined;
  /** Commands under way: the browser never answers those of a page that is gone. */
  const unanswered = new Map<(failure: Error) => void, Inspector>();
  let canary: (() => void) | undefined;

  /** A new page below the bar has a new one. */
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
      if (!source.window || source.view !== own.view) return; // its page was taken away on purpose
      for (const listener of onDetach.listeners) listener({ tabId: own.tabId }, 'target_closed');
      if (source.mode === 'scan') options.onInterrupted('debugger_detached');
    });
    await command('Page.enable');
    await command('Runtime.enable');
  }

  function forget() {
    attached = undefined;
    source.isProven = false;
    mainContexts.clear();
    registrations.clear();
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
    else if (event === 'Page.frameDetached' && values['reason'] === 'swap') missFrame(); // it lives in a process of its own from now on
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
    // the browser doesn't always tell that the barrier has refused it
    const asked = observedRequest(request, String(values['type'] ?? ''));
    if (sourceRequestDecision(options.rules, source.origin, asked).allow === false)
      tell('Network.loadingFailed', {
        requestId: values['requestId'],
        errorText: 'net::ERR_BLOCKED_BY_CLIENT',
        canceled: true,
        blockedByHost: true,
      });
  }

  /** What the owner passes on the way to the start is not part of the capture. */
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
    // the same world for all calls into one document, so that one call finds what another has left there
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

  const injectedText = (files: string[]) =>
    files
      .map((file) => {
        const name = INJECTED[file];
        if (!name) throw new Error('unknown_injection_file');
        return readFileSync(join(options.buildFolder, name), 'utf8');
      })
      .join('\n');

  /** The crawler's interception counts only once a request was seen to end in it. */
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

  /** A picture never comes of a window that was minimised meanwhile, so it is taken again. */
  async function picture(jpegQuality: number): Promise<Buffer> {
    for (;;) {
      await source.untilInSight();
      const taken = source.view.picture({ jpegQuality });
      const late = new Promise<undefined>((resolve) =>
        setTimeout(resolve, COMMAND_MS / 2, undefined).unref(),
      );
      const first = await Promise.race([taken, late]);
      if (first) return first;
      taken.catch(() => {});
      if (!(await source.window?.isMinimisedByNow())) throw new Error('source_screenshot_unavailable');
    }
  }

  const asDataAddress = (bytes: Buffer) => `data:image/jpeg;base64,${bytes.toString('base64')}`;

  const host: PageHost = {
    permissions: {
      contains: async ({ permissions = [], origins = [] }) =>
        permissions.every((name) => name === 'debugger') &&
        origins.every((one) => one === `${source.origin}/*`),
    },
    windows: {
      async create() {
        await source.open('about:blank');
        return { id: WINDOW, tabs: [{ id: tabId() }] };
      },
      async remove(id) {
        if (source.window && id !== WINDOW) throw new Error('foreign_window');
        await source.destroy();
      },
    },
    tabs: {
      async get(id) {
        checkTab(id);
        const { address, isLoading } = source.view;
        return { id, url: address, status: isLoading ? 'loading' : 'complete' };
      },
      async update(id, { url, from }) {
        checkTab(id);
        const { view } = source;
        if (url !== 'about:blank' && sourceUrl(url).origin !== source.origin)
          throw new Error('foreign_origin');
        const bare = (address: string) => address.replace(/#.*/s, '');
        source.strayedTo = '';
        // only the part after "#" would change, and the old document would stay
        if (bare(view.address) === bare(url) && url !== 'about:blank') await view.load('about:blank');
        const outcome = await view.load(url, from);
        if (source.strayedTo) throw new Error('source_redirect_out_of_scope');
        if (!outcome.loaded) throw new Error(outcome.reason);
        return host.tabs.get(id);
      },
      async captureVisibleTab(windowId) {
        if (windowId !== WINDOW) throw new Error('foreign_window');
        const bytes = await picture(80);
        if (!bytes.length) throw new Error('source_screenshot_unavailable');
        return asDataAddress(bytes);
      },
    },
    scripting: {
      async executeScript({ target, func, args = [], files, world }) {
        checkTab(target.tabId);
        if (!files && !options.permits(func)) throw new Error('unknown_collector');
        const given = args.map((value) => JSON.stringify(value) ?? 'undefined').join(', ');
        const expression = files ? injectedText(files) : `(${String(func)})(${given})`;
        const wanted = target.frameIds ?? [0];
        const chosen = (await frames()).filter(({ id }) => target.allFrames || wanted.includes(id));
        if (!chosen.length) throw new Error('source_frame_unavailable');
        const results: FrameResult[] = [];
        for (const frame of chosen) {
          try {
            results.push({ frameId: frame.id, result: await evaluate(frame, expression, world === 'MAIN') });
          } catch (failure) {
            if (!target.allFrames || frame.id === 0) throw failure;
            source.gaps.add('frame_collection_failed');
          }
        }
        return results;
      },
      async registerContentScripts(list) {
        await attach();
        for (const script of list) {
          const isAllowed = script.runAt === 'document_start' && script.world === 'MAIN';
          if (!isAllowed || script.matches.some((one) => one !== `${source.origin}/*`))
            throw new Error('unsupported_script_registration');
          const text = `if (location.origin === ${JSON.stringify(source.origin)}) { ${injectedText(script.js)} }`;
          const { identifier } = await command('Page.addScriptToEvaluateOnNewDocument', { source: text });
          registrations.set(script.id, { ...script, identifier: String(identifier) });
        }
      },
      getRegisteredContentScripts: async ({ ids }) => ids.flatMap((id) => registrations.get(id) ?? []),
      async unregisterContentScripts({ ids }) {
        for (const id of ids) {
          const found = registrations.get(id);
          if (!found) continue;
          await command('Page.removeScriptToEvaluateOnNewDocument', { identifier: found.identifier });
          registrations.delete(id);
        }
      },
    },
    debugger: {
      async attach(target) {
        checkTab(target.tabId);
        await attach();
      },
      async detach(target) {
        checkTab(target.tabId);
        const { inspector } = attached ?? {};
        forget();
        await inspector?.end();
      },
      async sendCommand(target, method, values = {}) {
        checkTab(target.tabId);
        if (method === 'Fetch.enable') return raiseInterception(values);
        if (method === 'Fetch.disable') source.isProven = false;
        if (method === 'Input.dispatchMouseEvent' && !source.isProven)
          throw new Error('network_barrier_unverified');
        if (method === 'Page.captureScreenshot' && !('clip' in values))
          return { data: (await picture(80)).toString('base64') };
        return command(method, values);
      },
      onEvent,
      onDetach,
    },
    async sourceFetch(address) {
      const { origin, pathname } = sourceUrl(address);
      if (origin !== source.origin) throw new Error('foreign_asset_origin');
      const resourceType = /\.css$/i.test(pathname)
        ? 'stylesheet'
        : /\.m?js$/i.test(pathname)
          ? 'script'
          : 'fetch';
      const { allow, reason } = sourceRequestDecision(options.rules, origin, { url: address, resourceType });
      if (!allow) throw new Error(reason);
      return source.view.fetch(address, { signal: AbortSignal.timeout(FETCH_MS) });
    },
    outsideFetch: (address) => fetchOutside(address, source.origin),
    async holdAll(holds) {
      source.isFilling = holds;
      if (source.window) await source.seal();
    },
    async joinPictures(parts, height) {
      const given = parts.map(({ picture: address, y }) => ({
        bytes: Buffer.from(address.slice(address.indexOf(',') + 1), 'base64'),
        y,
      }));
      return asDataAddress((await shell.joinPictures(given, height, { jpegQuality: 72 })).bytes);
    },
    untilInSight: source.untilInSight,
    strayedTo({ forget = false }: { forget?: boolean } = {}) {
      const address = source.strayedTo;
      if (forget) source.strayedTo = '';
      return address;
    },
    onRefused: source.onRefused,
    diagnostics: () => [...source.gaps],
  };

  return {
    host,
    attach,
    tabId,
    /** Another origin has other frames. */
    forgetFrames: () => numbers.clear(),
  };
}

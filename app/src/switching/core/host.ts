// What the crawler needs of whoever holds the window in which the captured application stands.
import type { RefusedRequest } from '../refused-request.ts';

export type Fields = Record<string, unknown>;
export type PageFunction = (...values: never[]) => unknown;

export interface Tab {
  id: string;
  url: string;
  status: 'loading' | 'complete';
}

export interface FrameResult<Result = unknown> {
  frameId: number;
  result: Result;
}

export interface ScriptSpec {
  target: { tabId: string; allFrames?: boolean; frameIds?: number[] };
  func?: PageFunction;
  args?: unknown[];
  files?: string[];
  world?: 'MAIN';
}

export interface ScriptRegistration {
  id: string;
  matches: string[];
  js: string[];
  runAt: string;
  world: string;
  allFrames?: boolean;
  persistAcrossSessions?: boolean;
}

export type EventListener = (source: { tabId: string }, event: string, values: Fields) => void;
export type DetachListener = (source: { tabId: string }, reason: string) => void;

interface Listeners<Listener> {
  addListener(listener: Listener): void;
  removeListener(listener: Listener): void;
}

export interface CaptureHost {
  apiBase(): string;
  authFetch(url: string, init: RequestInit): Promise<Response>;
  storage: {
    local: {
      get(keys: string[]): Promise<Fields>;
      set(patch: Fields): Promise<void>;
      remove(keys: string[]): Promise<void>;
    };
  };
  permissions: { contains(request: { permissions?: string[]; origins?: string[] }): Promise<boolean> };
  windows: {
    create(options: object): Promise<{ id: string; tabs: { id: string }[] }>;
    remove(id: string): Promise<void>;
  };
  tabs: {
    get(id: string): Promise<Tab>;
    /** `from` is the page whose link leads there. */
    update(id: string, change: { url: string; from?: string; active?: boolean }): Promise<Tab>;
    captureVisibleTab(windowId: string, options?: object): Promise<string>;
  };
  scripting: {
    executeScript(spec: ScriptSpec): Promise<FrameResult[]>;
    registerContentScripts(list: ScriptRegistration[]): Promise<void>;
    getRegisteredContentScripts(filter: { ids: string[] }): Promise<ScriptRegistration[]>;
    unregisterContentScripts(filter: { ids: string[] }): Promise<void>;
  };
  debugger: {
    attach(target: { tabId: string }, version: string): Promise<void>;
    detach(target: { tabId: string }): Promise<void>;
    sendCommand(target: { tabId: string }, method: string, values?: object): Promise<Fields>;
    onEvent: Listeners<EventListener>;
    onDetach: Listeners<DetachListener>;
  };
  /** From the source's origin, with the owner's cookies. */
  sourceFetch(url: string): Promise<Response>;
  /** From any other site, without anybody's cookies. A redirect is answered as it came, so that it can be judged. */
  outsideFetch(url: string): Promise<Response>;
  /** While a form holds values of ours, nothing at all leaves the page. */
  holdAll(holds: boolean): Promise<void>;
  /** Lays pictures of the window's height below each other; answers a JPEG as a data address. */
  joinPictures(parts: { picture: string; y: number }[], height: number): Promise<string>;
  /** Resolves once the window is not minimised: until then no page is drawn, and no time runs. */
  untilInSight(): Promise<void>;
  /** From now on neither a page that hangs nor a window out of sight holds the walk up; with false they do again. */
  letGo(isWanted: boolean): void;
  /** The other site for which the page wanted to leave since it was last sent somewhere, or this was last forgotten. */
  strayedTo(options?: { forget?: boolean }): string;
  /** What the barrier has refused. No other layer sees such a request. */
  onRefused(listener: (request: RefusedRequest) => void): void;
  diagnostics(): string[];
  notify(title: string, body: string): void | Promise<void>;
  keepAlive(): void;
  release(): void;
  /** By itself, and not because the owner wished it. */
  onPaused(reason: string, failure: string): void;
  onFinished(summary: Fields): Promise<void>;
}

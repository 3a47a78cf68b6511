// The functions that the crawler needs from our app, which shows the captured application in a window.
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

interface ScriptSpec {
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
    /** Opens another address in the tab. `from` is the address of the page that links to it. */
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
  /** Loads a file of the captured application with the owner's cookies. */
  sourceFetch(url: string): Promise<Response>;
  /** Loads a file from any other site without cookies. Doesn't follow redirects, which the crawler checks first. */
  outsideFetch(url: string): Promise<Response>;
  /** While a form contains test values: true refuses all requests of the page, false allows them again. */
  refuseAll(isOn: boolean): Promise<void>;
  /** Joins pictures below each other. Returns a JPEG as a data address. */
  joinPictures(parts: { picture: string; y: number }[], height: number): Promise<string>;
  /** Resolves when the window isn't minimised. While it is, the browser doesn't draw its page and stops its timers. */
  untilNotMinimised(): Promise<void>;
  /** With true, the crawl no longer waits for pages or a minimised window, so that it can end. */
  stopWaiting(isWanted: boolean): void;
  /**
   * The address on another site that the page has tried to open since the last navigation, or "". `forget` clears it.
   */
  strayedTo(options?: { forget?: boolean }): string;
  /** Adds a listener for requests that `barrier.ts` has refused. The crawler learns of them only here. */
  onRefused(listener: (request: RefusedRequest) => void): void;
  diagnostics(): string[];
  notify(title: string, body: string): void | Promise<void>;
  keepAlive(): void;
  release(): void;
  /** Called when the capture has paused without the owner's doing. */
  onPaused(reason: string, failure: string): void;
  onFinished(summary: Fields): Promise<void>;
}

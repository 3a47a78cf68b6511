// Controls the browser by DevTools messages over two pipes. No other program can use these pipes, as it could use a
// port, and the browser ends when this process does.
import { spawn, type ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { endTogether } from './end-together.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Params<Name extends keyof Commands> = Commands[Name]['paramsType'][0];

export interface Message {
  id?: number;
  method?: string;
  params?: object;
  result?: object;
  error?: { message: string };
  sessionId?: string;
}

const anyEvent = Symbol('any event');

/** How long closing may take, since the browser still writes the pages' storage to the disk. */
const MOST_CLOSING_MS = 10_000;

/** One DevTools session: the browser itself, or one page, view or worker in it. */
export class Session {
  private readonly emitter = new EventEmitter().setMaxListeners(0);
  private readonly post: (message: Message) => Promise<unknown>;
  readonly id: string | undefined;

  constructor(post: (message: Message) => Promise<unknown>, id?: string) {
    this.post = post;
    this.id = id;
  }

  send<Name extends keyof Commands>(
    method: Name,
    params?: Params<Name>,
  ): Promise<Commands[Name]['returnType']> {
    const answer = this.post({ method, params: params ?? {}, sessionId: this.id });
    return answer as Promise<Commands[Name]['returnType']>;
  }

  on<Name extends keyof Events>(event: Name, listener: (params: Events[Name][0]) => void) {
    this.emitter.on(event, listener);
    return () => void this.emitter.off(event, listener);
  }

  /** Calls the listener for every event of this session. */
  onAny(listener: (event: string, params: unknown) => void) {
    this.emitter.on(anyEvent, listener);
    return () => void this.emitter.off(anyEvent, listener);
  }

  /** Resolves with the next event that `fits`. Rejects if there is none within `timeout`. */
  next<Name extends keyof Events>(
    event: Name,
    fits: (params: Events[Name][0]) => boolean = () => true,
    timeout = 30_000,
  ): Promise<Events[Name][0]> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        stop();
        reject(new Error(`No ${event} within ${timeout} ms`));
      }, timeout);
      const stop = this.on(event, (params) => {
        if (!fits(params)) return;
        clearTimeout(timer);
        stop();
        resolve(params);
      });
    });
  }

  /** Runs an expression in the page, waits for its promise and returns the value. Counts as a user gesture. */
  run(expression: string, contextId?: number): Promise<unknown> {
    return this.evaluate(expression, contextId, true);
  }

  /** Works like `run`, but without a user gesture. For foreign pages, which could play sound after a gesture. */
  look(expression: string, contextId?: number): Promise<unknown> {
    return this.evaluate(expression, contextId, false);
  }

  private async evaluate(expression: string, contextId: number | undefined, userGesture: boolean) {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      contextId,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as unknown;
  }

  /** Calls a function of the page by its name, with the values as JSON. */
  call(name: string, ...values: unknown[]): Promise<unknown> {
    return this.run(`${name}(...${JSON.stringify(values)})`);
  }

  /** Called by the connection for each event. */
  receive(event: string, params: unknown) {
    this.emitter.emit(event, params);
    this.emitter.emit(anyEvent, event, params);
  }
}

export interface Connection {
  /** The browser's own session. */
  browser: Session;
  attach(targetId: string): Promise<Session>;
  session(id: string): Session | undefined;
  /** Resolves with the exit code when the browser has ended. */
  ended: Promise<number | null>;
  /** Closes the browser, and kills it if that takes longer than `mostMs`. */
  close(mostMs?: number): Promise<void>;
  /** Makes the browser end at once if this process is killed, until the returned function is called. */
  endTogether(): Promise<() => void>;
  /** `write` and `onMessage` let tests control the browser over the same pipe. */
  write(message: Message): void;
  onMessage(listener: (message: Message) => void): void;
}

export function launchBrowser(program: string, args: string[], env: NodeJS.ProcessEnv): Connection {
  const child = spawn(program, [...args, '--remote-debugging-pipe'], {
    stdio: ['ignore', 'ignore', process.env['QV_BROWSER_LOG'] ? 'inherit' : 'ignore', 'pipe', 'pipe'],
    env,
    // gives the browser its own process group: Ctrl+C in the terminal must not end it before pages have saved
    detached: process.platform !== 'win32',
  });
  return connect(child);
}

function connect(child: ChildProcess): Connection {
  const toBrowser = child.stdio[3] as Writable;
  const fromBrowser = child.stdio[4] as Readable;
  const waiting = new Map<
    number,
    { method: string; resolve(result: unknown): void; reject(error: Error): void }
  >();
  const sessions = new Map<string, Session>();
  const listeners = new Set<(message: Message) => void>();
  let lastId = 0;
  let isOver = false;

  const write = (message: Message) => void toBrowser.write(`${JSON.stringify(message)}\0`);
  const post = (message: Message) =>
    new Promise<unknown>((resolve, reject) => {
      const method = String(message.method);
      if (isOver) return reject(new Error(`${method}: the browser is gone`));
      const id = ++lastId;
      waiting.set(id, { method, resolve, reject });
      write({ ...message, id });
    });
  const browser = new Session(post);

  function receive(message: Message) {
    for (const listener of listeners) listener(message);
    if (message.id) {
      const request = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`));
      else request?.resolve(message.result);
      return;
    }
    const { method = '', params, sessionId } = message;
    if (method === 'Target.attachedToTarget') {
      const id = (params as { sessionId: string }).sessionId;
      sessions.set(id, new Session(post, id));
    }
    if (method === 'Target.detachedFromTarget') {
      const id = (params as { sessionId: string }).sessionId;
      sessions.get(id)?.receive('Inspector.detached', { reason: 'gone' });
      sessions.delete(id);
    }
    (sessionId ? sessions.get(sessionId) : browser)?.receive(method, params);
  }

  const ended = new Promise<number | null>((resolve) => {
    const end = (code: number | null) => {
      isOver = true;
      for (const { method, reject } of waiting.values()) reject(new Error(`${method}: the browser is gone`));
      waiting.clear();
      resolve(code);
    };
    child.on('exit', end);
    child.on('error', () => end(null));
  });
  // ignores these errors, since `ended` reports the browser's end
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => {});
  readMessages(fromBrowser, receive);

  return {
    browser,
    ended,
    write,
    async close(mostMs = MOST_CLOSING_MS) {
      browser.send('Browser.close').catch(() => {}); // the browser may end before it answers
      const tooLong = setTimeout(() => child.kill('SIGKILL'), mostMs);
      await ended;
      clearTimeout(tooLong);
    },
    endTogether: () => endTogether(child.pid!, ended),
    session: (id) => sessions.get(id),
    onMessage: (listener) => void listeners.add(listener),
    async attach(targetId) {
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
      const session = sessions.get(sessionId);
      if (!session) throw new Error(`${targetId} is gone`);
      return session;
    },
  };
}

/** Reads the browser's messages, each of which ends with a zero byte. */
function readMessages(stream: Readable, receive: (message: Message) => void) {
  let parts: Buffer[] = [];
  stream.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      receive(JSON.parse(Buffer.concat(parts).toString('utf8')) as Message);
      parts = [];
      start = end + 1;
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}

/** Ignores failures of a message, since the page may be closed. */
export const unheard = (action: Promise<unknown>) => void action.catch(() => {});

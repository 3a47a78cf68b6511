// Starts the built app so that its pages can be driven.
import { fork, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { chromium, type BrowserContext, type Page } from 'playwright-core';
import { ownPageAddress, type OwnPage } from '../../app/src/shared/own-origin.ts';

const program = join(process.cwd(), '.local', 'build', 'driven-app.mjs');

interface Ready {
  /** The request channels that nobody serves. */
  unanswered: string[];
}

export interface AppUnderTest extends Ready {
  /** The main window's page. */
  page: Page;
  context: BrowserContext;
  process: ChildProcess;
  /** Everything the app wrote to its output. */
  output(): string;
  /** Another window's page, once it is there. */
  pageOf(name: OwnPage): Promise<Page>;
  /** Resolves with the exit code. */
  ended: Promise<number | null>;
  /** As a person would end it. */
  quit(): Promise<void>;
  kill(): Promise<void>;
}

export interface AppOptions {
  platform: string;
  profile: string;
  args?: string[];
  /** Headless unless it names a display. */
  env?: Record<string, string>;
}

export async function startApp({ platform, profile, args = [], env }: AppOptions): Promise<AppUnderTest> {
  const child = fork(program, args, {
    silent: true,
    execArgv: [],
    env: { ...process.env, QV_DESKTOP_PLATFORM: platform, QV_DESKTOP_USERDATA: profile, DISPLAY: '', ...env },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (text) => (output += String(text)));
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve));

  const { unanswered } = await new Promise<Ready>((resolve, reject) => {
    child.once('message', ({ params }: { params: Ready }) => resolve(params));
    void ended.then((code) =>
      reject(new Error(`The app ended with ${code} before its window stood:\n${output}`)),
    );
  });
  const context = await drive(child);
  const pageOf = async (name: OwnPage) => {
    for (let attempt = 0; attempt < 500; attempt++) {
      const found = context.pages().find((page) => page.url().startsWith(ownPageAddress(name)));
      if (found) return found;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    throw new Error(`The page ${name} never came:\n${output}`);
  };
  return {
    page: await pageOf('main-window'),
    context,
    process: child,
    unanswered,
    output: () => output,
    pageOf,
    ended,
    async quit() {
      child.kill('SIGTERM');
      await ended;
    },
    async kill() {
      child.kill('SIGKILL');
      await ended;
    },
  };
}

async function drive(child: ChildProcess) {
  const transport = {
    send: (message: object) => void (child.connected && child.send(message)),
    close: () => {},
    onmessage: undefined as ((message: object) => void) | undefined,
    onclose: undefined as (() => void) | undefined,
  };
  // each message in a turn of its own, else script contexts are missed
  child.on('message', (message: object) => setImmediate(() => transport.onmessage?.(message)));
  child.once('exit', () => transport.onclose?.());
  const browser = await chromium.connectOverCDP(transport as never, { noDefaults: true } as never);
  const [context] = browser.contexts();
  if (!context) throw new Error('The app shows no pages');
  context.setDefaultTimeout(10_000);
  return context;
}

// Starts the built app so that its pages can be driven.
import { fork, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { chromium, type BrowserContext, type Page } from 'playwright-core';
import { inTime } from '../../app/src/foundation/in-time.ts';
import { ownPageAddress, type OwnPage } from '../../app/src/shared/own-origin.ts';
import { buildFolder } from './build-folder.ts';

/** An app that can't be made ready for the next test within this time is ended. */
const restWithinMs = 40_000;

interface Ready {
  /** Request channels that nothing in the main process serves. */
  unanswered: string[];
}

/** Resolves when the main window shows the chat, a sign-in form or a failure. */
export const firstView = (page: Page) =>
  page
    .locator('#input:enabled, #auth-card, #unreachable-box, .fail-note')
    .filter({ visible: true })
    .first()
    .waitFor({ timeout: 60_000 });

export interface AppUnderTest extends Ready {
  /** The main window's page. */
  page: Page;
  context: BrowserContext;
  process: ChildProcess;
  output(): string;
  /** Another window's page, once it is there. */
  pageOf(name: OwnPage): Promise<Page>;
  /** Resolves with the exit code. */
  ended: Promise<number | null>;
  /** Quits as a person would. */
  quit(): Promise<void>;
  kill(): Promise<void>;
  /** Ends everything that a test has begun, and disconnects Playwright. False if the app can't serve another test. */
  rest(): Promise<boolean>;
  /** After `rest`: reloads the main window's page and connects Playwright again. */
  begin(): Promise<AppUnderTest>;
}

export interface AppOptions {
  platform: string;
  profile: string;
  args?: string[];
  /** A copy of the build, to run in place of the usual one. */
  build?: string;
  /** The script that starts an installed version of the app (its loader), to run in place of a build. */
  loader?: string;
  /** The app is headless unless this names a display. */
  env?: Record<string, string>;
}

export async function startApp(options: AppOptions): Promise<AppUnderTest> {
  const { platform, profile, args = [], build = buildFolder, loader, env } = options;
  const child = fork(loader ?? join(build, 'driven-app.mjs'), args, {
    silent: true,
    execArgv: [],
    env: {
      ...process.env,
      QV_DESKTOP_PLATFORM: platform,
      QV_DESKTOP_AVATAR_SCRIPT: `${platform}/practice/avatars/player.js`,
      QV_DESKTOP_CHECKOUT_HOST: 'checkout.practice.example',
      QV_DESKTOP_USERDATA: profile,
      DISPLAY: '',
      ...env,
    },
  });
  return takeHoldOf(child);
}

/** Connects Playwright to a started app. Resolves when the main window has its page. */
export function takeHoldOf(child: ChildProcess): Promise<AppUnderTest> {
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (text) => (output += String(text)));
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve));

  /** Resolves with the app's next message of this name. */
  const told = <Params>(name: string) =>
    new Promise<Params>((resolve, reject) => {
      child.on('message', function hear({ method, params }: { method?: string; params: Params }) {
        if (method !== name) return;
        child.off('message', hear);
        resolve(params);
      });
      void ended.then((code) =>
        reject(new Error(`The app ended with ${code} before it was ${name}:\n${output}`)),
      );
    });

  async function whenReady(): Promise<AppUnderTest> {
    const { unanswered } = await told<Ready>('ready');
    const { context, letGo } = await drive(child);
    const pageOf = async (name: OwnPage) => {
      for (let attempt = 0; attempt < 1500; attempt++) {
        const found = context.pages().find((page) => page.url().startsWith(ownPageAddress(name)));
        if (found) return found;
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
      throw new Error(`The page ${name} never came:\n${output}`);
    };
    const page = await pageOf('main-window');
    async function rest() {
      await page.mouse.move(0, 0); // otherwise the next page would show the element under the mouse as hovered
      child.send({ rest: true });
      return (await told<{ isAtRest: boolean }>('at rest')).isAtRest;
    }
    return {
      page,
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
      async rest() {
        const isAtRest =
          child.connected &&
          (await inTime(
            restWithinMs,
            rest().catch(() => false),
          ));
        if (isAtRest) letGo();
        return Boolean(isAtRest);
      },
      begin() {
        output = '';
        child.send({ begin: true });
        return whenReady();
      },
    };
  }
  return whenReady();
}

async function drive(child: ChildProcess) {
  let isDriving = true;
  const transport = {
    send: (message: object) => void (isDriving && child.connected && child.send(withOwnNames(message))),
    close: () => {},
    onmessage: undefined as ((message: object) => void) | undefined,
    onclose: undefined as (() => void) | undefined,
  };
  // one message for each turn of the event loop, or Playwright misses script contexts
  const hear = (message: object) => setImmediate(() => transport.onmessage?.(message));
  function letGo() {
    isDriving = false;
    child.off('message', hear).off('exit', letGo);
    transport.onclose?.();
  }
  child.on('message', hear).on('exit', letGo);
  const browser = await chromium.connectOverCDP(transport as never, { noDefaults: true } as never);
  const [context] = browser.contexts();
  if (!context) throw new Error('The app shows no pages');
  context.setDefaultTimeout(process.env.QV_SHAKEN ? 30_000 : 10_000);
  return { context, letGo };
}

interface DriverMessage {
  method?: string;
  params?: { source?: string; worldName?: string };
}

/**
 * For screen readers, a button's name includes what its row is about. Tests find buttons by their own words, as people
 * see them, so Playwright's scripts get the names without the rows.
 */
function withOwnNames(message: DriverMessage) {
  const { method, params } = message;
  if (method !== 'Page.addScriptToEvaluateOnNewDocument' || !params?.worldName) return message;
  const source = `${params.source};(${leaveRowsOut})()`;
  return { ...message, params: { ...params, source, runImmediately: true } };
}

function leaveRowsOut() {
  const named = Object.getOwnPropertyDescriptor(Element.prototype, 'ariaLabelledByElements')!;
  Object.defineProperty(Element.prototype, 'ariaLabelledByElements', {
    get(this: Element) {
      const parts: Element[] | null = named.get!.call(this);
      return parts?.[0] === this ? null : parts;
    },
  });
}

// Notes what a screen starts in the page: timers, listeners, object URLs and calls to the main process. Each has its
// stack, from which source maps tell whether the screen or the window started it.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { findPageSourcesIn, inSourceTerms } from '../../../app/src/foundation/page-sources.ts';
import { buildFolder } from '../../support/build-folder.ts';

export interface Started {
  kind: 'timer' | 'listener' | 'object address' | 'call';
  /** For a call, its channel and arguments. */
  what: string;
  stack: string;
  /** In milliseconds of the page's own clock. */
  at: number;
  hasEnded?: boolean;
  hasFailed?: boolean;
}

/** The script name of a screen that a test has made up. `placeInScreen` recognises such a screen by it. */
export const TEST_SCREEN = 'test-screen.js';

/** Resolves with a function that lists the timers, listeners and so on that screens have started since, in order. */
export async function watchLife(page: Page) {
  findPageSourcesIn(join(buildFolder, 'driven-pages'));
  const all = await page.evaluateHandle(noteWhatStarts);
  return async () =>
    (await all.jsonValue()).flatMap((started) => {
      // React listens for this from the first React screen on, until the page ends
      if (started.what === 'selectionchange' && started.kind === 'listener') return [];
      const where = placeInScreen(started.stack);
      return where ? [{ ...started, where }] : [];
    });
}

const places = new Map<string, string | undefined>();

/**
 * Where in a screen's code something was started. Undefined for what the window started, for toasts, which stay when
 * the owner leaves the screen, and for unsaved work, which is written to the disk a moment later.
 */
function placeInScreen(stack: string) {
  if (places.has(stack)) return places.get(stack);
  const frames = (stack.match(/[^\s(]+\.js:\d+:\d+/g) ?? []).map(inSourceTerms);
  const ofWindow = frames.findIndex((frame) =>
    /renderer\/(main-window\/|controls\/(toast|stored-work))/.test(frame),
  );
  const own = frames
    .slice(0, ofWindow < 0 ? undefined : ofWindow)
    .filter((frame) => /renderer\/(web-)?screens\/.+\//.test(frame) || frame.includes(TEST_SCREEN));
  const place = own.find((frame) => !frame.includes('/host/')) ?? own[0];
  places.set(stack, place);
  return place;
}

/** Runs in the page: notes every timer, listener, object URL and call that starts. */
function noteWhatStarts(): Started[] {
  Error.stackTraceLimit = 40;
  const all: Started[] = [];
  const alive = new Map<unknown, Started>();
  function begin(key: unknown, kind: Started['kind'], what = '') {
    all.push({ kind, what, stack: new Error().stack ?? '', at: performance.now() });
    alive.set(key, all.at(-1)!);
  }
  function end(key: unknown, hasFailed = false) {
    Object.assign(alive.get(key) ?? {}, { hasEnded: true, hasFailed });
    alive.delete(key);
  }
  /** Calls `hear` after every call of a built-in function, with its arguments and its answer. */
  function after(holder: object, name: string, hear: (values: never[], answer: never) => void) {
    const builtIn = Reflect.get(holder, name);
    Reflect.set(holder, name, (...values: never[]) => {
      const answer = builtIn.apply(holder, values);
      hear(values, answer as never);
      return answer;
    });
  }

  for (const [start, family] of [
    ['setTimeout', 'timer'],
    ['requestAnimationFrame', 'frame'],
  ] as const) {
    const builtIn = Reflect.get(window, start) as (...values: unknown[]) => number;
    Reflect.set(window, start, (run: (...values: unknown[]) => void, ...rest: unknown[]) => {
      const id = builtIn((...values: unknown[]) => (end(family + id), run(...values)), ...rest);
      begin(family + id, 'timer');
      return id;
    });
  }
  after(window, 'setInterval', (_values, id) => begin(`timer${id}`, 'timer'));
  after(window, 'clearTimeout', ([id]) => end(`timer${id}`));
  after(window, 'clearInterval', ([id]) => end(`timer${id}`));
  after(window, 'cancelAnimationFrame', ([id]) => end(`frame${id}`));

  after(URL, 'createObjectURL', (_values, address) => begin(address, 'object address'));
  after(URL, 'revokeObjectURL', ([address]) => end(address));

  const numbers = new Map<unknown, number>();
  const numberOf = (thing: unknown) => numbers.get(thing) ?? numbers.set(thing, numbers.size).get(thing);
  for (const target of [window, document]) {
    const keyOf = ([type, listener]: unknown[]) => `${numberOf(target)} ${type} ${numberOf(listener)}`;
    after(target, 'addEventListener', (values) => {
      const { signal, once } = Object(values[2]) as AddEventListenerOptions;
      const key = keyOf(values);
      if (signal?.aborted || alive.has(key)) return;
      begin(key, 'listener', values[0]);
      signal?.addEventListener('abort', () => end(key));
      if (once) EventTarget.prototype.addEventListener.call(target, values[0]!, () => end(key), { once });
    });
    after(target, 'removeEventListener', (values) => end(keyOf(values)));
  }

  // The functions by which the page calls the main process can't be changed, so this notes their messages where they
  // become text, and where answers come back.
  type Message = { kind?: string; call?: number; channel?: string; text?: string } | undefined;
  after(JSON, 'stringify', ([message]: Message[]) => {
    if (message?.kind === 'ask') begin(`call${message.call}`, 'call', `${message.channel} ${message.text}`);
  });
  after(JSON, 'parse', (_values, message: Message) => {
    if (message?.kind && message.call) end(`call${message.call}`, message.kind === 'failure');
  });
  return all;
}

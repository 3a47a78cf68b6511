// A journey gets its app from `sharedApp` or `openApp`. With both, a test fails if the page or the main process had an
// error.
//
// `const app = await sharedApp()` begins a journey: the main view with everything fresh, in processes that the file's
// tests share. `openApp` starts an app of its own, only for start, sign-in, quit, crash and the desktop. Read what a
// page shows with `expect.poll`, since it may come a moment after the click. Name the journey or its folder like the
// feature's folder, and `test.mjs changed` finds it; else add a line to `tools/changed-tests.mjs`. What the main
// process still remembers after a sign-out is cleared between tests in `starting-over.ts`.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { afterAll, expect, onTestFailed, onTestFinished } from 'vitest';
import { startOver, startPracticeApp, type PracticeApp, type PracticeOptions } from './practice-app.ts';

export type Journey = ReturnType<typeof asJourney>;

/** The app that the file's last test has used, ready for the next one. */
let resting: { app: PracticeApp; env: PracticeOptions['env'] } | undefined;
afterAll(dropResting);

/**
 * The main view of a signed-in owner, with everything fresh. The tests of a file share the processes behind it, as long
 * as they pass and ask for the same `env`.
 */
export async function sharedApp({ env }: Pick<PracticeOptions, 'env'> = {}) {
  if (!isDeepStrictEqual(resting?.env, env)) await dropResting();
  const starting = resting ? startOver(resting.app) : startPracticeApp({ env });
  resting = undefined;
  let pageFailures: string[] = [];
  onTestFailed(dropResting);
  onTestFinished(async ({ task }) => {
    const app = await starting;
    const isAtRest = task.result?.state !== 'fail' && (await app.rest());
    if (!isAtRest) await app.quit();
    const crashes = crashesOf(app);
    if (isAtRest && !crashes.length) resting = { app, env };
    else await app.stop();
    expectNoFailures(crashes, pageFailures);
  });
  const app = await starting;
  pageFailures = failuresOfPage(app);
  await app.mainView();
  return asJourney(app);
}

/** Starts an app for this test alone, to test start, sign-in, quit, crash or the desktop, and waits for its window. */
export async function openApp(options: PracticeOptions & { pageMayFail?: boolean } = {}) {
  const app = await startPracticeApp(options);
  const pageFailures = options.pageMayFail ? [] : failuresOfPage(app);
  onTestFinished(async () => {
    await app.quit();
    const crashes = crashesOf(app);
    await app.stop();
    expectNoFailures(crashes, pageFailures);
  });
  return asJourney(app);
}

function asJourney(app: PracticeApp) {
  return {
    ...app,
    /** For `await app.text('#chat-title').toBe('Maya')`: waits until the element shows that. */
    text: (selector: string) => expect.poll(() => app.page.locator(selector).first().innerText()),
    /** The same for all elements that match, as a list. */
    texts: (selector: string) => expect.poll(() => app.page.locator(selector).allInnerTexts()),
  };
}

async function dropResting() {
  const app = resting?.app;
  resting = undefined;
  await app?.stop();
}

/** Returns the list of the page's errors, which grows as they happen. */
function failuresOfPage({ page }: PracticeApp) {
  const failures: string[] = [];
  // an error without a stack has an empty text as its stack
  page.on('pageerror', (failure) => failures.push(failure.stack || String(failure)));
  return failures;
}

function crashesOf({ computer }: PracticeApp) {
  const crashLog = join(computer.profile, 'crash-log.jsonl');
  return existsSync(crashLog) ? readFileSync(crashLog, 'utf8').split('\n').filter(Boolean) : [];
}

function expectNoFailures(crashes: string[], ofPage: string[]) {
  const ofMainProcess = crashes.filter((entry) => entry.includes('"kind":"main_'));
  expect(ofMainProcess.join('\n'), 'uncaught failures of the main process').toBe('');
  expect(ofPage, 'uncaught failures of the page').toEqual([]);
}

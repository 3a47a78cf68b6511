import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { startPracticeApp, type PracticeOptions } from './practice-app.ts';

/** The running app for one test. It ends with the test, which fails when the window or the main process failed unnoticed. */
export async function openApp(options: PracticeOptions & { pageMayFail?: boolean } = {}) {
  const app = await startPracticeApp(options);
  const failures: string[] = [];
  app.page.on('pageerror', (failure) => failures.push(failure.stack ?? failure.message));
  onTestFinished(async () => {
    await app.quit();
    const crashLog = join(app.computer.profile, 'crash-log.jsonl');
    const entries = existsSync(crashLog) ? readFileSync(crashLog, 'utf8').split('\n') : [];
    await app.stop();
    const ofMainProcess = entries.filter((entry) => entry.includes('"kind":"main_'));
    expect(ofMainProcess.join('\n'), 'uncaught failures of the main process').toBe('');
    if (!options.pageMayFail) expect(failures, 'uncaught failures of the page').toEqual([]);
  });
  return {
    ...app,
    /** For `await app.text('#chat-title').toBe('Maya')`: waits until the element shows that. */
    text: (selector: string) => expect.poll(() => app.page.locator(selector).first().innerText()),
    /** The same for all elements of a kind, as a list. */
    texts: (selector: string) => expect.poll(() => app.page.locator(selector).allInnerTexts()),
  };
}

/** With a business open. */
export async function openSettledApp() {
  const app = await openApp();
  await app.mainView();
  return app;
}

export type Journey = Awaited<ReturnType<typeof openApp>>;

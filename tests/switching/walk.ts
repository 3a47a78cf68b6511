// One capture from beginning to end, as an owner starts it: for `tools/walk-capture.mjs`.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { barAddress } from '../../app/src/shared/records/capture.ts';
import { startOldApplication } from '../../practice-platform/old-app/application.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { until } from '../support/until.ts';
import { enter, openPanel, pageAt, start } from './capture.ts';

interface Wish {
  /** Of an application that runs already; else the practice application. */
  address?: string;
  user?: string;
  password?: string;
  /** Its database: the capture must leave it as it is. */
  file?: string;
  /** What differs from the owner's settings, as JSON: `{"probe":false}` only follows links. */
  settings?: string;
}

/** Each stop is told and then got past, as an owner would. */
const MOST_STOPS = 20;

export async function walk({
  address = '',
  user = '',
  password = '',
  file,
  settings = '{}',
}: Wish): Promise<boolean> {
  const old = address ? undefined : await startOldApplication();
  const app = await startPracticeApp({ env: { DRIVEN_CAPTURE: settings } });
  const stateNow = () =>
    file ? createHash('sha256').update(readFileSync(file)).digest('hex') : String(old?.writes().length ?? 0);
  try {
    await app.mainView();
    await openPanel(app);
    const { bar, source } = await enter(app, old ? `${old.address}/returned` : address);
    await signIn(source, user, password);
    await pause(3000);
    const before = stateNow();
    const began = Date.now();
    await start(bar);
    const [capture] = await startedCaptures(app);
    for (let stops = 0; capture!.status !== 'completed' && stops < MOST_STOPS;) {
      await pause(5000);
      if (capture!.status !== 'paused') continue;
      stops++;
      const barNow = await pageAt(app, barAddress);
      console.log(`Stopped: ${await barNow.locator('#bar-error').innerText()}`);
      await start(barNow);
      await pause(5000);
    }
    const minutes = ((Date.now() - began) / 60_000).toFixed(1);
    const { screens, probes, writesBlocked, warnings } = capture!.stats;
    const isUnchanged = stateNow() === before;
    console.log(
      `${capture!.status}: ${String(screens)} screens, ${String(probes)} clicks, ${String(writesBlocked)} refused writes, ${minutes} minutes`,
    );
    console.log(isUnchanged ? 'Nothing in the application has changed.' : 'THE APPLICATION HAS CHANGED.');
    if (old && !isUnchanged) console.log(old.writes().join('\n'));
    console.log(JSON.stringify(warnings, null, 1));
    return isUnchanged && capture!.status === 'completed';
  } finally {
    await app.stop();
    await old?.stop();
  }
}

async function signIn(page: Page, user: string, password: string) {
  await page.waitForLoadState('load');
  // typed keys go to the page that has the focus, which the driver can't move
  await page.evaluate(
    (given) => {
      const secret = document.querySelector<HTMLInputElement>('input[type=password]');
      const name = secret?.form?.querySelector<HTMLInputElement>('input[type=text], input[type=email]');
      if (!secret || !name || !given.user) return;
      name.value = given.user;
      secret.value = given.password;
      secret.form!.requestSubmit();
    },
    { user, password },
  );
}

async function startedCaptures({ platform }: Awaited<ReturnType<typeof startPracticeApp>>) {
  const { captures } = await platform.area('captures');
  await until('the capture to begin', () => captures().length, 60_000);
  return captures();
}

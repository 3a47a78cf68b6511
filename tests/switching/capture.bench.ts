// A capture saves the screens of another web application. Measures how much slower that application's pages are when
// their changes are blocked, and how much a capture slows our app down.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { startOldApplication } from '../../practice-platform/old-app/application.ts';
import { memoryOf } from '../support/bare-window.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { enter, LONG, openPanel, pageAt, pauseScan, signIn, start } from './capture.ts';

const readMuch = (page: Page) =>
  page.evaluate(async () => {
    const began = performance.now();
    await Promise.all(Array.from({ length: 200 }, (_, at) => fetch(`/api/desk?part=stock&at=${at}`)));
    return performance.now() - began;
  });

async function bridgeCall(page: Page) {
  const spent = await page.evaluate(async () => {
    const { qv2 } = globalThis as unknown as { qv2: { appInfo(): Promise<unknown> } };
    const all: number[] = [];
    for (let at = 0; at < 100; at++) {
      const began = performance.now();
      await qv2.appInfo();
      all.push(performance.now() - began);
    }
    return all;
  });
  return median(spent);
}

export async function measure(): Promise<Figure[]> {
  const old = await startOldApplication();
  const app = await startPracticeApp();
  const memory = () => memoryOf(app.process.pid!);
  try {
    await app.mainView();
    await openPanel(app);
    const idle = await bridgeCall(app.page);
    await pause(5000);
    const before = memory();
    const { bar, source } = await enter(app, `${old.address}/corner`);
    await signIn(source, `${old.address}/`);
    await readMuch(source);
    const free = await readMuch(source);
    await start(bar);
    await bar.locator('#bar-status', { hasText: /Scanning|Waiting/ }).waitFor(LONG);
    const busy = await bridgeCall(app.page);
    await pauseScan(bar);
    await app.page.locator('.sw-status', { hasText: 'Capture paused' }).waitFor(LONG);
    const sealed = await readMuch(await pageAt(app, old.address));
    await bar.locator('#bar-stop:enabled').click();
    await app.page.locator('.sw-status', { hasText: 'Capture finished' }).waitFor(LONG);
    await pause(60_000);
    return [
      { name: '200 reads of a captured page during a scan', unit: 'ms', value: sealed, ...times(2, free) },
      { name: 'bridge call during a crawl, median', unit: 'ms', value: busy, ...times(3, idle) },
      { name: 'memory a minute after a capture', unit: 'MB', value: memory(), ...times(1.15, before) },
    ];
  } finally {
    await app.stop();
    await old.stop();
  }
}

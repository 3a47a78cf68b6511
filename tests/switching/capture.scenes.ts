import type { Page } from 'playwright-core';
import { barAddress } from '../../app/src/shared/records/capture.ts';
import { startOldApplication } from '../../practice-platform/old-app/application.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import type { Scene } from '../support/scene.ts';
import { enter, LONG, openPanel, pageAt, pauseScan, signIn, start } from './capture.ts';

async function openSource(app: PracticeApp) {
  const { address } = await startOldApplication();
  await openPanel(app);
  return { address, ...(await enter(app, `${address}/corner`)) };
}

async function begin(app: PracticeApp, place: string) {
  const { address, bar, source } = await openSource(app);
  await signIn(source, address + place);
  await start(bar);
  return bar;
}

const says = (app: PracticeApp, text: string) =>
  app.page.locator('.sw-status', { hasText: text }).waitFor(LONG);
const pause = async (app: PracticeApp) => {
  await pauseScan(await begin(app, '/'));
  await says(app, 'Capture paused');
};
/**
 * The bar above the captured application takes over the app's theme only when it opens, so this sets the theme itself.
 */
const inBar = {
  window: (app: PracticeApp) => pageAt(app, barAddress),
  switchTheme: (bar: Page, theme: string) =>
    bar.evaluate((name) => void (document.documentElement.dataset.theme = name), theme),
};

export const scenes: Scene[] = [
  { name: 'capture-choose', prepare: openPanel },
  { name: 'capture-sign-in', prepare: openSource },
  { name: 'capture-bar-sign-in', prepare: openSource, ...inBar },
  { name: 'capture-paused', prepare: pause },
  { name: 'capture-bar-paused', prepare: pause, ...inBar },
  {
    name: 'capture-running',
    async prepare(app) {
      await begin(app, '/');
      await app.page.locator('.sw-card').first().waitFor(LONG);
    },
  },
  {
    name: 'capture-ready',
    async prepare(app) {
      await begin(app, '/corner');
      await says(app, 'Capture ready');
    },
  },
];

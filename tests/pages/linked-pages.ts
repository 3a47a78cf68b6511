// The pages that the app shows beside its own, for the tests and the measurements (`links.bench.ts`) in this folder.
import type { Page } from 'playwright-core';
import { setTimeout as pause } from 'node:timers/promises';
import { pagePath } from '../../practice-platform/pages/index.ts';
import type { PracticeApp } from '../support/practice-app.ts';

type App = Pick<PracticeApp, 'context' | 'platform'>;

export const onPlatform = ({ platform }: App, name: string) => platform.address + pagePath(name);
export const elsewhere = ({ platform }: App, name: string) => platform.secondAddress + pagePath(name);

export const pagesAt = ({ context }: App, address: string) =>
  context.pages().filter((page) => page.url() === address);

/** Waits until the page with this address is open, in the main window or in another one. */
export async function pageAt(app: App, address: string): Promise<Page> {
  for (let attempt = 0; attempt < 750; attempt++) {
    const [found] = pagesAt(app, address);
    if (found) return found;
    await pause(20);
  }
  throw new Error(`No page at ${address}, only: ${app.context.pages().map((page) => page.url())}`);
}

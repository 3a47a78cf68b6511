// A small test page in place of the team canvas.
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { teamOrigin } from '../../app/src/shared/own-origin.ts';
import type { PracticeApp } from './practice-app.ts';

/** Makes the app show the test page instead of the live team: `sharedApp({ env: withTestCanvas() })`. */
export const withTestCanvas = () => ({
  DRIVEN_CANVAS_PAGE: join(process.cwd(), 'tests', 'support', 'agents-live.html'),
});

/** Waits until the test page lists its agents, each as a button with the agent's name. */
export async function canvasOf({ context }: Pick<PracticeApp, 'context'>): Promise<Page> {
  for (let attempt = 0; attempt < 750; attempt++) {
    const canvas = context.pages().find((page) => page.url().startsWith(teamOrigin));
    if (canvas && (await canvas.locator('#agents button').count())) return canvas;
    await pause(20);
  }
  throw new Error('The canvas never came');
}

/** Makes the test page send the app a feed of `rows` events, instead of one event for each agent. */
export const handOverFeed = (canvas: Page, rows: number) => canvas.evaluate(`handOverFeed(${rows})`);

import type { Page } from 'playwright-core';
import type { PracticeApp } from './practice-app.ts';

/** A view of the app for `npm run pictures`. It begins in the main view of the practice owner, or signed out. */
export interface Scene {
  name: string;
  signedOut?: boolean;
  env?: Record<string, string>;
  /** Opens the view. */
  prepare(app: PracticeApp): Promise<unknown>;
  /** Runs at each size, and again in each language: opens what a change of the window's size closes, such as a menu. */
  atEachSize?(app: PracticeApp): Promise<unknown>;
  /** For a view in another window than the main one; it is pictured at its own size. */
  window?(app: PracticeApp): Promise<Page>;
  /** For a window that doesn't follow the main one's theme. */
  switchTheme?(window: Page, theme: string): Promise<unknown>;
}

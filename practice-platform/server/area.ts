// What an area of the practice platform is: its row in the list, and what it gives once it is open.
import type { Markup } from './page.ts';
import { matchRoute, type Routes } from './routes.ts';

export interface Area {
  /** Those of its buttons on the control page lie below "/control". */
  routes: Routes;
  /** What a test gets from `await platform.area(name)`. */
  controls?: object;
  /** Its part of the control page. */
  section?(): Markup;
  /** Ends its timers and jobs, at a reset and at the stop. */
  end?(): void;
}

export interface AreaRow<Ground> {
  /** Its routes lie at or below these, such as "/api/agents/{agent}/tasks". Several areas may name the same. */
  paths: string[];
  load(): Promise<{ open(ground: Ground): Area }>;
}

export const liesBelow = (paths: string[], path: string) =>
  paths.some((start) => matchRoute(`* ${start}/{rest*}`, '', path));

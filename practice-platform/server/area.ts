// An area is a part of the practice platform with routes of its own, such as contracts. Here are its row in the list of
// areas (`areas.ts`), and what it provides once it is open.
import type { Markup } from './page.ts';
import { matchRoute, type Routes } from './routes.ts';

export interface Area {
  /** The area's routes. Those of its buttons on the control page begin with "/control". */
  routes: Routes;
  /** The result of `await platform.area(name)` in a test. */
  controls?: object;
  /** The area's section of the control page. */
  section?(): Markup;
  /** Stops the area's timers and jobs, at a reset and when the platform stops. */
  end?(): void;
}

export interface AreaRow<Ground> {
  /** The beginnings of the area's routes, such as "/api/agents/{agent}/tasks". Several areas may have the same. */
  paths: string[];
  load(): Promise<{ open(ground: Ground): Area }>;
}

export const liesBelow = (paths: string[], path: string) =>
  paths.some((start) => matchRoute(`* ${start}/{rest*}`, '', path));

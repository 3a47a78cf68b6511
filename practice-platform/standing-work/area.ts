import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { flowRoutes, goalRoutes, skillRoutes, triggerRoutes } from './standing-work.ts';

export const open = (ground: Ground) =>
  ({
    routes: {
      ...triggerRoutes(ground),
      ...goalRoutes(ground),
      ...skillRoutes(ground),
      ...flowRoutes(ground),
    },
  }) satisfies Area;

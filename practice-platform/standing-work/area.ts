import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { flowRoutes, goalRoutes, skillRoutes, triggerRoutes } from './standing-work.ts';

export const open = ({ businesses }: Ground) =>
  ({
    routes: {
      ...triggerRoutes(businesses),
      ...goalRoutes(businesses),
      ...skillRoutes(businesses),
      ...flowRoutes(businesses),
    },
  }) satisfies Area;

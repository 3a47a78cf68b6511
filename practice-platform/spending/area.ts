import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { planAtStart } from './plan.ts';
import { spendingRoutes } from './spending.ts';

export const open = (ground: Ground) =>
  ({ routes: spendingRoutes(ground, ground.shared(planAtStart)) }) satisfies Area;

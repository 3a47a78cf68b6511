import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { planAtStart } from './plan.ts';
import { spendingRoutes } from './spending.ts';

export const open = ({ accounts, businesses, shared }: Ground) =>
  ({ routes: spendingRoutes(accounts, businesses, shared(planAtStart)) }) satisfies Area;

import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { spendingRoutes } from './spending.ts';

export const open = (ground: Ground) => ({ routes: spendingRoutes(ground) }) satisfies Area;

import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { taskRoutes } from './tasks.ts';

export const open = (ground: Ground) => ({ routes: taskRoutes(ground) }) satisfies Area;

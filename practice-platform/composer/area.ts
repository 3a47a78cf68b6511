import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { composerRoutes } from './composer.ts';

export const open = ({ businesses, connections }: Ground) =>
  ({ routes: composerRoutes(businesses, connections) }) satisfies Area;

import { openBrains } from '../brain/brains.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { composerRoutes } from './composer.ts';

export const open = ({ accounts, businesses, connections, shared }: Ground) =>
  ({ routes: composerRoutes(businesses, connections, accounts, shared(openBrains)) }) satisfies Area;

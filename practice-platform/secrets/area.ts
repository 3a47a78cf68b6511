import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { secretRoutes } from './secrets.ts';

export const open = ({ businesses }: Ground) => ({ routes: secretRoutes(businesses) }) satisfies Area;

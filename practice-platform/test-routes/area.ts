import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { echoRoutes } from './echo.ts';

export const open = ({ accounts }: Ground) => ({ routes: echoRoutes(accounts) }) satisfies Area;

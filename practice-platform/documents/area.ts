import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { documentRoutes } from './index.ts';

export const open = ({ accounts }: Ground) => ({ routes: documentRoutes(accounts) }) satisfies Area;

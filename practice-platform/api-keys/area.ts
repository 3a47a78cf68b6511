import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { apiKeyRoutes } from './api-keys.ts';

export const open = ({ accounts }: Ground) => ({ routes: apiKeyRoutes(accounts) }) satisfies Area;

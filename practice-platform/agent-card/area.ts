import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { agentCardRoutes } from './agent-card.ts';

export const open = ({ businesses }: Ground) => ({ routes: agentCardRoutes(businesses) }) satisfies Area;

import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { mailboxRoutes } from './mailbox.ts';

export const open = ({ businesses }: Ground) => ({ routes: mailboxRoutes(businesses) }) satisfies Area;

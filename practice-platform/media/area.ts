import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { privateMedia } from './index.ts';
import { voiceRoutes } from './voice.ts';

export const open = ({ server, accounts, conversationStore }: Ground) =>
  ({
    routes: { ...privateMedia(server, accounts, conversationStore), ...voiceRoutes(accounts) },
  }) satisfies Area;

import { account } from './account.ts';
import { agents } from './agents.ts';
import type { Area } from './area.ts';
import { appHub } from './app-hub.ts';
import { brain } from './brain.ts';
import { connections } from './connections.ts';
import { contracts } from './contracts.ts';
import { outreach } from './outreach.ts';
import { phoneAgents } from './phone-agents.ts';
import { slideshows } from './slideshows.ts';
import { social } from './social.ts';
import { standingWork } from './standing-work.ts';
import { studio } from './studio.ts';
import { studios } from './studios.ts';
import { timeClock } from './time-clock.ts';

export const areas: Area[] = [
  ...[account, agents, appHub, brain, connections, contracts, outreach, phoneAgents],
  ...[slideshows, social, standingWork, studio, studios, timeClock],
];

import type { Area } from './area.ts';
import { connections } from './connections.ts';
import { outreach } from './outreach.ts';
import { phoneAgents } from './phone-agents.ts';
import { slideshows } from './slideshows.ts';
import { social } from './social.ts';
import { standingWork } from './standing-work.ts';
import { studio } from './studio.ts';
import { timeClock } from './time-clock.ts';

/** One line for each. */
export const areas: Area[] = [
  ...[connections, outreach, phoneAgents, slideshows, social, standingWork, studio],
  timeClock, //
];

/** What no area has yet: how the paths begin, one line for each. */
export const TO_COME: string[] = [
  '/api/agent-connect',
  '/api/agent-screens',
  '/api/agent-webhooks',
  '/api/agents',
  '/api/appfiles',
  '/api/apphub',
  '/api/apps',
  '/api/auth',
  '/api/avatars',
  '/api/connections',
  '/api/content',
  '/api/contracts',
  '/api/contracts-public',
  '/api/creative-generator',
  '/api/desktop',
  '/api/email-verification',
  '/api/generate',
  '/api/ideas',
  '/api/integrations-config',
  '/api/kb',
  '/api/mcp',
  '/api/meetings',
  '/api/practice',
  '/api/revert',
  '/api/revert-undo',
  '/api/slideshow-automations',
  '/api/switching',
  '/api/system-grants',
  '/api/tandrel',
  '/api/video-generation',
  '/api/video-studio',
  '/api/voice',
  '/api/voice-studio',
];
